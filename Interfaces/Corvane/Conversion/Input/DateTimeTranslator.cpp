#include "Interfaces/Corvane/Conversion/Input/DateTimeTranslator.hpp"

#include <algorithm>
#include <charconv>
#include <utility>

#include "Interfaces/Corvane/Conversion/HostDateTime.hpp"
#include "Interfaces/Corvane/Conversion/PlainForm.hpp"
#include "Interfaces/Corvane/Conversion/Values/Calendar.hpp"
#include "Interfaces/Corvane/Conversion/Values/DateTimeGrammar.hpp"
#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane::Conversion {

/// All that differs between the seven types.
struct DateTimeColumn {
    enum Trait : unsigned {
        Counts = 1,        ///< The wire value is a count of days, seconds or ticks.
        TakesDecimal = 2,  ///< In the SQL mode ORVIKZULM.
        HasFraction = 4,
    };

    bool has(Trait trait) const noexcept { return (traits & trait) != 0; }
    bool isWide() const noexcept { return kind == DateTimeKind::Timestamp; }

    Translator::TypeCode type;
    DateTimeKind kind;
    std::uint64_t (*encode)(const tagSQL_TIMESTAMP_STRUCT&) noexcept;
    unsigned traits;
    const char* constructorName;
    std::uint64_t nullCount = 0;  ///< The largest count that can be read.
};

