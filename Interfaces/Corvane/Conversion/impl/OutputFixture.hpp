// For the tests of the output converters: values as the wire has them, and what became of one as a line of text.
//
//     "123~ 5 cut"        the bytes that were written (~ is a zero), the indicator, CORVANE_DATA_TRUNC
//     "31 00 2"           the same in hexadecimal, for wide text, BINARY and packed decimals
//     "12", "1.5"         a host of a fixed size; its indicator is shown only when it is wrong
//     "-1234 p10 s2"      NUMERIC
//     "overflow 256"      CORVANE_OVERFLOW with the value's text; "overflow .1E4 p3 s0" when it names a shape
//     "error ConversionFailed"          any other failure
#pragma once

#include <charconv>
#include <clocale>
#include <map>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"
#include "Interfaces/Corvane/Conversion/DataConversion.hpp"
#include "Interfaces/Corvane/Conversion/HostTypes.hpp"
#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"
#include "testing/known_numbers.hpp"
#include "testing/locales.hpp"

namespace testing::output {

using namespace Corvane::Conversion;
using Type = Communication::Protocol::DataTypeCodeEnum;
using Host = Corvane_HostType;

inline constexpr Host BINARY{1}, ASCII{2}, UTF8{4}, UINT1{5}, INT1{6}, UINT2{7}, INT2{8}, UINT4{9}, INT4{10},
    UINT_8{11}, INT_8{12}, BINARY64{13}, BINARY32{14}, DATE_FIELDS{15}, TIME_FIELDS{16}, ALL_FIELDS{17}, NUMERIC{18},
    UCS2_BE{20}, UCS2_LE{21}, PACKED{29}, PACKED_8{30}, PACKED_15{31}, SEVEN_BIT{33}, DENSE{34}, CESU8{37}, UCS4_BE{41},
    UCS4_LE{42}, BID{43};

// ---- Values

struct Wire {
    Type type;
    std::string bytes;
    ColumnInfo column = {};
};

template <class Value>
std::string bytesOf(Value value, std::size_t size = sizeof(Value)) {
    return {reinterpret_cast<const char*>(&value), size};
}

inline Wire raw(Type type, std::string_view hex, ColumnInfo column = {}) {
    const std::vector<std::uint8_t> bytes = fromHex(hex);
    return {type, {bytes.begin(), bytes.end()}, column};
}

inline Wire text(const std::string& value, Type type = Type::NVARCHAR) {
    return {type, (value.size() <= 245 ? bytesOf(value.size(), 1) : '\xF6' + bytesOf(value.size(), 2)) + value};
}

// ---- Requests

enum Flag : unsigned {
    OPEN_END = 1U << 0U,  ///< No terminator.
    BARE = 1U << 1U,
    CHOP = 1U << 2U,
    COMPACT = 1U << 3U,
    SEVEN_PLACES = 1U << 4U,
    ISO = 1U << 5U,
    KEEP_EMPTY = 1U << 6U,
    CLAMP = 1U << 7U,
    LIMITED = 1U << 8U,
    NORMALIZED = 1U << 9U,
    DIGIT_ARRAY = 1U << 10U,
    FORMAT_3 = 1U << 11U,
    FORMAT_4 = 1U << 12U,
    NO_BUFFER = 1U << 13U,
    MODE_6 = 1U << 14U,
};

struct Request {
    long long length = 200;
    unsigned flags = 0;
    long long indicator = 0;
    long long position = 0;
};

constexpr long long shape(int precision, int scale) {
    return 0x40000000 | precision << 8 | (scale & 0xFF);
}
constexpr Request with(unsigned flags) {
    return {.flags = flags};
}
constexpr Request from(long long position, unsigned flags = 0) {
    return {.flags = flags, .position = position};
}
/// For NUMERIC.
constexpr Request asked(int precision, int scale) {
    return {.indicator = shape(precision, scale)};
}

inline ConversionOptions optionsFor(const Wire& wire, Host host, const Request& request) {
    const auto has = [&request](Flag flag) { return (request.flags & flag) != 0; };
    return {.terminate = !has(OPEN_END),
            .chopBlanks = has(CHOP),
            .startPosition = request.position,
            .decimalAsDigitArray = has(DIGIT_ARRAY),
            .hasWireHeader = !has(BARE),
            .tavecTimeFormat = has(COMPACT),
            .timestampPadding = !has(SEVEN_PLACES),
            .emptyTimestampIsNull = !has(KEEP_EMPTY),
            .isoTimestampOutput = has(ISO),
            .columnInfo = &wire.column,
            .columnIndex = 3,
            .typeCode = wire.type,
            .hostType = host,
            .sqlMode = has(MODE_6) ? 6 : 2,
            .dataFormatVersion = has(FORMAT_4)   ? 4
                                 : has(FORMAT_3) ? 3
                                                 : 2,
            .clampIntegers = has(CLAMP),
            .decFloatStrLimited = has(LIMITED),
            .decFloatStrNormalized = has(NORMALIZED)};
}

// ---- Results

template <class Value>
Value valueIn(const std::string& bytes) {
    Value value{};
    std::memcpy(&value, bytes.data(), std::min(sizeof value, bytes.size()));
    return value;
}

template <class Float>
std::string shortest(Float number) {
    char digits[40];
    return {digits, std::to_chars(digits, std::end(digits), number).ptr};
}

/// Returns the value of a host of a fixed size.
inline std::string shownValue(Host host, const std::string& bytes) {
    const auto field = [&bytes](std::size_t n) { return std::to_string(valueIn<std::int16_t>(bytes.substr(2 * n))); };
    const auto three = [&](std::size_t first, char between) {
        return field(first) + between + field(first + 1) + between + field(first + 2);
    };
    if (host == NUMERIC) {
        const auto numeric = valueIn<Corvane::SQL_NUMERIC_STRUCT>(bytes);
        return (numeric.sign == 1 ? "" : "-") + digitsOf(valueIn<unsigned __int128>(bytes.substr(3))) + " p" +
               std::to_string(numeric.precision) + " s" + std::to_string(numeric.scale);
    }
    if (host == ALL_FIELDS) {
        return three(0, '-') + ' ' + three(3, ':') + '.' + std::to_string(valueIn<std::uint32_t>(bytes.substr(12)));
    }
    if (host == DATE_FIELDS || host == TIME_FIELDS) {
        return three(0, host == DATE_FIELDS ? '-' : ':');
    }
    if (host == BINARY64 || host == BINARY32) {
        return host == BINARY64 ? shortest(valueIn<double>(bytes)) : shortest(valueIn<float>(bytes));
    }
    const bool isNegative = host % 2 == 0 && (bytes.back() & 0x80) != 0;
    return isNegative ? std::to_string(valueIn<std::int64_t>(bytes + std::string(7, '\xFF')))
                      : std::to_string(valueIn<std::uint64_t>(bytes));
}

/// `written` are the bytes from the start of the buffer to the last that has changed.
inline std::string shown(Host host, std::string written, long long indicator) {
    constexpr std::size_t SIZES[] = {1, 1, 2, 2, 4, 4, 8, 8, 8, 4, 6, 6, 16, 19};
    const std::size_t size = host >= UINT1 && host <= NUMERIC ? SIZES[host - UINT1] : 0;
    if (size != 0 && written.size() == size && indicator == std::ssize(written)) {
        return shownValue(host, written);
    }
    if ((host == BID || host == DENSE) && indicator == std::ssize(written)) {
        std::reverse(written.begin(), written.end());
        std::string word = toHex(written.data(), written.size());
        std::erase(word, ' ');
        return word;
    }
    if (host == ASCII || host == UTF8 || host == CESU8 || host == SEVEN_BIT) {
        std::replace(written.begin(), written.end(), '\0', '~');
    } else {
        written = toHex(written.data(), written.size());
    }
    return written + (written.empty() ? "" : " ") + (indicator == -1 ? "NULL" : std::to_string(indicator));
}

inline std::string shown(const OutputConversionException& failure) {
    static const std::map<int, const char*> NAMES = {{-10802, "InvalidNumericValue"},
                                                     {-10411, "IllegalDate"},
                                                     {-10412, "IllegalTime"},
                                                     {-10413, "IllegalTimestamp"},
                                                     {-10416, "InvalidDecimalIndicator"},
                                                     {-10427, "ConversionFailed"},
                                                     {-10401, "ConversionWouldTruncate"},
                                                     {-10430, "ConversionFailedAtOffset"},
                                                     {-10428, "UnsupportedDecimalFloatLength"},
                                                     {-10301, "InvalidHostType"},
                                                     {-11200, "InvalidDateFields"},
                                                     {-11201, "InvalidTimeFields"},
                                                     {-11202, "InvalidTimestampFields"}};
    const std::string message = failure.error().getErrorText();
    const int code = failure.error().getErrorCode();
    if (failure.returnCode() != CORVANE_OVERFLOW || code != -10811) {
        return NAMES.contains(code) ? std::string("error ") + NAMES.at(code) : message;
    }
    const auto between = [&message](const std::string& before, char after) {
        const std::size_t start = message.find(before) + before.size();
        return message.substr(start, message.find(after, start) - start);
    };
    const bool hasShape = message.find("target precision") != std::string::npos;
    return "overflow " + between("value '", '\'') +
           (hasShape ? " p" + between("target precision ", ',') + " s" + between("target scale ", ',') : "");
}

struct Outcome {
    std::string line;
    std::string message = {};
    long long consumed = -1;
};

/// The value lies in a block of its exact size, and the buffer at an odd address.
inline Outcome convert(const Wire& wire, Host host, const Request& request = {}) {
    const std::vector<unsigned char> bytes(wire.bytes.begin(), wire.bytes.end());
    const ConversionOptions options = optionsFor(wire, host, request);
    Outcome outcome;
    std::string written;
    long long indicator = 0;
    Corvane_Retcode result = CORVANE_OK;
    // A byte that is written with the filling's own value shows in the other pass.
    for (const char filling : {'\xAA', '\x55'}) {
        std::string buffer(300, filling);
        indicator = request.indicator;
        HostValue variable{(request.flags & NO_BUFFER) != 0 ? nullptr : &buffer[1], request.length, &indicator};
        try {
            result = DataConversion::convertDatabaseToHostValue(
                wire.type, {bytes.data(), static_cast<std::uint32_t>(bytes.size())}, host, variable, options);
        } catch (const OutputConversionException& failure) {
            return {shown(failure), failure.error().getErrorText()};
        }
        EXPECT_EQ(buffer[0], filling);
        written = buffer.substr(1, std::max(written.size() + 1, buffer.find_last_not_of(filling) + 1) - 1);
        outcome.consumed = variable.sourceConsumed;
    }
    outcome.line = result == CORVANE_NO_DATA_FOUND && written.empty() && indicator == request.indicator
                       ? "no data"
                       : shown(host, written, indicator) + (result == CORVANE_DATA_TRUNC ? " cut" : "");
    EXPECT_TRUE(result == CORVANE_OK || result == CORVANE_DATA_TRUNC || outcome.line == "no data");
    return outcome;
}

struct Case {
    Wire wire;
    Host host;
    std::string expected;
    Request request = {};
};

/// Checks every case in the "C" locale, and in one with a decimal comma.
inline void check(const std::vector<Case>& cases) {
    const UncheckedLeaks unchecked;
#ifdef _WIN32
    constexpr const char* GERMAN = "German";
#else
    constexpr const char* GERMAN = "de_DE.UTF-8";
#endif
    for (const char* const locale : {GERMAN, "C"}) {
        ASSERT_NE(std::setlocale(LC_NUMERIC, locale), nullptr);
        for (const Case& row : cases) {
            EXPECT_EQ(convert(row.wire, row.host, row.request).line, row.expected)
                << "row " << &row - cases.data() << " in the locale " << locale;
        }
    }
}

}  // namespace testing::output
