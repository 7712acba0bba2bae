// From a binding to the operation of the family: all that is the same for every translator.
#include <array>
#include <utility>

#include "Interfaces/Corvane/Conversion/HostDateTime.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/Text/TraceStringbuffer.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::Conversion {
namespace {

using Type = Translator::TypeCode;

bool isVector(Type type) noexcept {
    return type == Type::REAL_VECTOR || type == Type::HALF_VECTOR;
}

/// Whether the value is a number or a structure, which is read from its address whatever its indicator says.
bool hasFixedForm(const HostTypeInfo& info) noexcept {
    return info.size > 0 && info.kind != HostKind::LOB;
}

bool mayLackAddress(const BoundValue& value) noexcept {
    return isDataAtExecute(value.indicator.value_or(0)) ||
           (HostTypes::NULL_WHEN_EMPTY.contains(value.hostType) && (value.byteLength == 0 || value.indicator == 0));
}

/// The type whose NULL form is sent for a column.
Type nullTypeOf(Type column, Corvane_HostType hostType) noexcept {
    if (column == Type::GEOMETRY || column == Type::POINT) {
        return Type::VARBINARY;
    }
    if (const std::uint8_t code = hostTypeInfo(hostType).nullTypeCode; code != HostTypeInfo::NULL_OF_COLUMN) {
        return static_cast<Type>(code);
    }
    switch (column) {
    case Type::LONGDATE:
    case Type::SECONDDATE: return Type::TIMESTAMP;
    case Type::DAYDATE: return Type::DATE;
    case Type::SECONDTIME: return Type::TIME;
    default: return column;
    }
}

/// For a value that has no bytes. Messages name the host type as it was bound.
InputValue withoutValue(Translator::ParametersPart& part, const Parameter& parameter, ConnectionItem& item) noexcept {
    return {{.hostType = parameter.hostType, .indicator = {}}, part, item, parameter};
}

void printText(zemtc::ostream& stream, const BoundValue& value) {
    if (value.data == nullptr) {
        stream << "NULL";
        return;
    }
    // The printer would read as many bytes as it is told; an invalid indicator makes it print a remark instead.
    HostText text;
    const bool isValid = findHostText(value, TrailingBlanks::Keep, text) == LengthResult::Valid;
    const long long length = isValid ? static_cast<long long>(text.length) : CORVANE_NULL_DATA;
    stream << TraceStringbuffer{text.encoding, value.data, value.byteLength, &length};
}

void printValue(zemtc::ostream& stream, const BoundValue& value) {
    switch (value.info().kind) {
    case HostKind::Signed: stream << value.loadSigned(); break;
    case HostKind::Unsigned: stream << value.loadUnsigned(); break;
    case HostKind::Floating: stream << value.loadFloating(); break;
    case HostKind::DateTime: stream << DateTimeText(value, DateTimeText::Fields::Unsigned).c_str(); break;
    case HostKind::Text: printText(stream, value); break;
    default: stream << static_cast<const void*>(value.data); break;
    }
}

}  // namespace

/// Finds the value of a row, and returns `translate(input)` unless it is NULL, DEFAULT or can't be read.
template <class Translate>
Corvane_Retcode Translator::translateRow(ParametersPart& part, const Parameter& parameter, ConnectionItem& item,
                                         long long row, long long rowSize, std::int32_t scale,
                                         const Translate& translate) const {
    // A NULL or DEFAULT row of an address binding needn't have a pointer.
    const std::optional<long long> indicator = parameter.indicator(row, rowSize);
    if (indicator.value_or(0) < 0) {
        if (indicator == CORVANE_NULL_DATA) {
            return translateNullInput(part, parameter, item);
        }
        if (indicator == CORVANE_DEFAULT_PARAM) [[unlikely]] {
            return translateDefaultInput(part, parameter, item);
        }
        if (isDataAtExecute(indicator.value_or(0)) && hasFixedForm(hostTypeInfo(parameter.hostType))) [[unlikely]] {
            return fieldError(item, ErrorCode::InvalidLengthIndicator);
        }
    } else if (parameter.reachesTooFar(indicator.value_or(0))) [[unlikely]] {
        return fieldError(item, ErrorCode::InvalidLengthIndicator);
    }

    InputValue input{parameter.describe(parameter.data(row, rowSize), std::nullopt, parameter.getBytesLength()),
                     part,
                     item,
                     parameter,
                     row,
                     rowSize};
    input.scale = scale;
    if (indicator) {
        input.indicator = *indicator;  // copying the whole optional would wait for its two stores
    }
    if (input.data == nullptr && !mayLackAddress(input)) [[unlikely]] {
        return fieldError(item, ErrorCode::NullParameterPointer);
    }
    return translate(input);
}

