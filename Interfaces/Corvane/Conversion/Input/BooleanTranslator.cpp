#include "Interfaces/Corvane/Conversion/Input/BooleanTranslator.hpp"

#include <utility>

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/impl/errors/NormalizedStringErrorValue.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane::Conversion {
namespace {

constexpr TranslatorFamily FAMILY = {
    .prefix = "BooleanTranslator::",
    .groups = NUMBER_GROUPS,
    .tracesEncryptedValues = false,
    .openValueError = ErrorCode::ConversionToTypeFailed,
    .nullDataError = ErrorCode::ConversionBufferNull,
};

/// Returns whether `text` is a beginning of `word`, or the whole word with a zero byte and anything after it.
bool matches(std::string_view text, std::string_view word) noexcept {
    if (text.size() > word.size() && text[word.size()] == '\0') {
        text = text.substr(0, word.size());
    }
    return !text.empty() && zemtc::ascii::startsWithIgnoringCase(word, text);
}

}  // namespace

BooleanTranslator::BooleanTranslator(const ParameterSetup& setup) : NumberTranslator(setup, FAMILY) {
    traceConstruction(setup, "BooleanTranslator::BooleanTranslator(ParameterMetaData)");
}

template <class Convert>
Corvane_Retcode BooleanTranslator::addInputData(const InputValue& input, const Convert& convert) const {
    State state = State::False;
    const auto write = [&] {
        return state == State::Unknown && mustEncryptData() ? addNull(input, TypeCode::BOOLEAN)
                                                            : addFixed(input, TypeCode::BOOLEAN, state);
    };
    return convertAndAdd(
        input, [&] { return convert(state); }, write);
}

Corvane_Retcode BooleanTranslator::addTruthValue(const InputValue& input, bool truth) const {
    return addInputData(input, [truth](State& state) {
        state = truth ? State::True : State::False;
        return CORVANE_OK;
    });
}

Corvane_Retcode BooleanTranslator::translateSigned(const InputValue& input, std::int64_t value) const {
    return addTruthValue(input, value != 0);
}

Corvane_Retcode BooleanTranslator::translateUnsigned(const InputValue& input, std::uint64_t value) const {
    return addTruthValue(input, value != 0);
}

Corvane_Retcode BooleanTranslator::translateFloating(const InputValue& input, double value) const {
    return addTruthValue(input, value != 0);
}

Corvane_Retcode BooleanTranslator::translateText(const InputValue& input) const {
    const std::optional<HostText> text = readHostText(input, TrailingBlanks::CutIfWide);
    if (!text) {
        return CORVANE_NOT_OK;
    }
    return addInputData(input, [&](State& state) {
        return parseText(input, *text, [&](std::string_view narrow) {
            return convertCESU8StringValueToBoolean(input, narrow, state);
        });
    });
}

Corvane_Retcode BooleanTranslator::translateBinaryInput(const InputValue& input) const {
    const std::optional<HostText> bytes = readHostText(input, TrailingBlanks::Keep);
    if (!bytes) {
        return CORVANE_NOT_OK;
    }
    return addInputData(input,
                        [&](State& state) { return convertCESU8StringValueToBoolean(input, bytes->bytes(), state); });
}

Corvane_Retcode BooleanTranslator::translateDecimal(const InputValue& input) const {
    if (checkDecimalIndicator(input) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    return addInputData(input, [&](State& state) {
        Decimal decimal;
        const Corvane_Retcode result = readDecimal(input, decimal, ShownLength::Bound);
        return result == CORVANE_OK ? convertDecimal(input, decimal, state) : result;
    });
}

Corvane_Retcode BooleanTranslator::convertCESU8StringValueToBoolean(const InputValue& input, std::string_view text,
                                                                    State& state) const {
    static constexpr std::pair<std::string_view, State> WORDS[] = {
        {"TRUE", State::True}, {"FALSE", State::False}, {"UNKNOWN", State::Unknown},
        {"1", State::True},    {"0", State::False},
    };
    for (const auto& [word, meaning] : WORDS) {
        if (matches(text, word)) {
            state = meaning;
            return CORVANE_OK;
        }
    }
    Error::NormalizedStringErrorValue shown;
    if (!renderText(input, text, Encoding::CESU8, shown)) {
        return fieldError(input.item, ErrorCode::ConversionToTypeFailed, typeName());
    }
    return fieldError(input.item, ErrorCode::InvalidStringValue, typeName(), quoted(shown.c_str()));
}

Corvane_Retcode BooleanTranslator::convertDecimal(const InputValue& input, const Decimal& decimal, State& state) const {
    if (decimal.isNaN() || decimal.isNull()) {
        return setUnknownConversionError(input.item, input.hostType);
    }
    const bool belowOne =
        !decimal.isInfinity() && scaleByPowerOfTen(decimal.coefficient(), decimal.exponent(), 1).has_value();
    state = belowOne ? State::False : State::True;
    return CORVANE_OK;
}

}  // namespace Corvane::Conversion