namespace {

using Column = DateTimeColumn;
using Kind = DateTimeKind;
using Type = Translator::TypeCode;
using Timestamp = tagSQL_TIMESTAMP_STRUCT;

// clang-format off
constexpr Column DATE_COLUMN       = {Type::DATE,       Kind::Date,      encodeDate,       Column::TakesDecimal,
                                      "DateTranslator::DateTranslator(ParameterMetaData)"};
constexpr Column TIME_COLUMN       = {Type::TIME,       Kind::Time,      encodeTime,       Column::TakesDecimal,
                                      "TimeTranslator::TimeTranslator(ParameterMetaData)"};
constexpr Column TIMESTAMP_COLUMN  = {Type::TIMESTAMP,  Kind::Timestamp, encodeTimestamp,
                                      Column::TakesDecimal | Column::HasFraction,
                                      "TimestampTranslator::TimestampTranslator(ParameterMetaData)"};
constexpr Column DAYDATE_COLUMN    = {Type::DAYDATE,    Kind::Date,      encodeDaydate,    Column::Counts,
                                      "DaydateTranslator::DaydateTranslator(ParameterMetaData)",
                                      DAYDATE_NullValue};
constexpr Column SECONDTIME_COLUMN = {Type::SECONDTIME, Kind::Time,      encodeSecondtime, Column::Counts,
                                      "SecondtimeTranslator::SecondtimeTranslator(ParameterMetaData)",
                                      SECONDTIME_NullValue};
constexpr Column SECONDDATE_COLUMN = {Type::SECONDDATE, Kind::Timestamp, encodeSeconddate,
                                      Column::Counts | Column::TakesDecimal,
                                      "SeconddateTranslator::SeconddateTranslator(ParameterMetaData)",
                                      SECONDDATE_NullValue};
constexpr Column LONGDATE_COLUMN   = {Type::LONGDATE,   Kind::Timestamp, encodeLongdate,
                                      Column::Counts | Column::TakesDecimal | Column::HasFraction,
                                      "LongdateTranslator::LongdateTranslator(ParameterMetaData)",
                                      LONGDATE_NullValue};

constexpr const char* ADD_ANY = "addInputData(INT|STRING|DATE|TIME|TIMESTAMP)";
constexpr const char* ADD_STRUCTURE = "addInputData(DATE|TIME|TIMESTAMP)";
constexpr HostTypeSet ONE_BYTE = {CORVANE_HOSTTYPE_INT1, CORVANE_HOSTTYPE_UINT1};

constexpr HostGroup COUNT_GROUPS[] = {
    {ONE_BYTE,                     ADD_ANY,                 "convertDataToNaturalType(INTEGER)",        "the_value"},
    {HostTypes::INTEGERS,          ADD_ANY,                 "convertDataToNaturalType(INTEGER)",        "value"},
    {HostTypes::NARROW_TEXT,       ADD_ANY,                 "convertDataToNaturalType(ASCII_STRING)",   "data"},
    {HostTypes::WIDE_TEXT,         ADD_ANY,                 "convertDataToNaturalType(UNICODE_STRING)", "data"},
    {{CORVANE_HOSTTYPE_DATE},      ADD_ANY,                 "convertDataToNaturalType(ODBCDATE)",       "value"},
    {{CORVANE_HOSTTYPE_TIME},      ADD_ANY,                 "convertDataToNaturalType(ODBCTIME)",       "value"},
    {{CORVANE_HOSTTYPE_TIMESTAMP}, ADD_ANY,                 "convertDataToNaturalType(ODBCTIMESTAMP)",  "value"},
    {{CORVANE_HOSTTYPE_DECIMAL},   "addInputData(DECIMAL)", "convertDataToNaturalType(DECIMAL)"},
};

constexpr HostGroup FIELD_GROUPS[] = {
    {HostTypes::NARROW_TEXT,       "addInputData(STRING)",  "convertDataToNaturalType(ASCII_STRING)",   "data"},
    {HostTypes::WIDE_TEXT,         "addInputData(STRING)",  "convertDataToNaturalType(UNICODE_STRING)", "data"},
    {{CORVANE_HOSTTYPE_DATE},      ADD_STRUCTURE,           "convertDataToNaturalType(ODBCDATE)",       "value"},
    {{CORVANE_HOSTTYPE_TIME},      ADD_STRUCTURE,           "convertDataToNaturalType(ODBCTIME)",       "value"},
    {{CORVANE_HOSTTYPE_TIMESTAMP}, ADD_STRUCTURE,           "convertDataToNaturalType(ODBCTIMESTAMP)",  "value"},
    {{CORVANE_HOSTTYPE_DECIMAL},   "addInputData(DECIMAL)", "convertDataToNaturalType(DECIMAL)"},
};
// clang-format on

constexpr TranslatorFamily COUNT_FAMILY = {.prefix = "IntegerDateTimeTranslator::",
                                           .groups = COUNT_GROUPS,
                                           .openValueError = ErrorCode::ConversionToTypeFailed};
constexpr TranslatorFamily FIELD_FAMILY = {
    .prefix = "DateTimeTranslator::", .groups = FIELD_GROUPS, .openValueError = ErrorCode::ConversionToTypeFailed};

struct ErrorGroup {
    ErrorCode plain;
    ErrorCode withValue;
    ErrorCode digitCount;
    ErrorCode precision;
};

const ErrorGroup& errorsOf(Kind kind) noexcept {
    using enum ErrorCode;
    static constexpr ErrorGroup GROUPS[] = {
        {IllegalDate, IllegalDateWithValue, IllegalDateDigits, IllegalDatePrecision},
        {IllegalTime, IllegalTimeWithValue, IllegalTimeDigits, IllegalTimePrecision},
        {IllegalTimestamp, IllegalTimestampWithValue, IllegalTimestampDigits, IllegalTimestampPrecision},
    };
    return GROUPS[static_cast<int>(kind)];
}

bool canHoldTimestamp(const Column& column, const Timestamp& stamp) noexcept {
    // The count that follows the last day stands for NULL.
    const bool isBehindLastDay = stamp.hour == 24 && stamp.year == LAST_YEAR && stamp.month == 12 && stamp.day == 31;
    return isValidDay(stamp.year, stamp.month, stamp.day) && isValidClock(stamp.hour, stamp.minute, stamp.second) &&
           !(isBehindLastDay && column.has(Column::Counts)) &&
           !(stamp.fraction > LARGEST_FRACTION && column.has(Column::HasFraction));
}

/// Sets the wire value if the column can hold its share of `stamp`. The other fields aren't looked at.
bool encode(const Column& column, const Timestamp& stamp, std::uint64_t& encoded) noexcept {
    bool isZero = false;
    bool isValid = false;
    switch (column.kind) {
    case Kind::Date:
        isZero = hasZeroDate(stamp);
        isValid = isValidDay(stamp.year, stamp.month, stamp.day);
        break;
    case Kind::Time: isValid = isValidClock(stamp.hour, stamp.minute, stamp.second); break;
    case Kind::Timestamp:
        isZero = isZeroTimestamp(stamp);
        isValid = canHoldTimestamp(column, stamp);
        break;
    }
    encoded = isValid ? column.encode(stamp) : 0;
    return isValid || isZero;
}

Timestamp withoutDate(const tagSQL_TIME_STRUCT& time) noexcept {
    return {0, 0, 0, time.hour, time.minute, time.second, 0};
}

Timestamp loadStructure(const BoundValue& value) noexcept {
    if (value.hostType == CORVANE_HOSTTYPE_DATE) {
        const auto date = value.load<tagDATE_STRUCT>();
        return {date.year, date.month, date.day, 0, 0, 0, 0};
    }
    return value.hostType == CORVANE_HOSTTYPE_TIME ? withoutDate(value.load<tagSQL_TIME_STRUCT>())
                                                   : value.load<Timestamp>();
}

/// `text` isn't empty and has no blanks around it. Every way to write "no date" gives the zero timestamp.
bool parse(Kind kind, std::string_view text, Timestamp& stamp) noexcept {
    if (std::all_of(text.begin(), text.end(), zemtc::ascii::isDigit)) {
        const std::optional<Timestamp> fields = readDigitString(text, kind);
        stamp = fields.value_or(stamp);
        return fields.has_value();
    }
    if (tagSQL_TIME_STRUCT time; kind == Kind::Time && parse_time(time, text)) {
        stamp = withoutDate(time);
        return true;
    }
    bool dateOnly = false;
    bool zero = false;
    const bool isValid = parse_timestamp(stamp, text, dateOnly, zero);
    if (kind == Kind::Time) {
        return isValid && !dateOnly;
    }
    // The parser has seen only the digits before a mismatch: 00:30:15 is no way to write "no date".
    if (zero && text.find_first_of("123456789") == std::string_view::npos) {
        stamp = {};
        return true;
    }
    return isValid;
}

}  // namespace

