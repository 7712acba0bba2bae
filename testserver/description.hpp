// How parameters and columns are described to a client.
#pragma once

#include "testserver/reply.hpp"

namespace testserver {

enum class TypeCode : std::uint8_t {
    TinyInt = 1,
    SmallInt = 2,
    Int = 3,
    BigInt = 4,
    Decimal = 5,
    Real = 6,
    Double = 7,
    Char = 8,
    VarChar = 9,
    NChar = 10,
    NVarChar = 11,
    Binary = 12,
    VarBinary = 13,
    Date = 14,
    Time = 15,
    Timestamp = 16,
    Clob = 25,
    NClob = 26,
    Blob = 27,
    Boolean = 28,
    String = 29,
    NString = 30,
    Locator = 31,
    NLocator = 32,
    BString = 33,
    VarChar2 = 35,
    Table = 45,
    Stream = 48,
    Structure = 49,
    Text = 51,
    ShortText = 52,
    BinText = 53,
    Alphanum = 55,
    LongDate = 61,
    SecondDate = 62,
    DayDate = 63,
    SecondTime = 64,
    Geometry = 74,
    Point = 75,
    Fixed16 = 76,
    Fixed8 = 81,
    Fixed12 = 82,
    Encrypted = 90,
    RealVector = 96,
    HalfVector = 97,
};

/// The scale of a decimal whose point floats.
inline constexpr std::uint16_t kNoScale = 32767;

struct Type {
    TypeCode code = TypeCode::NVarChar;
    std::int16_t length = 0;
    std::uint16_t scale = 0;

    bool operator==(const Type&) const = default;
};

/// Sent only in a session whose connect option 48 was answered above 0.
struct Encryption {
    Bytes keyId = {};  ///< 16 bytes; empty when nothing is encrypted.
    bool isRandom = false;

    bool isOn() const { return !keyId.empty(); }
    bool operator==(const Encryption&) const = default;
};

enum class Mode : std::uint8_t { In = 1, InOut = 2, Out = 4 };

inline constexpr std::uint8_t kNullable = 2;

/// `Parameter{TypeCode::Int}`, `Parameter{TypeCode::Fixed8, 15, 2, Mode::Out, "TOTAL"}`.
struct Parameter {
    Type type;
    Mode mode = Mode::In;
    std::string name = {};
    Encryption encryption = {};
    std::uint32_t word = 0;  ///< Of a table, the number of the entries after it that are its columns.
    std::uint8_t options = kNullable;

    bool operator==(const Parameter&) const = default;
};

/// `Column{"ID", TypeCode::Int}`, `Column{"PRICE", TypeCode::Fixed8, 15, 2, "ORDERS"}`.
struct Column {
    std::string name;
    Type type;
    std::string table = {};
    std::string schema = {};
    std::string label = {};  ///< The name, when empty.
    Encryption encryption = {};
    std::uint8_t options = kNullable;

    bool operator==(const Column&) const = default;
};

/// The PARAMETERMETADATA and RESULTSETMETADATA parts, with or without the area for encryption.
ReplyPart parameterMetadata(const std::vector<Parameter>& parameters, bool isExtended = false);
ReplyPart resultMetadata(const std::vector<Column>& columns, bool isExtended = false);

}  // namespace testserver
