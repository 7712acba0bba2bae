#include "zemt/error_code.hpp"

#include <gtest/gtest.h>

#include <deque>
#include <thread>
#include <vector>

#include "zemt/ext/buffer_stream.hpp"
#include "zemt/string.hpp"
#include "zemt/system_error.hpp"

namespace zemtc {
namespace {

ZEMT_DEFINE_ERROR(Test, ERR_TEST_LATE, 4711, "Late by $minutes$")

TEST(ErrorCode, IsKnownByNumberFromItsFirstUseOn) {
    EXPECT_STREQ(error_code::error_no_to_text(4711), "Unknown");
    EXPECT_STREQ(Test__ERR_TEST_LATE().name(), "ERR_TEST_LATE");
    EXPECT_STREQ(error_code::error_no_to_text(4711), "Late by $minutes$");
}

TEST(ErrorCode, PrintsTextAndValue) {
    buffer_stream<200> text;
    text << error_code() << ' ' << error_code(-1, system_category()) << ' ';
    text.stream().setf(ios_base::hex, ios_base::basefield);
    text << error_code(-1, iostream_category());
    EXPECT_STREQ(text.c_str(), "Default constructed empty exception object:0 system:-1 iostream:ffffffff");
}

TEST(ErrorCode, IsEquivalentOnlyWithinItsCategory) {
    const error_category& generic = generic_category();
    EXPECT_TRUE(generic.equivalent(5, error_code(5, generic).default_error_condition()));
    EXPECT_FALSE(generic.equivalent(6, error_condition(5, generic)));
    EXPECT_FALSE(generic.equivalent(5, error_condition(5, system_category())));
    EXPECT_TRUE(generic.equivalent(zemt__ERR_ZEMT_RANGE(), 1000012));
    EXPECT_FALSE(generic.equivalent(error_code(5, system_category()), 5));
}

TEST(ErrorCode, TravelsWithAThrownSystemError) {
    try {
        tThrow(system_error("f", 1, 2, system_category(), string("x", allocator::global_allocator())));
    } catch (const system_error& error) {
        EXPECT_EQ(error.error_no(), 2);
        EXPECT_STREQ(error.what(), "x");
        EXPECT_STREQ(error.code().text(), "system");
    }
}

TEST(ErrorCode, ConcurrentRegistrationsAreAllKept) {
    constexpr int perThread = 500;
    static auto* const definitions = new std::deque<impl::ErrorCodeImpl>[4];  // definitions must never go away
    {
        std::vector<std::jthread> threads;
        for (int t = 0; t < 4; ++t) {
            threads.emplace_back([t] {
                for (int i = 0; i < perThread; ++i) {
                    const int number = 9'000'000 + t * perThread + i;
                    definitions[t].emplace_back(number, "known", "ERR_MANY");
                    EXPECT_STREQ(error_code::error_no_to_text(number), "known");
                }
            });
        }
    }
    for (int i = 0; i < 4 * perThread; ++i) {
        ASSERT_STREQ(error_code::error_no_to_text(9'000'000 + i), "known");
    }
}

}  // namespace
}  // namespace zemtc