AbstractDateTimeTranslator::AbstractDateTimeTranslator(const ParameterSetup& setup, const DateTimeColumn& column)
    : Translator(setup, column.has(Column::Counts) ? COUNT_FAMILY : FIELD_FAMILY),
      m_column(column),
      m_takesDecimal(column.has(Column::TakesDecimal) && settings().sqlMode == SQLMode::OrvikZULM) {
    traceConstruction(setup, "AbstractDateTimeTranslator::AbstractDateTimeTranslator(ParameterMetaData)");
    traceConstruction(setup, column.constructorName);
}

DateTranslator::DateTranslator(const ParameterSetup& setup) : AbstractDateTimeTranslator(setup, DATE_COLUMN) {}

TimeTranslator::TimeTranslator(const ParameterSetup& setup) : AbstractDateTimeTranslator(setup, TIME_COLUMN) {}

TimestampTranslator::TimestampTranslator(const ParameterSetup& setup)
    : AbstractDateTimeTranslator(setup, TIMESTAMP_COLUMN) {}

DaydateTranslator::DaydateTranslator(const ParameterSetup& setup) : AbstractDateTimeTranslator(setup, DAYDATE_COLUMN) {}

SecondtimeTranslator::SecondtimeTranslator(const ParameterSetup& setup)
    : AbstractDateTimeTranslator(setup, SECONDTIME_COLUMN) {}

SeconddateTranslator::SeconddateTranslator(const ParameterSetup& setup)
    : AbstractDateTimeTranslator(setup, SECONDDATE_COLUMN) {}

LongdateTranslator::LongdateTranslator(const ParameterSetup& setup)
    : AbstractDateTimeTranslator(setup, LONGDATE_COLUMN) {}

// ---- The host types

template <class Convert>
Corvane_Retcode AbstractDateTimeTranslator::addInputData(const InputValue& input, const Convert& convert) const {
    std::uint64_t encoded = 0;
    const auto write = [&] {
        return m_column.isWide() ? addFixed(input, m_column.type, encoded)
                                 : addFixed(input, m_column.type, static_cast<std::uint32_t>(encoded));
    };
    return convertAndAdd(
        input, [&] { return convert(encoded); }, write);
}

template <class Integer>
Corvane_Retcode AbstractDateTimeTranslator::addInteger(const InputValue& input, Integer value) const {
    if (!(m_column.isWide() ? std::in_range<std::int64_t>(value) : std::in_range<std::int32_t>(value))) {
        char text[21] = {};
        std::to_chars(text, text + sizeof text - 1, value);
        conversionError(input, ErrorCode::NumericOverflowWithValue, quoted(text));
        return CORVANE_OVERFLOW;
    }
    return addInputData(input, [&](std::uint64_t& encoded) {
        encoded = static_cast<std::uint64_t>(value);
        // The server can't refuse what it gets as ciphertext, and no later read would take such a value.
        return mustEncryptData() && encoded > m_column.nullCount ? setInvalidArgumentError(input, {}) : CORVANE_OK;
    });
}

Corvane_Retcode AbstractDateTimeTranslator::translateSigned(const InputValue& input, std::int64_t value) const {
    return addInteger(input, value);
}

Corvane_Retcode AbstractDateTimeTranslator::translateUnsigned(const InputValue& input, std::uint64_t value) const {
    return addInteger(input, value);
}

