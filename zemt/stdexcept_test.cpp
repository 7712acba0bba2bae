#include "zemt/stdexcept.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "testing/failing_allocator.hpp"
#include "testing/recording_hooks.hpp"
#include "zemt/raise.hpp"
#include "zemt/sstream.hpp"
#include "zemt/string.hpp"
#include "zemt/system_error.hpp"

namespace zemtc {
namespace {

/// Expects that `action` throws exactly an `Error` whose first message is "number text".
template <class Error>
void expectThrows(const std::function<void()>& action, const std::string& expected) {
    try {
        action();
        ADD_FAILURE() << "nothing thrown for " << expected;
    } catch (const exception& error) {
        char text[300];
        error.begin()->expand(text, sizeof text);
        EXPECT_EQ(std::to_string(error.error_no()) + " " + text, expected);
        EXPECT_EQ(typeid(error), typeid(Error)) << expected;
    }
}

template <class Error>
void expectThrownAs(const Error& error, const std::string& expected) {
    expectThrows<Error>([&] { tThrow<exception>(error); }, expected);
}

TEST(StandardExceptions, ConstructorsFillNumberTextAndArguments) {
    const char* f = "file";
    expectThrownAs(logic_error(f, 1, "own $A$") << msgarg_text("A", "text"), "1000014 own text");
    expectThrownAs(domain_error(f, 1, "t", exception::CALLER_SUPPRESS_STACK_TRACE), "1000015 t");
    expectThrownAs(length_error(f, 1, "t"), "1000016 t");
    expectThrownAs(underflow_error(f, 1, "t"), "1000017 t");
    expectThrownAs(runtime_error(f, 1, 5, "t"), "5 t");
    expectThrownAs(invalid_argument(f, 1), "1000010 Invalid argument");
    expectThrownAs(range_error(f, 1), "1000012 Range error");
    expectThrownAs(out_of_range(f, 1, 0, 0, 0), "1000003 Index 0 out of range [0, 0)");
    expectThrownAs(wrong_enum_type(f, 1, -3, "colour"), "1000019 Unexpected enum type -3: colour");
    expectThrownAs(time_conversion_error(f, 1, "m", -5), "1000026 Time conversion \"m\": -5");
    expectThrownAs(time_conversion_error(f, 1, 1, 2, 3, 4, 5, 6), "1000026 Time conversion 1:2:3 4.5.6");
    expectThrownAs(invalid_unicode_symbol(f, 1), "1000032 Invalid unicode character");
    expectThrownAs(invalid_guid_symbol(1, 'z'), "1000032 Unexpected GUID symbol: z");
    expectThrownAs(invalid_iterator_error(f, 1), "1000006 Incompatible or invalid iterator");
    expectThrownAs(incomparable_iterators(f, 1, "map"), "1000020 Iterators point to different map containers");
    expectThrownAs(ios_base::failure(f, 1), "1000087 IO stream failed");
    expectThrownAs(bad_alloc(f, 1, "for a reason", true), "1000002 Allocation failed for a reason");
    expectThrownAs(bad_alloc(runtime_error(f, 1, "shared"), std::bad_alloc()), "1000013 shared");
    expectThrownAs(bad_cast(f, 1, std::bad_cast()), std::string("1000009 Bad cast ") + std::bad_cast().what());
    expectThrownAs(bad_typeid(f, 1), "1000018 Null pointer in typeid ");
    expectThrownAs(bad_exception(f, 1), "1000022 Unexpected exception ");
}

TEST(StandardExceptions, ThrowFunctionsThrowTheirClass) {
    using regex_constants::error_type;
    const std::string regex = "1000037 Regular expression error no.ERR_ZEMT_REGEXP+";
    expectThrows<null_pointer>([] { throwNullPointer("f", 1); }, "1000021 Null pointer dereference");
    expectThrows<overflow_error>([] { throwOverflow("f", 1); }, "1000024 Integer overflow");
    expectThrows<runtime_error>([] { throwInvalidSorting("f", 1); }, "1000008 Invalid sorting");
    expectThrows<runtime_error>([] { throwBadData("f", 1, -1); }, "1000033 Data error, unexpected value: -1");
    expectThrows<out_of_range>([] { throwOutOfRange("f", 1, 7, 0, 5); }, "1000003 Index 7 out of range [0, 5)");
    expectThrows<out_of_range>([] { impl::throwOutOfRange("f", 1, "text"); }, "1000003 text");
    expectThrows<time_overflow_error>([] { impl::timeOverflowError("f", 1, "m", 9); },
                                      "1000025 Time overflow \"m\": 9");
    expectThrows<bad_alloc>([] { throw_zemt_bad_allocation("f", 1); }, "1000002 Allocation failed ");
    expectThrows<bad_weak_ptr>([] { throw_zemt_bad_weak_ptr("f", 1); }, "1000023 Bad weak_ptr");
    expectThrows<exception>([] { regex_error::doThrowUserInterrupt("f", 1); }, "1000093 Abort flag set");
    expectThrows<regex_error>([] { regex_error::doThrow("f", 1, error_type{99}, nullptr); }, regex + "99:regex_error");
    expectThrows<regex_error>(
        [] { regex_error::doThrow("f", 1, error_type{3}, nullptr); },
        regex + "3:regex_error(error_backref): The expression contained an invalid back reference.");
    expectThrows<rvalue_error>([] { impl::StringRvalueException<true>::doThrow(1, std::string(300, 'x').c_str()); },
                               "1000011 RValue change: " + std::string(127, 'x'));
    expectThrows<rvalue_error>([] { impl::StringRvalueException<true>::doThrow<char>(1, nullptr); },
                               "1000011 RValue change: ");
    expectThrows<rvalue_error>([] { impl::StringRvalueException<false>::doThrow(1, L"a\xE4\x100"); },
                               "1000011 RValue change: a\xE4?");
}

TEST(StandardExceptions, AHandlerOfTheRunTimesClassCatchesItsTwin) {
    try {
        tThrow(bad_alloc("f", 1));
    } catch (const std::bad_alloc& error) {
        EXPECT_STREQ(error.what(), "Allocation failed $REASON$");
    }
    EXPECT_THROW(tThrow(bad_numa_alloc()), std::bad_alloc);
    EXPECT_THROW(tThrow(bad_cast("f", 1)), std::bad_cast);
    EXPECT_THROW(tThrow(bad_typeid("f", 1)), std::bad_typeid);
    EXPECT_THROW(tThrow(bad_exception("f", 1)), std::bad_exception);
}

static_assert(!std::is_constructible_v<bad_alloc, const char*, int, decltype("a reason that would be lost")>);

TEST(StandardExceptions, OnlyANewLoudBadAllocReachesTheHook) {
    const testing::RecordingHooks hooks;
    const bad_alloc quiet("f", 1, true);
    const bad_alloc shared(quiet, std::bad_alloc());
    EXPECT_EQ(hooks.outOfMemoryErrors.size(), 0U);
    const bad_alloc loud("f", 1, false);
    const bad_alloc converted("f", 1, std::bad_alloc());
    EXPECT_EQ(hooks.outOfMemoryErrors.size(), 2U);
}

TEST(StandardExceptions, TellTheirSourceAsTheRepositoryNamesIt) {
    EXPECT_STREQ(make_error<logic_error>("text").file(), "zemt/stdexcept_test.cpp");
}

class Record : public testing::Test {
protected:
    template <class Error>
    void expectRoundTrip(unsigned short type) {
        SCOPED_TRACE(type);
        Error().store_type(stream);
        ASSERT_EQ(exception::read_int(stream), 0xFACE0000U + type);
        const auto_ptr<exception> rebuilt = exception_by_type(type)(stream, heap);
        const exception& error = *rebuilt;
        EXPECT_EQ(typeid(error), typeid(Error));
        EXPECT_EQ(error.error_no(), -2);
        EXPECT_STREQ(error.file(), "UNDEFINED FILE NAME");
    }

