#include "zemt/exception.hpp"

#include <gtest/gtest.h>

#include <cerrno>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "testing/failing_allocator.hpp"
#include "testing/recording_hooks.hpp"
#include "testing/skip.hpp"
#include "zemt/ext/buffer_stream.hpp"
#include "zemt/msgarg_stream.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace zemtc {
namespace {

using Numbers = std::vector<int>;

std::string shortText(const exception& error) {
    return error.what(allocator::global_allocator()).c_str();
}

std::string longText(const exception& error) {
    buffer_stream<1000> text;
    text << error;
    return text.c_str();
}

Numbers chainOf(const exception& error) {
    Numbers numbers;
    for (exception link = error; link.begin() != exception::end(); link = link.get_next()) {
        numbers.push_back(link.error_no());
    }
    return numbers;
}

/// The text of an argument named "A".
template <class Argument>
std::string shown(const Argument& argument) {
    return (exception("f", 1, 1, "") << argument).get_msgarg_by_name("A");
}

class Exception : public testing::Test {
protected:
    exception numbered(int number) { return {heap, "f", 1, error_code(number, generic_category())}; }

    testing::FailingAllocator heap;
};

TEST_F(Exception, PrintsAllMessagesOfTheChainShortAndLong) {
    exception error("a/b.c", 7, 42, "x $A$ y");
    error << msgarg_text("A", "1") << error_message("c.c", 8, 43, "then $B$") << message_argument("B", 2)
          << (exception("d.c", 9, -44, "cause") << msgarg_text("C", "3"));

    EXPECT_STREQ(error.what(), "x $A$ y");
    EXPECT_EQ(shortText(error), "exception 42: x 1 y\nexception 43: then 2\nexception -44: cause; $C$=3\n");
    EXPECT_EQ(longText(error),
              "exception  1: no.42  (a/b.c:7)\n    x 1 y\n"
              "exception  1: no.43  (c.c:8)\n    then 2\n"
              "exception  2: no.-44  (d.c:9)\n    cause; $C$=3\n");
    EXPECT_STREQ(error.get_msgarg_by_name("C"), "3");
    EXPECT_STREQ(error.get_msgarg_by_name("B"), "");  // only first messages are searched
    EXPECT_STREQ(error.get_msgarg_by_name(nullptr), "");
}

TEST_F(Exception, PrintingFollowsTheStreamsBaseAndNeverTripsItsMask) {
    buffer_stream<25> text;
    text.stream().setf(ios_base::hex, ios_base::basefield);
    text.stream().exceptions(ios_base::badbit);
    text << exception("file", 1, 255, "too long for the buffer");
    EXPECT_STREQ(text.c_str(), "exception  1: no.ff  (fi");
    EXPECT_EQ(text.stream().exceptions(), ios_base::badbit);
}

TEST_F(Exception, ACallbackReplacesTheLongFormatAlsoInCopies) {
    exception error = numbered(1);
    error.set_print_callback([](const exception&, ostream& stream) { stream << "own"; });
    EXPECT_EQ(longText(exception(error)), "own");
    EXPECT_TRUE(error.is_processed());
    EXPECT_EQ(shortText(error), "exception 1: generic\n");
}

TEST_F(Exception, ShowsEveryKindOfArgument) {
    msgarg_stream grown("A");
    grown << "longer than sixteen: " << 21;
    char room[4];
    msgarg_stream fixed("A", room, sizeof room);
    fixed << "abcdef";
    const std::pair<std::string, const char*> cases[] = {
        {shown(message_argument("A", true)), "true"},
        {shown(message_argument("A", false, true)), "0"},
        {shown(message_argument("A", 'x')), "x"},
        {shown(message_argument("A", '\xE4', true)), "0xe4"},
        {shown(message_argument("A", -1)), "-1"},
        {shown(message_argument("A", -1, true)), "0xffffffff"},
        {shown(message_argument("A", LLONG_MIN)), "-9223372036854775808"},
        {shown(message_argument("A", ULLONG_MAX)), "18446744073709551615"},
        {shown(message_argument("A", -2.5F)), "-2.50000000000"},
        {shown(message_argument("A", std::nan(""))), "0.QNaN"},
        {shown(msgarg_ptr("A", reinterpret_cast<void*>(0xAB0))), "0x0000000000000ab0"},
        {shown(msgarg_text("A", "AB\xFF", true)), "41 42 FF"},
        {shown(message_argument("A", exception("g", 2, 3, "m"))), "exception  1: no.3  (g:2)\n    m\n"},
        {shown(grown), "longer than sixteen: 21"},
        {shown(fixed), "abcd"},
    };
    for (const auto& [actual, expected] : cases) {
        EXPECT_EQ(actual, expected);
    }
    const std::string huge(3000, 'x');
    EXPECT_EQ(shown(msgarg_text("A", huge.c_str(), true)).size(), 341U * 3 - 1);
    EXPECT_EQ(shown(message_argument("A", exception("g", 2, 3, huge.c_str()))).size(), 2047U);
    EXPECT_EQ(shortText(exception("f", 1, 1, "$A$ $B$") << msgarg_text("A", nullptr) << msgarg_text(nullptr, "x")
                                                        << msgarg_text("B", "old") << msgrpl_text("B", "new")),
              "exception 1: $A$ new\n");
}

TEST_F(Exception, ShowsASystemErrorWithItsText) {
    EXPECT_EQ(
        shortText(exception("f", 1, 1, "rc=$sysrc$: $sysmsg$") << msgarg_sysrc(ENOENT)),
        testing::onWindows ? "exception 1: rc=2: File not found\n" : "exception 1: rc=2: No such file or directory\n");
    buffer_stream<100> text;
    text << msgarg_sysrc(0);
    EXPECT_STREQ(text.c_str(), "0 ([no error])");
}

TEST_F(Exception, WithoutMemoryKeepsNumberFileAndLine) {
    heap.failFrom(1);
    const std::string tail = "). No further info because of bad allocation in exception object.";
    exception error(heap, "a/b.c", 70, zemt__ERR_ZEMT_RUNTIME());
    error << msgarg_text("A", "1") << error_message("g", 2, 2, "m") << exception("h", 3, 3, "cause");

    const std::string expected = "exception: no.     1000013 (" + std::string(59, ' ') + "a/b.c:    70" + tail;
    EXPECT_EQ(error.what(), expected);
    EXPECT_EQ(shortText(error), expected + "\n");
    EXPECT_EQ(longText(error), expected + "\n");
    EXPECT_TRUE(error.is_identified_by(zemt__ERR_ZEMT_RUNTIME()));
    EXPECT_EQ(exception::getBadAllocMsg(-2, ("cut" + std::string(64, 'f')).c_str(), -1),
              "exception: no.          -2 (" + std::string(64, 'f') + ":    -1" + tail);
}

TEST_F(Exception, TellsWhatItLostAndTakesNothingMore) {
    const char* expected[] = {
        "exception 1: generic; \"Bad allocation in exception parameter\" (code:1)\n",
        "exception 1: generic; $A$=1; \"Bad allocation in exception message\" (code:3)\n",
    };
    for (const unsigned int failing : {1, 2}) {
        exception error = numbered(1);
        heap.failAt(failing);
        error << msgarg_text("A", "1") << error_message("g", 2, 2, "m") << msgarg_text("B", "2");
        EXPECT_EQ(shortText(error), expected[failing - 1]);
    }
}

TEST_F(Exception, PrintingIntoAStringLeaksNothingWhenMemoryRunsOut) {
    const exception error("f", 1, 1, std::string(2000, 'x').c_str());
    EXPECT_GT(testing::failEachAllocation([&](allocator& owner) { (void)error.what(owner); }), 0U);
}

TEST_F(Exception, CopiesShareOneBlockAndLoseNoMessage) {
    exception first = numbered(1);
    exception second = first;
    EXPECT_EQ(heap.allocations(), 1U);
    EXPECT_TRUE(first == second && first != numbered(1) && exception(nullptr) != exception(nullptr));

    first << error_message("f", 1, 2, "two");
    second << error_message("f", 1, 3, "three");
    EXPECT_EQ(shortText(first), "exception 1: generic\nexception 2: two\nexception 3: three\n");
}

TEST_F(Exception, JoinsOneChainOnlyAndNeverARing) {
    exception a = numbered(1);
    exception b = numbered(2);
    exception c = numbered(3);
    exception other = numbered(4);
    a << a << exception(a) << b << c;
    other << b;
    b << a;
    c << a;
    EXPECT_EQ(chainOf(a), (Numbers{1, 2, 3}));
    EXPECT_EQ(chainOf(other), Numbers{4});
}

TEST_F(Exception, ACauseLivesWhileTheChainOrAnObjectHoldsIt) {
    std::optional<exception> head = numbered(1) << numbered(2) << numbered(3);
    const exception middle = head->get_next();
    head.reset();
    EXPECT_EQ(heap.liveBlocks(), 2U);
    EXPECT_EQ(chainOf(numbered(5) << middle), (Numbers{5, 2, 3}));
}

TEST_F(Exception, IsReportedOnceWhenNobodyLookedAtIt) {
    const testing::RecordingHooks hooks;
    try {
        tThrow(numbered(1));
    } catch (const exception&) {
    }
    longText(numbered(2));
    numbered(3).ignore_on_purpose();
    numbered(4).dump();
    {
        exception overwritten = numbered(5);
        overwritten = numbered(6);
        exception changed = numbered(7);
        changed.mark_processed();
        changed << msgarg_text("A", "new");
    }
    EXPECT_EQ(hooks.forgottenErrors, (Numbers{1, 7, 6}));
    EXPECT_EQ(hooks.caughtErrors, Numbers{4});
}

TEST_F(Exception, TheRegistrationMovesToTheThrownCopy) {
    const testing::RecordingHooks hooks;
    const exception earlier = numbered(1);
    earlier.register_on_thread();
    try {
        tThrow(numbered(2));
    } catch (const exception& error) {
        auto_object<exception> holder;
        error.copy(holder);
        EXPECT_EQ(*holder, error);
        EXPECT_EQ(exception::get_first_registered(), &error);
        EXPECT_EQ(error.get_next_registered(), &earlier);
    }
    EXPECT_EQ(exception::get_first_registered(), &earlier);
    EXPECT_FALSE(earlier.unregister_on_thread());
    EXPECT_EQ(exception::get_first_registered(), nullptr);
    EXPECT_EQ(hooks.recentErrors, (Numbers{1, 2}));
}

TEST_F(Exception, ARegistrationThatTheListDoesNotHoldIsUnhandled) {
    const testing::RecordingHooks first;
    const exception stray = numbered(1);
    stray.register_on_thread();
    const testing::RecordingHooks second;
    EXPECT_TRUE(stray.unregister_on_thread());
    EXPECT_EQ(second.recentErrors, Numbers{1000004});
    EXPECT_EQ(second.unhandledErrors, Numbers{1});
}

/// Throws and prints before every other static initialiser and after every other static destructor.
struct OutsideMain {
    static std::string thrownAndPrinted() {
        try {
            throwBadData("f", 1, 7);
        } catch (const exception& error) {
            return shortText(error);
        }
    }
    ~OutsideMain() {
        if (thrownAndPrinted() != early) {
            std::abort();
        }
    }
    const std::string early = thrownAndPrinted();
};
[[gnu::init_priority(101)]] const OutsideMain outsideMain;

TEST_F(Exception, WorksBeforeAndAfterMain) {
    EXPECT_EQ(outsideMain.early, "exception 1000033: Data error, unexpected value: 7\n");
}

TEST_F(Exception, ConcurrentHoldersAppendEveryCauseAndFreeEachBlockOnce) {
    const exception root = numbered(0);
    {
        std::vector<std::jthread> threads;
        for (int t = 0; t < 4; ++t) {
            threads.emplace_back([&] {
                for (int i = 0; i < 200; ++i) {
                    exception(root) << numbered(i);
                    root.get_next().mark_processed();
                }
            });
        }
    }
    EXPECT_EQ(chainOf(root).size(), 801U);
}

}  // namespace
}  // namespace zemtc
