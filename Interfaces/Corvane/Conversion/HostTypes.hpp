// All that the conversions know about a host type, a row for each.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>

#include "include/Corvane.h"

namespace Corvane::Conversion {

/// Host types of one kind go to the same operation of a translator.
enum class HostKind : std::uint8_t {
    Invalid,
    Signed,
    Unsigned,
    Floating,
    Text,
    Binary,
    DateTime,
    Decimal,
    Guid,
    LOB,
    TavecStream,
    TavecItab,
};

/// The shape of a packed decimal, which lengths and indicators carry as 0x4000PPSS.
struct PackedDescriptor {
    /// Whether `word` is such a code. The bits from 32 on don't count.
    static constexpr bool isCode(long long word) noexcept { return (word & 0xFFFF0000) == 0x40000000; }
    static constexpr PackedDescriptor of(long long word) noexcept {
        return {static_cast<std::uint8_t>(word >> 8), static_cast<std::uint8_t>(word)};
    }

    constexpr long long code() const noexcept { return 0x40000000 | precision << 8 | scale; }
    constexpr int byteCount() const noexcept { return (precision + 2) / 2; }

    std::uint8_t precision = 0;
    std::uint8_t scale = 0;
};

struct HostTypeInfo {
    using Encoding = Corvane_StringEncodingType::Encoding;

    // In place of a size.
    static constexpr std::int8_t BOUND_LENGTH = 0;
    static constexpr std::int8_t NO_SIZE = -1;
    /// In place of a NULL type code: the column's type decides.
    static constexpr std::uint8_t NULL_OF_COLUMN = 0;

    Corvane_HostType type = CORVANE_HOSTTYPE_NOT_SET;
    HostKind kind = HostKind::Invalid;
    std::int8_t size = NO_SIZE;  ///< Of one bound value.
    std::uint8_t nullTypeCode = NULL_OF_COLUMN;
    const char* translateName = "";  ///< The end of the trace name for a whole value.
    /// What the pieces of a value are, when it can be given in pieces: BINARY or a text type.
    Corvane_HostType pieceType = CORVANE_HOSTTYPE_NOT_SET;
    Encoding encoding = Encoding::Ascii;  ///< Of a text or a character LOB.
    const char* appendName = "";          ///< The end of the trace name for a piece.
    PackedDescriptor packed = {};         ///< Of the three packed types with a fixed shape.
};

/// A set of the host types below 64; no set holds any other number.
class HostTypeSet {
public:
    constexpr HostTypeSet() noexcept = default;
    constexpr HostTypeSet(std::initializer_list<Corvane_HostType> types) noexcept {
        for (const Corvane_HostType type : types) {
            m_bits |= std::uint64_t{1} << type;
        }
    }

    constexpr bool contains(Corvane_HostType type) const noexcept {
        return static_cast<std::uint32_t>(type) < 64 && (m_bits >> type & 1U) != 0;
    }