    testing::FailingAllocator heap;
    stringstream stream{allocator::global_allocator()};
};

TEST_F(Record, EveryClassComesBackEmptyUnderItsTypeNumber) {
    const auto inOrderFrom = [this]<class... Errors>(unsigned short type, std::tuple<Errors...>*) {
        (expectRoundTrip<Errors>(type++), ...);
    };
    inOrderFrom(
        1,
        static_cast<std::tuple<bad_alloc, bad_cast, bad_typeid, bad_exception, logic_error, domain_error,
                               invalid_argument, length_error, out_of_range, runtime_error, overflow_error, range_error,
                               underflow_error, null_pointer, ios_base::failure, invalid_iterator_error, rvalue_error,
                               incomparable_iterators, invalid_unicode_symbol, regex_error, wrong_enum_type,
                               time_overflow_error, time_conversion_error, bad_weak_ptr, invalid_guid_symbol>*>(
            nullptr));
    expectRoundTrip<bad_numa_alloc>(30);
    expectRoundTrip<system_error>(31);
    EXPECT_EQ(exception_by_type(26), nullptr);
    EXPECT_EQ(exception_by_type(65535), nullptr);
}

TEST_F(Record, ARegexErrorCarriesItsType) {
    regex_error("f", 1, regex_constants::error_paren, nullptr).store_type(stream);
    const string record = stream.rdbuf()->str(heap);  // empties the stream
    EXPECT_EQ(record.view(), std::string_view("\xFA\xCE\x00\x14\0\0\0\x05\xFA\xCA\xDE\x01", 12));

    stream.write(record.data() + 4, 8);  // the creator starts after the type word
    EXPECT_EQ(dynamic_cast<regex_error&>(*regex_error::creator(stream, heap)).code(), regex_constants::error_paren);
}

TEST_F(Record, AWrongOrShortEndMarkerIsRefused) {
    stream << "\xFA\xCA\xDE\x01"
           << "\xFA\xCA\xDE\x02"
           << "\xFA\xCA\xDE";
    EXPECT_EQ(exception::default_creator(stream, heap)->line(), -1);
    expectThrows<runtime_error>([&] { logic_error::creator(stream, heap); },
                                R"(1000027 Memory corruption: "4207599106", expected: "4207599105")");
    try {
        exception::default_creator(stream, heap);
        ADD_FAILURE();
    } catch (const runtime_error& error) {
        EXPECT_EQ(error.what(heap).view(),
                  "exception 1000013: Runtime error\n"
                  "exception 1000013: Exception deserialization. Bad data pattern: 0, expected: 4207599105\n");
    }
    EXPECT_EQ(stream.rdstate(), ios_base::failbit | ios_base::eofbit);
}

}  // namespace
}  // namespace zemtc