/// For a host type that the family takes, while nothing is traced. With the type known, the compiler leaves of the way
/// to the family only the row's address and the virtual call.
template <Corvane_HostType HostType>
[[gnu::flatten]] Corvane_Retcode Translator::translateKnownType(const Translator& self, ParametersPart& part,
                                                                const Parameter& parameter, ConnectionItem& item,
                                                                long long row, long long rowSize, std::int32_t scale) {
    if (parameter.hostType != HostType) {
        __builtin_unreachable();
    }
    return self.translateRow(part, parameter, item, row, rowSize, scale,
                             [&self](const InputValue& input) { return self.translateByKind(input); });
}

[[gnu::noinline]] Corvane_Retcode Translator::translateAnyType(ParametersPart& part, const Parameter& parameter,
                                                               ConnectionItem& item, long long row, long long rowSize,
                                                               std::int32_t scale) const {
    const TranslatorCall call(item, "Translator::translateInput");
    call.trace("arrayoffset", row);
    call.trace("rowsize", rowSize);
    if (!parameter.isBound()) {
        return call.returns(fieldError(item, ErrorCode::NotBound));
    }
    return call.returns(translateRow(part, parameter, item, row, rowSize, scale, [this](const InputValue& input) {
        return !isVector(m_typeCode) || isValidVectorInput(input) ? dispatch(input) : CORVANE_NOT_OK;
    }));
}

Corvane_Retcode Translator::translateInput(ParametersPart& part, const Parameter& parameter, ConnectionItem& item,
                                           long long row, long long rowSize, std::int32_t scale) const {
    static constexpr auto BY_HOST_TYPE = []<std::size_t... Number>(std::index_sequence<Number...>) {
        return std::array{&translateKnownType<HostTypes::ROWS[Number].type>...};
    }
    (std::make_index_sequence<HostTypes::ROWS.size()>());

    if (TranslatorCall::isTracing() || !m_hostTypes.contains(parameter.hostType) || isVector(m_typeCode)) [[unlikely]] {
        return translateAnyType(part, parameter, item, row, rowSize, scale);
    }
    return BY_HOST_TYPE[parameter.hostType](*this, part, parameter, item, row, rowSize, scale);
}

Corvane_Retcode Translator::dispatch(const InputValue& input) const {
    if (!m_hostTypes.contains(input.hostType)) [[unlikely]] {
        return refuse(input);
    }
    const TranslatorCall call(input.item, m_family.prefix, input.info().translateName);
    traceValue(call, input);
    return call.returns(translateByKind(input));
}

// Two tests look for a missing address. `translateRow` lets a value without one pass if it may be empty or is to
// follow. Of these, the test here refuses the ones whose indicator promises bytes, with the error of the column's
// family.
inline Corvane_Retcode Translator::translateByKind(const InputValue& input) const {
    const HostTypeInfo& info = input.info();
    if (input.data == nullptr && (input.indicator > 0 || hasFixedForm(info))) [[unlikely]] {
        return m_family.nullDataError == ErrorCode::ConversionBufferNull
                   ? setBufferNullError(input)
                   : fieldError(input.item, ErrorCode::NullParameterPointer);
    }
    switch (info.kind) {
    case HostKind::Signed: return translateSigned(input, input.loadSigned());
    case HostKind::Unsigned: return translateUnsigned(input, input.loadUnsigned());
    case HostKind::Floating: return translateFloating(input, input.loadFloating());
    case HostKind::Text: return translateText(input);
    case HostKind::Binary: return translateBinaryInput(input);
    case HostKind::DateTime: return translateDateTime(input);
    case HostKind::Decimal: return translateDecimal(input);
    case HostKind::LOB: return translateLOB(input);
    case HostKind::TavecStream: return translateTavecStreamInput(input);
    default: return refuse(input);
    }
}

/// For a host type that the family doesn't take. An internal table needs none.
[[gnu::noinline]] Corvane_Retcode Translator::refuse(const InputValue& input) const {
    const HostTypeInfo& info = input.info();
    if (info.kind == HostKind::Invalid) {
        return setInvalidHostNameErrorMessage(input.parameter, input.item);
    }
    if (info.kind == HostKind::TavecItab) {
        return translateTavecItabInput(input.part, input.parameter, input.item);
    }
    const TranslatorCall call(input.item, "Translator::", info.translateName);
    return call.returns(setInputParameterConversionNotSupportedError(input.hostType, input.item));
}