    friend constexpr HostTypeSet operator|(HostTypeSet left, HostTypeSet right) noexcept {
        left.m_bits |= right.m_bits;
        return left;
    }
    friend constexpr HostTypeSet operator-(HostTypeSet left, HostTypeSet right) noexcept {
        left.m_bits &= ~right.m_bits;
        return left;
    }

private:
    std::uint64_t m_bits = 0;
};

namespace HostTypes {

inline constexpr std::array<HostTypeInfo, CORVANE_HOSTTYPE_TAVEC_ITAB + 2> ROWS = [] {
    using Kind = HostKind;
    using Encoding = HostTypeInfo::Encoding;
    constexpr std::int8_t BOUND = HostTypeInfo::BOUND_LENGTH;
    constexpr std::int8_t NONE = HostTypeInfo::NO_SIZE;
    constexpr std::uint8_t COLUMN = HostTypeInfo::NULL_OF_COLUMN;
    constexpr Corvane_HostType WHOLE = CORVANE_HOSTTYPE_NOT_SET;

    // clang-format off
    constexpr HostTypeInfo LISTED[] = {
        {CORVANE_HOSTTYPE_NOT_SET,        Kind::Invalid,     NONE,  128},
        {CORVANE_HOSTTYPE_BINARY,         Kind::Binary,      BOUND, 140,    "translateBinaryInput",
         CORVANE_HOSTTYPE_BINARY,  Encoding::Ascii,       "appendBinaryInput"},
        {CORVANE_HOSTTYPE_ASCII,          Kind::Text,        BOUND, COLUMN, "translateAsciiInput",
         CORVANE_HOSTTYPE_ASCII,   Encoding::Ascii,       "appendAsciiInput"},
        {CORVANE_HOSTTYPE_UTF8,           Kind::Text,        BOUND, COLUMN, "translateUTF8Input",
         CORVANE_HOSTTYPE_UTF8,    Encoding::UTF8,        "appendUTF8Input"},
        {CORVANE_HOSTTYPE_UINT1,          Kind::Unsigned,    1,     129,    "translateInput(const unsigned char&)"},
        {CORVANE_HOSTTYPE_INT1,           Kind::Signed,      1,     129,    "translateInput(const signed char&)"},
        {CORVANE_HOSTTYPE_UINT2,          Kind::Unsigned,    2,     129,    "translateInput(const unsigned short&)"},
        {CORVANE_HOSTTYPE_INT2,           Kind::Signed,      2,     129,    "translateInput(const short&)"},
        {CORVANE_HOSTTYPE_UINT4,          Kind::Unsigned,    4,     129,    "translateInput(const unsigned int&)"},
        {CORVANE_HOSTTYPE_INT4,           Kind::Signed,      4,     129,    "translateInput(const int&)"},
        {CORVANE_HOSTTYPE_UINT8,          Kind::Unsigned,    8,     129,    "translateInput(const uint64_t&)"},
        {CORVANE_HOSTTYPE_INT8,           Kind::Signed,      8,     129,    "translateInput(const int64_t&)"},
        {CORVANE_HOSTTYPE_DOUBLE,         Kind::Floating,    8,     135,    "translateInput(const double&)"},
        {CORVANE_HOSTTYPE_FLOAT,          Kind::Floating,    4,     134,    "translateInput(const float&)"},
        {CORVANE_HOSTTYPE_DATE,           Kind::DateTime,    6,     144,    "translateInput(const SQL_DATE_STRUCT&)"},
        {CORVANE_HOSTTYPE_TIME,           Kind::DateTime,    6,     144,    "translateInput(const SQL_TIME_STRUCT&)"},
        {CORVANE_HOSTTYPE_TIMESTAMP,      Kind::DateTime,    16,    144,    "translateInput(const SQL_TIMESTAMP_STRUCT&)"},
        {CORVANE_HOSTTYPE_NUMERIC,        Kind::Decimal,     19,    133,    "translateInput(SQL_NUMERIC_STRUCT)"},
        {CORVANE_HOSTTYPE_GUID,           Kind::Guid,        16,    140,    "translateInput(const GUID&)"},
        {CORVANE_HOSTTYPE_UCS2_BE,        Kind::Text,        BOUND, COLUMN, "translateUCS2BEInput",
         CORVANE_HOSTTYPE_UCS2_BE, Encoding::UCS2,        "appendUCS2BEInput"},
        {CORVANE_HOSTTYPE_UCS2_LE,        Kind::Text,        BOUND, COLUMN, "translateUCS2LEInput",
         CORVANE_HOSTTYPE_UCS2_LE, Encoding::UCS2Swapped, "appendUCS2LEInput"},
        {CORVANE_HOSTTYPE_BLOB,           Kind::LOB,         16,    155,    "translateBinaryLOBInput",
         CORVANE_HOSTTYPE_BINARY},
        {CORVANE_HOSTTYPE_ASCII_CLOB,     Kind::LOB,         16,    153,    "translateAsciiLOBInput",
         CORVANE_HOSTTYPE_ASCII,   Encoding::Ascii},
        {CORVANE_HOSTTYPE_UTF8_CLOB,      Kind::LOB,         16,    154,    "translateUTF8LOBInput",
         CORVANE_HOSTTYPE_UTF8,    Encoding::UTF8},
        {CORVANE_HOSTTYPE_UCS2_BE_CLOB,   Kind::LOB,         16,    154,    "translateUCS2BELOBInput",
         CORVANE_HOSTTYPE_UCS2_BE, Encoding::UCS2},
        {CORVANE_HOSTTYPE_UCS2_LE_CLOB,   Kind::LOB,         16,    154,    "translateUCS2LELOBInput",
         CORVANE_HOSTTYPE_UCS2_LE, Encoding::UCS2Swapped},
        {CORVANE_HOSTTYPE_TAVEC_STREAM,   Kind::TavecStream, BOUND, COLUMN, "translateTavecStreamInput"},
        {CORVANE_HOSTTYPE_DECIMAL,        Kind::Decimal,     BOUND, 133,    "translateDecimalInput"},
        {CORVANE_HOSTTYPE_PACKED_8_3,     Kind::Decimal,     8,     133,    "translateKzmPacked_8_3__Input",
         WHOLE, {}, "", {15, 3}},
        {CORVANE_HOSTTYPE_PACKED_15_3,    Kind::Decimal,     15,    133,    "translateKzmPacked_15_3__Input",
         WHOLE, {}, "", {29, 3}},
        {CORVANE_HOSTTYPE_KZMTIMESTAMP,   Kind::Decimal,     8,     133,    "translateKzmTimestamp_Input",
         WHOLE, {}, "", {15, 0}},
        {CORVANE_HOSTTYPE_ASCII_7BIT,     Kind::Text,        BOUND, COLUMN, "translateAsciiInput"},
        {CORVANE_HOSTTYPE_DECFLOAT_IBM,   Kind::Decimal,     BOUND, COLUMN, "translateIBMDecFloatInput"},
        {CORVANE_HOSTTYPE_CESU8,          Kind::Text,        BOUND, COLUMN, "translateCESU8Input",
         CORVANE_HOSTTYPE_CESU8,   Encoding::CESU8,       "appendCESU8Input"},
        {CORVANE_HOSTTYPE_CESU8_CLOB,     Kind::LOB,         16,    154,    "translateCESU8LOBInput",
         CORVANE_HOSTTYPE_CESU8,   Encoding::CESU8},
        {CORVANE_HOSTTYPE_UCS4_BE,        Kind::Text,        BOUND, COLUMN, "translateUCS4BEInput",
         CORVANE_HOSTTYPE_UCS4_BE, Encoding::UCS4,        "appendUCS4BEInput"},
        {CORVANE_HOSTTYPE_UCS4_LE,        Kind::Text,        BOUND, COLUMN, "translateUCS4LEInput",
         CORVANE_HOSTTYPE_UCS4_LE, Encoding::UCS4Swapped, "appendUCS4LEInput"},
        {CORVANE_HOSTTYPE_DECFLOAT_INTEL, Kind::Decimal,     BOUND, COLUMN, "translateIntelDecFloatInput"},
        {CORVANE_HOSTTYPE_TAVEC_ITAB,     Kind::TavecItab,   NONE,  COLUMN, "translateTavecItabInput"},
    };
    // clang-format on

    std::array<HostTypeInfo, CORVANE_HOSTTYPE_TAVEC_ITAB + 2> table{};
    for (const HostTypeInfo& row : LISTED) {
        table[row.type] = row;
    }
    return table;
}();

constexpr HostTypeSet ofKind(HostKind kind) noexcept {
    HostTypeSet types;
    for (const HostTypeInfo& row : ROWS) {
        if (row.kind == kind) {
            types = types | HostTypeSet{row.type};
        }
    }
    return types;
}

inline constexpr HostTypeSet SIGNED = ofKind(HostKind::Signed);
inline constexpr HostTypeSet UNSIGNED = ofKind(HostKind::Unsigned);
inline constexpr HostTypeSet INTEGERS = SIGNED | UNSIGNED;
inline constexpr HostTypeSet FLOATING = ofKind(HostKind::Floating);
inline constexpr HostTypeSet BINARY = ofKind(HostKind::Binary);
inline constexpr HostTypeSet TEXT = ofKind(HostKind::Text);
inline constexpr HostTypeSet NARROW_TEXT = {CORVANE_HOSTTYPE_ASCII, CORVANE_HOSTTYPE_UTF8, CORVANE_HOSTTYPE_CESU8,
                                            CORVANE_HOSTTYPE_ASCII_7BIT};
inline constexpr HostTypeSet WIDE_TEXT = TEXT - NARROW_TEXT;
inline constexpr HostTypeSet UCS4 = {CORVANE_HOSTTYPE_UCS4_BE, CORVANE_HOSTTYPE_UCS4_LE};
inline constexpr HostTypeSet DATE_TIME = ofKind(HostKind::DateTime);
inline constexpr HostTypeSet DECIMALS = ofKind(HostKind::Decimal);
inline constexpr HostTypeSet NUMERIC = {CORVANE_HOSTTYPE_NUMERIC};
inline constexpr HostTypeSet DECIMAL_FLOAT = {CORVANE_HOSTTYPE_DECFLOAT_IBM, CORVANE_HOSTTYPE_DECFLOAT_INTEL};
inline constexpr HostTypeSet PACKED = DECIMALS - NUMERIC - DECIMAL_FLOAT;
inline constexpr HostTypeSet LOBS = ofKind(HostKind::LOB);
/// An empty value of these types needs no address.
inline constexpr HostTypeSet NULL_WHEN_EMPTY = (BINARY | TEXT) - HostTypeSet{CORVANE_HOSTTYPE_CESU8};

}  // namespace HostTypes

/// Returns the row of any number: of the kind `Invalid` when it is no host type that takes a value.
constexpr const HostTypeInfo& hostTypeInfo(Corvane_HostType type) noexcept {
    const auto number = static_cast<std::uint32_t>(type);
    return number < HostTypes::ROWS.size() ? HostTypes::ROWS[number] : HostTypes::ROWS.back();
}

constexpr bool isDataAtExecute(long long indicator) noexcept {
    return indicator == CORVANE_DATA_AT_EXEC || indicator <= CORVANE_LEN_DATA_AT_EXEC_OFFSET;
}

}  // namespace Corvane::Conversion