Corvane_Retcode AbstractDateTimeTranslator::translateText(const InputValue& input) const {
    const ErrorKind errorKind = m_column.has(Column::Counts) ? ErrorKind::Field : ErrorKind::Runtime;
    const std::optional<HostText> text = readHostText(input, TrailingBlanks::Cut, TextUse::Parsed, errorKind);
    if (!text) {
        return CORVANE_NOT_OK;
    }
    return addInputData(input, [&](std::uint64_t& encoded) {
        if (!text->isWide()) {
            return convertString(input, text->bytes(), encoded);
        }
        return withNarrowText(input, *text,
                              [&](const NarrowText& narrow) { return convertString(input, narrow.view(), encoded); });
    });
}

Corvane_Retcode AbstractDateTimeTranslator::translateDateTime(const InputValue& input) const {
    return addInputData(input, [&](std::uint64_t& encoded) { return convertStruct(input, encoded); });
}

Corvane_Retcode AbstractDateTimeTranslator::translateDecimal(const InputValue& input) const {
    return addInputData(input, [&](std::uint64_t& encoded) { return convertDecimal(input, encoded); });
}

// ---- The conversions

Corvane_Retcode AbstractDateTimeTranslator::convertStruct(const InputValue& input, std::uint64_t& encoded) const {
    const Corvane_HostType refused = m_column.kind == Kind::Time ? CORVANE_HOSTTYPE_DATE : CORVANE_HOSTTYPE_TIME;
    if (input.hostType == refused) {
        return setInputParameterConversionNotSupportedError(input.hostType, input.item);
    }
    if (encode(m_column, loadStructure(input), encoded)) {
        return CORVANE_OK;
    }
    constexpr std::size_t MOST_SHOWN = 47;
    return setInvalidArgumentError(input,
                                   DateTimeText(input, DateTimeText::Fields::Unsigned).view().substr(0, MOST_SHOWN));
}

Corvane_Retcode AbstractDateTimeTranslator::convertString(const InputValue& input, std::string_view text,
                                                          std::uint64_t& encoded) const {
    const std::string_view trimmed = trimDateTimeBlanks(text);
    if (trimmed.empty()) {
        encoded = 0;
        return CORVANE_OK;
    }
    Timestamp stamp{};
    return parse(m_column.kind, trimmed, stamp) && encode(m_column, stamp, encoded)
               ? CORVANE_OK
               : setInvalidArgumentError(input, text);
}

Corvane_Retcode AbstractDateTimeTranslator::convertDecimal(const InputValue& input, std::uint64_t& encoded) const {
    const std::optional<DigitText> digits = getDecimalDigits(input);
    return digits ? convertString(input, digits->view(), encoded) : CORVANE_NOT_OK;
}

std::optional<DigitText> AbstractDateTimeTranslator::getDecimalDigits(const InputValue& input) const {
    constexpr int DIGITS = 14;            // YYYYMMDDHHMMSS
    constexpr int FILLED_PRECISION = 15;  // of the 8 bytes that they take: no other shape may have a scale
    if (!m_takesDecimal) {
        setInputParameterConversionNotSupportedError(input.hostType, input.item);
        return std::nullopt;
    }
    if (checkDecimalIndicator(input) != CORVANE_OK) {
        return std::nullopt;
    }
    const char* const source = hosttype_tostr(input.hostType);
    const PackedDescriptor shape = PackedDescriptor::of(input.indicator.value_or(0));
    Decimal value;
    if (shape.scale != 0 && shape.precision != FILLED_PRECISION) {
        runtimeError(input.item, errorsOf(m_column.kind).precision, shape.precision, shape.scale, source);
    } else if (input.byteLength < shape.byteCount()) {
        runtimeError(input.item, ErrorCode::DecimalBufferTooShort);
    } else if (!value.fromPackedDecimal(input.data, static_cast<std::size_t>(shape.byteCount()), shape.precision,
                                        shape.scale)) {
        runtimeError(input.item, ErrorCode::InvalidNumericValue, source, typeName());
    } else if (const int count = digitCount(value.coefficient()); count != DIGITS) {
        runtimeError(input.item, errorsOf(m_column.kind).digitCount, count, source);
    } else {
        return DigitText(value.coefficient());
    }
    return std::nullopt;
}

Corvane_Retcode AbstractDateTimeTranslator::setInvalidArgumentError(const InputValue& input,
                                                                    std::string_view value) const {
    const ErrorGroup& errors = errorsOf(m_column.kind);
    if (dataIsEncrypted()) {
        return runtimeError(input.item, errors.plain);
    }
    char shown[ErrorMessage::BUFFER_SIZE];  // no message has room for more
    // With half a character at its end, the message would show nothing of the value.
    shown[value.copy(shown, support::UC::startOfCharacter(value, sizeof shown - 1))] = '\0';
    return runtimeError(input.item, errors.withValue, static_cast<const char*>(shown));
}

}  // namespace Corvane::Conversion