void Translator::traceValue(const TranslatorCall& call, const InputValue& input) const {
    const char* const label = groupOf(input.hostType).valueLabel;
    const bool isUnreadable = input.data == nullptr && hasFixedForm(input.info());
    zemtc::ostream* const stream = label != nullptr && !isUnreadable ? call.getStream() : nullptr;
    if (stream == nullptr) {
        return;
    }
    *stream << label << '=';
    const bool isUnmasked = m_family.tracesEncryptedValues &&
                            streamerOf(input.item)->isEnabled(InterfacesCommon::Trace::Type::CSE, CORVANE_TRACE_FATAL);
    if (dataIsEncrypted() && !isUnmasked) {
        *stream << ENCRYPTED_VALUE_TEXT;
    } else {
        printValue(*stream, input);
    }
    *stream << zemtc::endl;
}

/// A vector is its dimension in four bytes, then the elements. The indicator must be its exact length.
bool Translator::isValidVectorInput(const InputValue& input) const {
    constexpr long long HEADER_SIZE = 4;
    const long long elementSize = m_typeCode == Type::REAL_VECTOR ? 4 : 2;
    if (input.hostType != CORVANE_HOSTTYPE_BINARY) {
        setInputParameterConversionNotSupportedError(input.parameter.hostType, input.item);
        return false;
    }
    const long long length = input.indicator.value_or(0);
    if (length < 0) {
        return true;
    }
    if (length < HEADER_SIZE + elementSize || (input.byteLength > 0 && length > input.byteLength)) {
        fieldError(input.item, ErrorCode::InvalidLengthIndicator);
        return false;
    }
    if (input.data == nullptr) {
        fieldError(input.item, ErrorCode::NullParameterPointer);
        return false;
    }
    const auto dimension = input.load<std::uint32_t>();
    const long long expected = HEADER_SIZE + dimension * elementSize;
    if (length != expected) {
        fieldError(input.item, ErrorCode::VectorIndicatorConflict, dimension, length, expected);
    }
    return length == expected;
}

[[gnu::noinline]] Corvane_Retcode Translator::translateNullInput(ParametersPart& part, const Parameter& parameter,
                                                                 ConnectionItem& item) const {
    const TranslatorCall call(item, "Translator::translateNullInput");
    const InputValue input = withoutValue(part, parameter, item);
    if (mustEncryptData()) {
        return call.returns(putEncryptedNullValue(input));
    }
    return call.returns(
        addTypeCode(input, Communication::Protocol::nullFormOf(nullTypeOf(m_typeCode, parameter.hostType))));
}

[[gnu::noinline]] Corvane_Retcode Translator::translateDefaultInput(ParametersPart& /*part*/,
                                                                    const Parameter& parameter,
                                                                    ConnectionItem& item) const {
    const TranslatorCall call(item, "Translator::translateDefaultInput");
    return call.returns(setInputParameterConversionNotSupportedError(parameter.hostType, item));
}

Corvane_Retcode Translator::translateTavecItabInput(ParametersPart& part, const Parameter& parameter,
                                                    ConnectionItem& item) const {
    const TranslatorCall call(item, "Translator::translateTavecItabInput");
    return call.returns(addTypeCode(withoutValue(part, parameter, item), Type::TAVEC_ITAB));
}

// A family's table keeps these from being called unless it overrides them.

Corvane_Retcode Translator::translateSigned(const InputValue& input, std::int64_t /*value*/) const {
    return refuse(input);
}

Corvane_Retcode Translator::translateUnsigned(const InputValue& input, std::uint64_t /*value*/) const {
    return refuse(input);
}

Corvane_Retcode Translator::translateFloating(const InputValue& input, double /*value*/) const {
    return refuse(input);
}

Corvane_Retcode Translator::translateText(const InputValue& input) const {
    return refuse(input);
}

Corvane_Retcode Translator::translateBinaryInput(const InputValue& input) const {
    return refuse(input);
}

Corvane_Retcode Translator::translateDateTime(const InputValue& input) const {
    return refuse(input);
}

Corvane_Retcode Translator::translateDecimal(const InputValue& input) const {
    return refuse(input);
}

Corvane_Retcode Translator::translateLOB(const InputValue& input) const {
    return refuse(input);
}

Corvane_Retcode Translator::translateTavecStreamInput(const InputValue& input) const {
    return refuse(input);
}

}  // namespace Corvane::Conversion
