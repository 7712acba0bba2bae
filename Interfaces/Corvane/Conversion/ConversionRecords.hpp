// The three arguments of an output conversion: the value in the reply, the application's buffer, and the switches.
#pragma once

#include <cstdint>

#include "include/Corvane.h"
#include "protocol/Numbers.hpp"

namespace Corvane::Conversion {

struct DatabaseValue {
    /// With the option `hasWireHeader` the value's indicator byte or length prefix, or else its first byte.
    const unsigned char* data = nullptr;
    std::uint32_t size = 0;  ///< The bytes that may be read at `data`, a header included.
};

/// Filled anew for each value.
struct HostValue {
    void* data = nullptr;
    long long length = 0;  ///< Of the buffer; for a packed decimal it may be a `PackedDescriptor`.
    /// Never null, and aligned. Gets -1 for NULL, or else the length of the whole result. Some converters read it
    /// first.
    long long* lengthIndicator = nullptr;
    long long sourceConsumed = -1;  ///< The positions of the source that a string or binary converter has taken.
};

/// What converters need of a column's description.
struct ColumnInfo {
    std::int32_t length = 0;    ///< The precision.
    std::int32_t fraction = 0;  ///< The scale, or `NO_SCALE`.
    bool encrypted = false;     ///< No message may quote the value.
    bool isShape = false;       ///< A spatial value, also where its type code says VARBINARY.
};

/// Stands in messages and traces for the value of an encrypted column.
inline constexpr const char* ENCRYPTED_VALUE_TEXT = "*** (encrypted)";

struct ConversionOptions {
    bool terminate = true;
    bool chopBlanks = false;
    long long startPosition = 0;  ///< Of a piecewise read, from 1; anything less is the start too.
    bool decimalAsDigitArray = false;
    bool hasWireHeader = true;  ///< False for a bare value, such as a decrypted one.
    bool tavecTimeFormat = false;
    bool timestampPadding = true;
    bool emptyTimestampIsNull = true;
    bool isoTimestampOutput = false;

    // For messages, but for the column's precision and scale.
    long long rowNumber = -1;                ///< From 1; -1 outside a row.
    const ColumnInfo* columnInfo = nullptr;  ///< Null for a print line.
    std::uint32_t columnIndex = 0;
    Communication::Protocol::DataTypeCodeEnum typeCode = Communication::Protocol::DataTypeCodeEnum::NULL_TYPE;
    Corvane_HostType hostType = CORVANE_HOSTTYPE_NOT_SET;

    std::int32_t sqlMode = CORVANE_SQLMODE_INTERNAL;
    std::int32_t dataFormatVersion = 1;
    bool clampIntegers = false;  ///< An integer that the host type can't hold becomes the nearest that it can.
    bool decFloatStrLimited = false;
    bool decFloatStrNormalized = false;
};

}  // namespace Corvane::Conversion
