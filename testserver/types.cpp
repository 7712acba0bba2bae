#include "testserver/types.hpp"

#include <array>
#include <bit>
#include <charconv>
#include <cmath>

#include "embedded/sql/sql_tokens.hpp"
#include "testserver/calendar.hpp"
#include "testserver/decimal.hpp"
#include "testserver/text.hpp"

namespace testserver {
namespace {

using enum TypeCode;
using Kind = Value::Kind;
using Number = testserver::Decimal;

enum class Family {
    None,
    Integer,
    Truth,
    Floating,
    Fixed,       ///< A decimal as an integer; the scale is in its description.
    Decimal128,  ///< A decimal with an exponent of its own.
    Characters,
    Octets,
    Ticks,   ///< A date or time as one number.
    Fields,  ///< The same as year, month and so on.
    Lob,
    Other,  ///< Tables and streams.
};

struct Form {
    TypeCode code{};
    Family family = Family::None;
    std::uint8_t size = 0;   ///< Of a parameter's field; 0 when it has a length.
    std::int64_t unit = 0;   ///< Of a date that is a number: the ticks that 1 stands for,
    std::int64_t limit = 0;  ///< and the number for NULL, which is one above the largest.
};

constexpr Form kForms[] = {
    {TinyInt, Family::Integer, 1},
    {SmallInt, Family::Integer, 2},
    {Int, Family::Integer, 4},
    {BigInt, Family::Integer, 8},
    {Boolean, Family::Truth, 1},
    {Real, Family::Floating, 4},
    {Double, Family::Floating, 8},
    {Fixed8, Family::Fixed, 8},
    {Fixed12, Family::Fixed, 12},
    {Fixed16, Family::Fixed, 16},
    {TypeCode::Decimal, Family::Decimal128, 16},
    {Char, Family::Characters},
    {VarChar, Family::Characters},
    {NChar, Family::Characters},
    {NVarChar, Family::Characters},
    {String, Family::Characters},
    {NString, Family::Characters},
    {VarChar2, Family::Characters},
    {ShortText, Family::Characters},
    {Alphanum, Family::Characters},
    {Binary, Family::Octets},
    {VarBinary, Family::Octets},
    {BString, Family::Octets},
    {Structure, Family::Octets},
    {Geometry, Family::Octets},
    {Point, Family::Octets},
    {RealVector, Family::Octets},
    {HalfVector, Family::Octets},
    {Encrypted, Family::Octets},
    {TypeCode::Date, Family::Fields, 4},
    {Time, Family::Fields, 4},
    {Timestamp, Family::Fields, 8},
    {DayDate, Family::Ticks, 4, kTicksPerDay, 3652062},
    {SecondTime, Family::Ticks, 4, kTicksPerSecond, 86402},
    {SecondDate, Family::Ticks, 8, kTicksPerSecond, 315538070401},
    {LongDate, Family::Ticks, 8, 1, 3155380704000000001},
    {Clob, Family::Lob, 9},
    {NClob, Family::Lob, 9},
    {Blob, Family::Lob, 9},
    {Locator, Family::Lob, 9},
    {NLocator, Family::Lob, 9},
    {Text, Family::Lob, 9},
    {BinText, Family::Lob, 9},
    {Table, Family::Other},
    {TypeCode::Stream, Family::Other},
};

constexpr auto kFormByCode = [] {
    std::array<Form, 256> forms{};
    for (const Form& form : kForms) {
        forms[static_cast<std::size_t>(form.code)] = form;
    }
    return forms;
}();

const Form& formOf(TypeCode code) {
    return kFormByCode[static_cast<std::size_t>(code)];
}

constexpr struct {
    std::string_view name;
    TypeCode code;
    std::int16_t length;  ///< Characters and bytes have it unless one is declared.
    int firstFormat = 0;  ///< The data format that brought the code. Before it the column has `earlierCode`.
    TypeCode earlierCode{};
} kDeclarations[] = {
    {"TINYINT", TinyInt, 3},
    {"SMALLINT", SmallInt, 5},
    {"INTEGER", Int, 10},
    {"INT", Int, 10},
    {"BIGINT", BigInt, 19},
    {"REAL", Real, 7},
    {"DOUBLE", Double, 15},
    {"FLOAT", Double, 15},
    {"DECIMAL", TypeCode::Decimal, 34},
    {"NUMERIC", TypeCode::Decimal, 34},
    {"BOOLEAN", Boolean, 1, 7, TinyInt},
    {"CHAR", Char, 5000},
    {"VARCHAR", VarChar, 5000},
    {"NCHAR", NChar, 5000},
    {"NVARCHAR", NVarChar, 5000},
    {"TEXT", NVarChar, 5000},
    {"SHORTTEXT", ShortText, 5000},
    {"BINARY", Binary, 5000},
    {"VARBINARY", VarBinary, 5000},
    {"ST_GEOMETRY", Geometry, 5000},
    {"ST_POINT", Point, 5000},
    {"REAL_VECTOR", RealVector, 0, 8, VarBinary},
    {"HALF_VECTOR", HalfVector, 0, 8, VarBinary},
    {"DATE", DayDate, 10, 3, TypeCode::Date},
    {"TIME", SecondTime, 8, 3, Time},
    {"SECONDDATE", SecondDate, 19, 3, Timestamp},
    {"TIMESTAMP", LongDate, 27, 3, Timestamp},
    {"CLOB", Clob, 0},
    {"NCLOB", NClob, 0},
    {"BLOB", Blob, 0},
};

constexpr int kFirstFixedFormat = 8;
constexpr int kFirstFlaggedAlphanumFormat = 4;
constexpr int kDigitsOfFixed = 38;

// A decimal128 has the sign in its highest bit, then 14 bits of exponent, then the coefficient.
constexpr int kDigitsOfDecimal128 = 34;
constexpr int kCoefficientBits = 113;
constexpr int kExponentBias = 6176;
constexpr int kLargestExponent = 6111;

constexpr std::int64_t kTicksPerMillisecond = kTicksPerSecond / 1000;
constexpr unsigned kDateIsThere = 0x8000;
constexpr unsigned kTimeIsThere = 0x80;

bool hasDate(TypeCode code) {
    return code != Time && code != SecondTime;
}

bool hasTime(TypeCode code) {
    return code != TypeCode::Date && code != DayDate;
}

std::optional<std::int16_t> numberOf(const embedded::Token& token) {
    std::int16_t number = 0;
    const char* const end = token.text.data() + token.text.size();
    return !token.text.empty() && std::from_chars(token.text.data(), end, number).ptr == end && number >= 0
               ? std::optional(number)
               : std::nullopt;
}

std::optional<Type> decimalType(std::int16_t precision, std::int16_t scale, int dataFormat) {
    if (precision < 1 || precision > kDigitsOfFixed || scale > kDigitsOfFixed) {
        return std::nullopt;
    }
    const TypeCode fixed = precision <= 18 ? Fixed8 : precision <= 28 ? Fixed12 : Fixed16;
    return Type{dataFormat >= kFirstFixedFormat ? fixed : TypeCode::Decimal, precision,
                static_cast<std::uint16_t>(scale)};
}

/// Rounds the number as the type does, and returns whether it has room for it then.
bool roundFor(Number& number, const Type& type) {
    if (type.scale == kNoScale) {
        number.roundToDigits(kDigitsOfDecimal128);
        number.roundToScale(kExponentBias);
        return number.magnitude() <= kLargestExponent + kDigitsOfDecimal128;
    }
    number.roundToScale(type.scale);
    const int precision = type.length > 0 ? std::min<int>(type.length, kDigitsOfFixed) : kDigitsOfFixed;
    return number.digitCount() == 0 || number.magnitude() + type.scale <= precision;
}

// ---- Decoding

[[noreturn]] void refuse(const char* reason) {
    throw SqlError({314, std::string("the parameter can't be stored: ") + reason});
}

/// A little-endian number of any width, with its sign extended.
Unsigned128 loadWide(ByteView bytes) {
    Unsigned128 bits = static_cast<unsigned char>(bytes.back()) >= 0x80 ? ~Unsigned128{0} : 0;
    for (auto byte = bytes.rbegin(); byte != bytes.rend(); ++byte) {
        bits = bits << 8 | static_cast<unsigned char>(*byte);
    }
    return bits;
}

double loadReal(ByteView bytes) {
    const double real = bytes.size() == 4 ? std::bit_cast<float>(load<std::uint32_t>(bytes, 0))
                                          : std::bit_cast<double>(load<std::uint64_t>(bytes, 0));
    if (std::isnan(real)) {
        refuse("it is not a number");
    }
    return real;
}

Number loadDecimal(TypeCode sent, ByteView bytes, int scale) {
    std::optional<Number> number;
    if (sent == String) {
        number = Number::parse(bytes);
    } else if (formOf(sent).family == Family::Floating) {
        number = Number::of(Value::ofReal(loadReal(bytes)));
    } else {
        const Unsigned128 bits = loadWide(bytes);
        const bool isNegative = bits >> 127 != 0;
        const int exponent = static_cast<int>(bits >> kCoefficientBits & 0x3FFF) - kExponentBias;
        if (sent != TypeCode::Decimal) {
            number.emplace(isNegative, isNegative ? 0 - bits : bits, -scale);
        } else if (exponent <= kLargestExponent) {
            number.emplace(isNegative, bits & ((Unsigned128{1} << kCoefficientBits) - 1), exponent);
        }
    }
    if (!number) {
        refuse("it is not a number");
    }
    return *std::move(number);
}

Value decodeDecimal(TypeCode sent, ByteView bytes, const Type& described, Use use, Bytes& room) {
    const bool isReal = formOf(sent).family == Family::Floating;
    if (use == Use::AsItComes && sent == String) {
        return Value::ofText(toUtf8(bytes, room));
    }
    if (isReal && (use != Use::Stored || (described.scale == kNoScale && std::isfinite(loadReal(bytes))))) {
        return Value::ofReal(loadReal(bytes));
    }
    Number number = loadDecimal(sent, bytes, described.scale);
    if (use == Use::Stored && !roundFor(number, described)) {
        refuse("the number is too large for its column");
    }
    if (const std::optional<std::int64_t> integer = number.toInteger()) {
        return Value::ofInteger(*integer);
    }
    if (isReal || use == Use::AsItComes) {
        return Value::ofReal(number.toReal());
    }
    // The column makes a real of a text, as it does of a literal. It leaves a blob alone.
    number.writePlain(room);
    const bool survivesAsReal = number.digitCount() <= 15 && std::abs(number.magnitude() - 1) <= 300;
    return survivesAsReal ? Value::ofText(room) : Value::ofBlob(room);
}

Value decodeTicks(const Form& form, ByteView bytes, Bytes& room) {
    const auto number = static_cast<std::int64_t>(loadWide(bytes));
    if (number < 0 || number >= form.limit) {
        refuse("the date or time is out of range");
    }
    Moment moment;
    const std::int64_t ticks = (number - 1) * form.unit;
    if (number > 0 && hasDate(form.code)) {
        moment.date = testserver::Date::ofDayNumber(static_cast<int>(ticks / kTicksPerDay));
    }
    if (number > 0 && hasTime(form.code)) {
        moment.ticks = hasDate(form.code) ? ticks % kTicksPerDay : ticks;
    }
    moment.write(room);
    return Value::ofText(room);
}

Value decodeFields(TypeCode sent, ByteView bytes, Bytes& room) {
    Moment moment;
    bool isThere = false;
    bool isValid = true;
    if (hasDate(sent)) {
        const auto year = load<std::uint16_t>(bytes, 0);
        isThere = (year & kDateIsThere) != 0;
        moment.date = {static_cast<int>(year & ~kDateIsThere), load<std::uint8_t>(bytes, 2) + 1,
                       load<std::uint8_t>(bytes, 3)};
        isValid = moment.date->isValid();
        bytes.remove_prefix(4);
    }
    if (hasTime(sent)) {
        const auto hour = load<std::uint8_t>(bytes, 0);
        const auto minute = load<std::uint8_t>(bytes, 1);
        const auto milliseconds = load<std::uint16_t>(bytes, 2);
        isThere = isThere || (hour & kTimeIsThere) != 0;
        moment.ticks =
            (hour & ~kTimeIsThere) * kTicksPerHour + minute * kTicksPerMinute + milliseconds * kTicksPerMillisecond;
        isValid = isValid && minute < 60 && milliseconds < 60'000 && *moment.ticks <= kTicksPerDay;
    }
    if (!isThere) {
        return {};
    }
    if (!isValid) {
        refuse("the date or time is out of range");
    }
    moment.write(room);
    return Value::ofText(room);
}

// ---- Encoding

void appendWide(Bytes& row, Unsigned128 bits, std::size_t size) {
    for (; size > 0; --size, bits >>= 8) {
        row += static_cast<char>(bits);
    }
}

void appendNull(Bytes& row, const Form& form) {
    switch (form.family) {
    case Family::Integer:
    case Family::Fixed: row += '\0'; break;
    case Family::Truth: row += '\1'; break;
    case Family::Floating: row.append(form.size, '\xFF'); break;
    case Family::Decimal128: row.append(15, '\0') += '\x70'; break;
    case Family::Ticks: appendWide(row, static_cast<Unsigned128>(form.limit), form.size); break;
    case Family::Fields: row.append(form.size, '\0'); break;
    case Family::Other: row.append(8, '\0'); break;
    default: append<std::uint8_t>(row, kNullLength); break;
    }
}

bool appendInteger(Bytes& row, const Value& value, const Form& form) {
    const std::int64_t rest = value.integer >> (form.size == 1 ? 8 : 8 * form.size - 1);
    row += '\1';
    appendWide(row, static_cast<Unsigned128>(value.integer), form.size);
    return value.kind == Kind::Integer && (rest == 0 || (rest == -1 && form.size > 1));
}

bool appendFloating(Bytes& row, const Value& value, const Form& form) {
    const double real = value.kind == Kind::Real ? value.real : static_cast<double>(value.integer);
    const bool isExact =
        value.kind == Kind::Integer && real < 0x1p63 && static_cast<std::int64_t>(real) == value.integer;
    // From here on a finite number would be rounded to a float's infinity.
    constexpr double kBeyondFloats = 0x1.ffffffp127;
    if (form.size == 8) {
        append<std::uint64_t>(row, std::bit_cast<std::uint64_t>(real));
    } else if (!std::isfinite(real) || std::abs(real) < kBeyondFloats) {
        append<std::uint32_t>(row, std::bit_cast<std::uint32_t>(static_cast<float>(real)));
    } else {
        return false;
    }
    return value.kind == Kind::Real || isExact;
}

bool appendDecimal(Bytes& row, const Value& value, const Type& type, const Form& form) {
    std::optional<Number> number = Number::of(value);
    if (!number || !roundFor(*number, type)) {
        return false;
    }
    int exponent = -type.scale;
    if (type.scale == kNoScale) {
        exponent = std::min(number->exponent(), number->magnitude() <= kDigitsOfDecimal128 ? 0 : kLargestExponent);
    }
    const bool isFixed = form.family == Family::Fixed;
    if (number->digitCount() > 0 && number->magnitude() - exponent > (isFixed ? kDigitsOfFixed : kDigitsOfDecimal128)) {
        return false;
    }
    const Unsigned128 coefficient = number->coefficient(exponent);
    if (isFixed) {
        row += '\1';
        appendWide(row, number->isNegative() ? 0 - coefficient : coefficient, form.size);
        return coefficient >> (8 * form.size - 1) == 0;
    }
    const Unsigned128 head = (number->isNegative() ? 0x4000U : 0U) | static_cast<unsigned>(exponent + kExponentBias);
    appendWide(row, head << kCoefficientBits | coefficient, form.size);
    return true;
}

void appendCharacters(Bytes& row, const Value& value, bool hasFlagByte) {
    Bytes room;
    char digits[32];
    ByteView text;
    switch (value.kind) {
    case Kind::Integer: text = {digits, std::to_chars(digits, std::end(digits), value.integer).ptr}; break;
    case Kind::Real: text = {digits, std::to_chars(digits, std::end(digits), value.real).ptr}; break;
    case Kind::Blob: text = room = toHex(value.bytes); break;
    default: text = toCesu8(value.bytes, room); break;
    }
    if (hasFlagByte) {
        text = room = '\0' + Bytes(text);
    }
    appendWithLength(row, text);
}

bool appendMoment(Bytes& row, const Value& value, const Form& form) {
    if (value.kind == Kind::Text && value.bytes.empty()) {
        row.append(form.size, '\0');
        return true;
    }
    const std::optional<Moment> moment = value.kind == Kind::Text ? Moment::parse(value.bytes) : std::nullopt;
    if (!moment || moment->date.has_value() != hasDate(form.code) || (moment->ticks && !hasTime(form.code))) {
        return false;
    }
    const std::int64_t ticks = moment->ticks.value_or(0);
    if (form.family == Family::Ticks) {
        const std::int64_t number =
            ((moment->date ? moment->date->dayNumber() * kTicksPerDay : 0) + ticks) / form.unit + 1;
        appendWide(row, static_cast<Unsigned128>(number), form.size);
        return ticks % form.unit == 0 && number < form.limit;
    }
    if (moment->date) {
        append<std::uint16_t>(row, moment->date->year | kDateIsThere);
        append<std::uint8_t>(row, moment->date->month - 1);
        append<std::uint8_t>(row, moment->date->day);
    }
    if (hasTime(form.code)) {
        append<std::uint8_t>(row, ticks / kTicksPerHour | kTimeIsThere);
        append<std::uint8_t>(row, ticks / kTicksPerMinute % 60);
        append<std::uint16_t>(row, ticks % kTicksPerMinute / kTicksPerMillisecond);
    }
    return true;
}

}  // namespace

std::optional<Type> declaredType(std::string_view declaration, int dataFormat) {
    const embedded::Tokens tokens(declaration);
    const auto* const known =
        std::ranges::find_if(kDeclarations, [&](const auto& one) { return tokens[0].is(one.name); });
    if (known == std::end(kDeclarations) || (tokens.size() > 1 && !tokens[1].is("("))) {
        return std::nullopt;
    }
    const std::optional<std::int16_t> length = numberOf(tokens[2]);
    if (known->code == TypeCode::Decimal) {
        return length ? decimalType(*length, numberOf(tokens[4]).value_or(0), dataFormat) : kAnyDecimal;
    }
    const bool hasLength = formOf(known->code).size == 0 && length > 0;
    return Type{dataFormat >= known->firstFormat ? known->code : known->earlierCode,
                hasLength ? *length : known->length};
}

bool isLob(TypeCode code) {
    return formOf(code).family == Family::Lob;
}

std::optional<std::size_t> fieldSize(TypeCode code) {
    return formOf(code).family != Family::None ? std::optional<std::size_t>(formOf(code).size) : std::nullopt;
}

bool accepts(const Parameter& parameter, TypeCode sent) {
    if (parameter.encryption.isOn()) {
        return sent == Encrypted;
    }
    const TypeCode described = parameter.type.code;
    switch (formOf(described).family) {
    case Family::Characters:
    case Family::Decimal128: return sent == described || sent == String || sent == Real || sent == Double;
    case Family::Octets: return sent == described || sent == VarBinary || sent == String;
    case Family::Lob: return sent == Clob || sent == NClob || sent == Blob;
    case Family::Other: return sent == TypeCode::Stream;
    default: return sent == described;
    }
}

Value decodeField(TypeCode sent, ByteView bytes, const Type& described, Use use, Bytes& room) {
    const Family wanted = formOf(described.code).family;
    if (wanted == Family::Fixed || wanted == Family::Decimal128) {
        return decodeDecimal(sent, bytes, described, use, room);
    }
    if (wanted == Family::Octets || described.code == Blob) {
        return Value::ofBlob(bytes);
    }
    switch (const Form& form = formOf(sent); form.family) {
    case Family::Integer:
        return Value::ofInteger(sent == TinyInt ? load<std::uint8_t>(bytes, 0)
                                                : static_cast<std::int64_t>(loadWide(bytes)));
    case Family::Truth: return bytes[0] == 1 ? Value() : Value::ofInteger(bytes[0] == 0 ? 0 : 1);
    case Family::Floating: return Value::ofReal(loadReal(bytes));
    case Family::Ticks: return decodeTicks(form, bytes, room);
    case Family::Fields: return decodeFields(sent, bytes, room);
    default: return Value::ofText(toUtf8(bytes, room));
    }
}

Value meaningOf(const Value& stored, const Type& type) {
    const Family family = formOf(type.code).family;
    const bool isDecimal = family == Family::Fixed || family == Family::Decimal128;
    return isDecimal && stored.kind == Kind::Blob && Number::parse(stored.bytes) ? Value::ofText(stored.bytes) : stored;
}

bool fits(const Value& value, const Type& type) {
    if (value.kind == Kind::Null) {
        return true;
    }
    switch (formOf(type.code).family) {
    case Family::Characters: return value.kind == Kind::Text;
    case Family::Octets: return value.kind == Kind::Blob;
    case Family::Lob: return value.kind == (type.code == Blob ? Kind::Blob : Kind::Text);
    default: Bytes unused; return appendValue(unused, value, type, 0);
    }
}

bool isExact(const Value& stored, const Type& type) {
    const Form& form = formOf(type.code);
    if (stored.kind == Kind::Null) {
        return true;
    }
    if (form.family == Family::Fixed || form.family == Family::Decimal128) {
        const std::optional<Number> number = stored.kind != Kind::Text ? Number::of(stored) : std::nullopt;
        return number && number->exponent() >= -type.scale;
    }
    const double real = stored.kind == Kind::Real ? stored.real : static_cast<double>(stored.integer);
    return type.code != Real || static_cast<double>(static_cast<float>(real)) == real;
}

bool appendValue(Bytes& row, const Value& value, const Type& type, int dataFormat) {
    const Form& form = formOf(type.code);
    if (value.kind == Kind::Null) {
        appendNull(row, form);
        return true;
    }
    switch (form.family) {
    case Family::Integer: return appendInteger(row, value, form);
    case Family::Truth:
        row += value.integer == 0 ? '\0' : '\2';
        return value.kind == Kind::Integer && (value.integer == 0 || value.integer == 1);
    case Family::Floating: return appendFloating(row, value, form);
    case Family::Fixed:
    case Family::Decimal128: return appendDecimal(row, value, type, form);
    case Family::Characters:
        appendCharacters(row, value, type.code == Alphanum && dataFormat >= kFirstFlaggedAlphanumFormat);
        return true;
    case Family::Octets:
        appendWithLength(row, value.bytes);
        return value.kind == Kind::Blob || value.kind == Kind::Text;
    case Family::Ticks:
    case Family::Fields: return appendMoment(row, value, form);
    default: return false;
    }
}

}  // namespace testserver
