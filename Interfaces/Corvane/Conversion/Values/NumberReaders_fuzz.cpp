// Reads any bytes as a number in every form, and checks the readers against each other. The first byte is the scale.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"
#include "Interfaces/Corvane/Conversion/Values/NumberText.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"
#include "testing/require.hpp"

namespace {

using namespace Corvane;
using Bytes = std::span<const std::uint8_t>;
using testing::require;

/// What holds for every value that was read: its text reads back as the same value.
void requireRoundTrip(const Fixed16& value, int scale) {
    char text[Fixed16::STRING_SIZE];
    Fixed16 back;
    require(value.toString(text, nullptr, true, scale) == CORVANE_OK);
    require(value.hasMoreDigitThan(38) || (back.fromString(text, scale) == CORVANE_OK && back == value));
}

/// `decimal` is what another reader made of the same input; up to its 34 digits the two must agree.
void requireSameNumber(const Fixed16& value, int scale, const Decimal& decimal) {
    Fixed16 other;
    require(value.hasMoreDigitThan(34) || (other.fromBid(decimal, scale, false) == CORVANE_OK && other == value));
}

void readText(std::string_view text, int scale) {
    Fixed16 value;
    Decimal decimal;
    SQL_NUMERIC_STRUCT numeric{};
    const bool isDecimal = decimal.fromString(text) == CORVANE_OK;
    const bool isNumeric = SQLNumeric::asciiStringToNumeric(numeric, text) == CORVANE_OK;
    if (value.fromString(text, scale) == CORVANE_OK) {
        requireRoundTrip(value, scale);
        if (isDecimal) {
            requireSameNumber(value, scale, decimal);
        }
        Fixed16 other;
        require(!isNumeric || (other.fromODBCNumeric(numeric, numeric.scale, scale) == CORVANE_OK && other == value));
    }
    if (const auto number = Conversion::scanNumber(text); number.isWellFormed()) {
        const double size = Conversion::SignificantDigits(number).nearest<double>();
        require((number.negative ? -size : size) == std::strtod(std::string(text).c_str(), nullptr));
    }
}

void readPacked(Bytes bytes, int scale) {
    for (const int precision : {2 * static_cast<int>(bytes.size()) - 1, 2 * static_cast<int>(bytes.size()) - 2}) {
        Fixed16 value;
        Decimal decimal;
        const bool isDecimal = decimal.fromPackedDecimal(bytes.data(), bytes.size(), precision, precision / 2);
        if (value.fromPackedDecimal(bytes.data(), precision, precision / 2, scale) == CORVANE_OK && isDecimal) {
            requireSameNumber(value, scale, decimal);
        }
    }
}

void readBinary(Bytes bytes, int scale) {
    SQL_NUMERIC_STRUCT numeric{};
    std::memcpy(&numeric, bytes.data(), std::min(bytes.size(), sizeof numeric));
    Fixed16 value;
    Decimal decimal;
    if (value.fromODBCNumeric(numeric, numeric.scale, scale) == CORVANE_OK &&
        SQLNumeric::numericToDecimal(decimal, numeric, numeric.scale) == CORVANE_OK) {
        requireSameNumber(value, scale, decimal);
    }

    Decimal forms[4];
    std::memcpy(static_cast<void*>(&forms[0]), numeric.val, sizeof(Decimal));
    forms[1].fromDPD128(numeric.val);
    forms[2].fromDPD64(numeric.val);
    forms[3].fromSmallDecimal(numeric.val);
    for (Decimal& form : forms) {
        char text[Decimal::FIXED_STRING_SIZE];
        require(form.toFixedString(text).size() < sizeof text - 1);
        require(form.toTraceString(text).size() < Decimal::SIMPLE_STRING_SIZE);
        if (value.fromBid(form, scale, true) == CORVANE_OK) {
            requireRoundTrip(value, scale);
        }
        SQL_NUMERIC_STRUCT written{};
        SQLNumeric::decimalToNumeric(written, form, 38, scale);
        form.normalizeMantissa();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size > 0) {
        const int scale = data[0] % 39;
        const Bytes bytes(data + 1, size - 1);
        readText({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, scale);
        readPacked(bytes, scale);
        readBinary(bytes, scale);
    }
    return 0;
}
