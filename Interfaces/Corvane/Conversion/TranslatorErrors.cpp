// The error messages that the translators share.
#include <algorithm>
#include <array>
#include <string_view>
#include <tuple>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/errors/NormalizedStringErrorValue.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane::Conversion {
namespace {

struct ErrorPair {
    ErrorCode plain;
    ErrorCode named;
};

/// Every row of the error table whose name ends in "Named", with the row that has the rest of the name.
constexpr auto ERROR_PAIRS = [] {
    struct Row {
        ErrorCode code;
        std::string_view name;
    };
    constexpr Row ROWS[] = {
#define CORVANE_ERROR(code, Name, sqlCode, sqlState, format) {ErrorCode::Name, #Name},
#include "Interfaces/Corvane/impl/errors/ErrorTable.inc"
#undef CORVANE_ERROR
    };
    constexpr std::string_view SUFFIX = "Named";
    std::array<ErrorPair, 64> pairs{};
    std::size_t count = 0;
    for (const Row& named : ROWS) {
        if (!named.name.ends_with(SUFFIX)) {
            continue;
        }
        const std::string_view stem = named.name.substr(0, named.name.size() - SUFFIX.size());
        for (const Row& plain : ROWS) {
            if (plain.name.size() == stem.size() && plain.name == stem) {
                pairs.at(count++) = {plain.code, named.code};
            }
        }
    }
    return pairs;
}();

/// Returns `code` itself when it has only one form.
ErrorCode namedFormOf(ErrorCode code) noexcept {
    const auto* const pair = std::find_if(ERROR_PAIRS.begin(), ERROR_PAIRS.end(),
                                          [code](const ErrorPair& each) { return each.plain == code; });
    return pair != ERROR_PAIRS.end() ? pair->named : code;
}

/// The number of arguments that the message shows in front of the index.
std::size_t argumentsBeforeIndex(ErrorCode code) noexcept {
    return code == ErrorCode::InvalidHostType || code == ErrorCode::UnsupportedDecimalFloatLength ? 1 : 0;
}

}  // namespace

Corvane_Retcode Translator::recordError(Error& error, ConnectionItem& item, ErrorKind kind, ErrorCode code,
                                        MessageArguments arguments) const {
    const ErrorCode form = m_columnName.isNull() ? code : namedFormOf(code);
    const MessageArgument* const behindIndex =
        arguments.begin() + std::min(argumentsBeforeIndex(code), arguments.size());

    // A message ignores the arguments that it has no placeholder for.
    std::array<MessageArgument, 8> all = {0, 0, 0, 0, 0, 0, 0, 0};
    assert(arguments.size() + 2 <= all.size());
    MessageArgument* next = std::copy(arguments.begin(), behindIndex, all.begin());
    *next++ = m_index;
    if (form != code) {
        *next++ = m_columnName.buffer();
    }
    std::copy(behindIndex, arguments.end(), next);

    std::apply(
        [&](const auto&... each) {
            if (kind == ErrorKind::Field) {
                error.setFieldError(item, static_cast<std::int32_t>(m_index), form, each...);
            } else {
                error.setRuntimeError(item, form, each...);
            }
        },
        all);
    return CORVANE_NOT_OK;
}

const char* Translator::typeName() const noexcept {
    return sqltype_tostr(getSQLType());
}

Corvane_Retcode Translator::setInputParameterConversionNotSupportedError(Corvane_HostType hostType,
                                                                         ConnectionItem& item) const {
    return setConversionNotSupportedErrorMessage(item.error(), hosttype_tostr(hostType), typeName(), item);
}

Corvane_Retcode Translator::setConversionNotSupportedErrorMessage(Error& error, const char* source, const char* target,
                                                                  ConnectionItem& item) const {
    return recordError(error, item, ErrorKind::Field, ErrorCode::ConversionNotSupported, {source, target});
}

Corvane_Retcode Translator::setInvalidHostNameErrorMessage(const Parameter& parameter, ConnectionItem& item) const {
    return fieldError(item, ErrorCode::InvalidHostType, hosttype_tostr(parameter.hostType));
}

Corvane_Retcode Translator::setUnknownConversionError(ConnectionItem& item, Corvane_HostType hostType) const {
    return setConversionFailedErrorMessage(hosttype_tostr(hostType), item);
}

Corvane_Retcode Translator::setConversionFailedErrorMessage(const char* source, ConnectionItem& item) const {
    return fieldError(item, ErrorCode::ConversionFailed, source, typeName());
}

Corvane_Retcode Translator::setBufferNullError(const InputValue& input) const {
    return runtimeError(input.item, ErrorCode::ConversionBufferNull, hosttype_tostr(input.hostType), typeName());
}

Corvane_Retcode Translator::setBadNullIndicatorValueError(const zemtc::exception& exception, Corvane_HostType hostType,
                                                          ConnectionItem& item) const {
    exception.mark_processed();
    if (exception.begin() == zemtc::exception::end()) {
        return setUnknownConversionError(item, hostType);
    }
    for (const zemtc::exception_node* node = exception.begin(); node != zemtc::exception::end(); node = node->next()) {
        std::array<char, 60> reason{};
        node->expand(reason.data(), reason.size());
        fieldError(item, ErrorCode::ConversionFailedWithReason, hosttype_tostr(hostType), typeName(), reason.data());
    }
    return CORVANE_NOT_OK;
}

Corvane_Retcode Translator::setParameterSizeTooLargeError(const char* valueText, ConnectionItem& item) const {
    return fieldError(item, ErrorCode::ValueTooLargeWithValue, quoted(valueText));
}

Corvane_Retcode Translator::setInvalidDecimalValueErrorMessage(Corvane_Retcode result, Corvane_HostType hostType,
                                                               ConnectionItem& item) const {
    return fieldError(item, result == CORVANE_OVERFLOW ? ErrorCode::NumericOverflow : ErrorCode::InvalidNumericValue,
                      hosttype_tostr(hostType), typeName());
}

Corvane_Retcode Translator::setInvalidNumericStringValueErrorMessage(Corvane_Retcode result, Corvane_HostType hostType,
                                                                     const void* value, std::size_t length,
                                                                     ConnectionItem& item) const {
    const HostTypeInfo& info = hostTypeInfo(hostType);
    if (info.kind != HostKind::Text) {
        return CORVANE_NOT_OK;
    }
    Error::NormalizedStringErrorValue text;
    try {
        if (!dataIsEncrypted()) {
            text.normalizeString(static_cast<const char*>(value), static_cast<long long>(length),
                                 info.encoding == Encoding::Ascii ? Encoding::CESU8 : info.encoding,
                                 item.getAllocator());
        }
    } catch (const zemtc::bad_alloc& error) {
        error.mark_processed();
        return setInvalidDecimalValueErrorMessage(CORVANE_NOT_OK, hostType, item);
    }
    const ErrorCode code =
        result == CORVANE_OVERFLOW ? ErrorCode::NumericOverflowWithValue : ErrorCode::InvalidNumericValueWithValue;
    return fieldError(item, code, hosttype_tostr(hostType), typeName(), quoted(text.c_str()));
}

}  // namespace Corvane::Conversion
