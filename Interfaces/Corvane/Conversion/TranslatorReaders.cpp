// Reading the application's texts and decimals, with the errors that all families share.
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"

namespace Corvane::Conversion {
namespace {

static_assert(NO_SCALE == SQLNumeric::OWN_SCALE, "a NUMERIC that is bound without a scale has its own");

constexpr long long SMALL_DECFLOAT_SIZE = 8;
constexpr long long LARGE_DECFLOAT_SIZE = 16;

void loadDecimalFloat(const BoundValue& input, bool isSmall, Decimal& value) noexcept {
    if (input.hostType == CORVANE_HOSTTYPE_DECFLOAT_IBM) {
        isSmall ? value.fromDPD64(input.data) : value.fromDPD128(input.data);
    } else if (isSmall) {
        value.fromSmallDecimal(input.data);
    } else {
        const auto words = input.load<std::array<std::uint64_t, 2>>();
        value = Decimal::fromWords(words[1], words[0]);
    }
}

Corvane_Retcode reportPacked(const Translator& translator, const InputValue& input, PackedResult result,
                             PackedDescriptor shape) {
    switch (result) {
    case PackedResult::Valid: break;
    case PackedResult::NoIndicator: return translator.runtimeError(input.item, ErrorCode::NullDecimalIndicator);
    case PackedResult::InvalidIndicator: return translator.runtimeError(input.item, ErrorCode::InvalidDecimalIndicator);
    case PackedResult::NullData: return translator.setBufferNullError(input);
    case PackedResult::ScaleAbovePrecision:
        return translator.runtimeError(input.item, ErrorCode::InvalidDecimalDefinition, shape.precision, shape.scale);
    case PackedResult::BufferTooShort: return translator.runtimeError(input.item, ErrorCode::DecimalBufferTooShort);
    }
    return CORVANE_OK;
}

}  // namespace

void Translator::refuseLength(const InputValue& input, LengthResult result, TextUse use, ErrorKind kind) const {
    if (result == LengthResult::TooLong && use == TextUse::Sent) {
        fieldError(input.item, ErrorCode::PacketExhausted);
    } else {
        recordError(input.item.error(), input.item, kind, ErrorCode::InvalidLengthIndicator, {});
    }
}

Corvane_Retcode Translator::checkDecimalIndicator(const InputValue& input) const {
    PackedDescriptor shape;
    const PackedResult result = findPackedShape(input, shape);
    return reportPacked(*this, input, result, shape);
}

Corvane_Retcode Translator::readPacked(const InputValue& input, HostPacked& packed) const {
    const PackedResult result = findHostPacked(input, packed);
    return reportPacked(*this, input, result, packed.shape);
}

Corvane_Retcode Translator::readDecimal(const InputValue& input, Decimal& value, ShownLength shownLength) const {
    if (input.hostType == CORVANE_HOSTTYPE_NUMERIC) {
        return SQLNumeric::numericToDecimal(value, input.load<SQL_NUMERIC_STRUCT>(), input.scale) == CORVANE_OK
                   ? CORVANE_OK
                   : setUnknownConversionError(input.item, input.hostType);
    }

    if (HostTypes::DECIMAL_FLOAT.contains(input.hostType)) {
        if (input.data == nullptr) {
            return setBufferNullError(input);
        }
        const long long size = input.indicator.value_or(input.byteLength);
        const bool isBound = input.byteLength == 0 || size <= input.byteLength;
        if ((size != SMALL_DECFLOAT_SIZE && size != LARGE_DECFLOAT_SIZE) || !isBound) {
            return runtimeError(input.item, ErrorCode::UnsupportedDecimalFloatLength,
                                shownLength == ShownLength::Bound ? input.byteLength : size);
        }
        loadDecimalFloat(input, size == SMALL_DECFLOAT_SIZE, value);
        return CORVANE_OK;
    }

    HostPacked packed;
    if (readPacked(input, packed) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    const PackedDescriptor shape = packed.shape;
    if (!value.fromPackedDecimal(packed.data, static_cast<std::size_t>(shape.byteCount()), shape.precision,
                                 shape.scale)) {
        return runtimeError(input.item, ErrorCode::InvalidNumericValue, hosttype_tostr(input.hostType), typeName());
    }
    return CORVANE_OK;
}

}  // namespace Corvane::Conversion
