#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"

#include <algorithm>
#include <array>
#include <cstring>

#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/runtime/DataTypes.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "zemt/msgarg_stream.hpp"
#include "zemt/raise.hpp"

namespace Corvane::Conversion {
namespace {

bool isEncrypted(const ConversionOptions& options) noexcept {
    return options.columnInfo != nullptr && options.columnInfo->encrypted;
}

/// A field of a date or a time.
MessageArgument shown(const ConversionOptions& options, int field) noexcept {
    return isEncrypted(options) ? MessageArgument(ENCRYPTED_VALUE_TEXT) : MessageArgument(field);
}

}  // namespace

template <class... Arguments>
void OutputConversionException::record(ErrorCode code, const ConversionOptions& options,
                                       const Arguments&... arguments) noexcept {
    m_error.setConversionError(static_cast<std::int32_t>(options.columnIndex), options.rowNumber, code, arguments...);
}

template <class... Arguments>
void OutputConversionException::recordWithTypes(ErrorCode code, const ConversionOptions& options,
                                                const Arguments&... arguments) noexcept {
    std::array<char, 40> typeName{};
    zemtc::msgarg_stream stream("type", typeName.data(), static_cast<int>(typeName.size()) - 1);
    stream << Communication::Protocol::DataTypeCodeType(m_typeCode);
    record(code, options, options.columnIndex, typeName.data(), hosttype_tostr(m_hostType), arguments...);
}

OutputConversionException::OutputConversionException(const char* file, int line,
                                                     const ConversionOptions& options) noexcept
    : zemtc::exception(file, line, Conversion__CORVANE_OUTPUT_CONVERSION_EXCEPTION()),
      m_typeCode(options.typeCode),
      m_hostType(options.hostType),
      m_error(clientlib_allocator()) {}

OutputConversionException::OutputConversionException(const char* file, int line, ErrorCode code,
                                                     const ConversionOptions& options, bool columnOnly) noexcept
    : OutputConversionException(file, line, options) {
    if (code == ErrorCode::InvalidHostType) {
        record(code, options, hosttype_tostr(m_hostType), options.columnIndex);
    } else if (columnOnly) {
        record(code, options, options.columnIndex);
    } else {
        recordWithTypes(code, options);
    }
}

OutputConversionException::OutputConversionException(const char* file, int line, ErrorCode code,
                                                     const ConversionOptions& options, const char* valueText,
                                                     bool overflow) noexcept
    : OutputConversionException(file, line, options) {
    recordWithTypes(code, options, keepValue(options, valueText, overflow));
}

OutputConversionException::OutputConversionException(const char* file, int line, ErrorCode code,
                                                     const ConversionOptions& options, const char* valueText,
                                                     int precision, int scale, bool overflow) noexcept
    : OutputConversionException(file, line, options) {
    recordWithTypes(code, options, keepValue(options, valueText, overflow), precision, scale);
}

OutputConversionException::OutputConversionException(const char* file, int line, ErrorCode code,
                                                     const ConversionOptions& options, int value) noexcept
    : OutputConversionException(file, line, options) {
    if (code == ErrorCode::ConversionFailedAtOffset) {
        recordWithTypes(code, options, value);
    } else {
        record(code, options, value, options.columnIndex);
    }
}

OutputConversionException::OutputConversionException(const char* file, int line, ErrorCode code,
                                                     const ConversionOptions& options, int needed,
                                                     int supplied) noexcept
    : OutputConversionException(file, line, options) {
    recordWithTypes(code, options, needed, supplied);
}

OutputConversionException::OutputConversionException(const char* file, int line, ErrorCode code,
                                                     const ConversionOptions& options, int first, int second,
                                                     int third) noexcept
    : OutputConversionException(file, line, options) {
    record(code, options, options.columnIndex, shown(options, first), shown(options, second), shown(options, third));
}

OutputConversionException::OutputConversionException(const char* file, int line, ErrorCode code,
                                                     const ConversionOptions& options, int year, int month, int day,
                                                     int hour, int minute, int second) noexcept
    : OutputConversionException(file, line, options) {
    record(code, options, options.columnIndex, shown(options, year), shown(options, month), shown(options, day),
           shown(options, hour), shown(options, minute), shown(options, second));
}

OutputConversionException::OutputConversionException(const char* file, int line, ErrorCode code,
                                                     const ConversionOptions& options,
                                                     unsigned char nullIndicator) noexcept
    : OutputConversionException(file, line, options) {
    const zemtc::exception cause =
        zemtc::make_error(CORVANE__ERR_CORVANE_CSE_DATA_DECRYPTION_FAILED_INVALID_NULL_INDICATOR(),
                          zemtc::message_argument("nullindicator", int{nullIndicator}));
    cause.mark_processed();
    std::array<char, 50> reason{};
    if (cause.begin() != end()) {
        cause.begin()->expand(reason.data(), reason.size());
    }
    recordWithTypes(code, options, reason.data());
}

OutputConversionException::OutputConversionException(const OutputConversionException& other) noexcept
    : zemtc::exception(other),
      m_typeCode(other.m_typeCode),
      m_hostType(other.m_hostType),
      m_returnCode(other.m_returnCode),
      m_hasValueText(other.m_hasValueText),
      m_error(clientlib_allocator()) {
    std::memcpy(m_valueText, other.m_valueText, sizeof(m_valueText));
    m_error.assign(other.m_error);
}

void OutputConversionException::do_throw() {
    prepare_throw();
    throw OutputConversionException(*this);
}

const char* OutputConversionException::keepValue(const ConversionOptions& options, const char* valueText,
                                                 bool overflow) noexcept {
    m_returnCode = overflow ? CORVANE_OVERFLOW : CORVANE_NOT_OK;
    if (valueText == nullptr) {
        return "unknown";
    }
    const char* const text = isEncrypted(options) ? ENCRYPTED_VALUE_TEXT : valueText;
    std::copy_n(text, ::strnlen(text, MAX_VALUE_TEXT_LENGTH), m_valueText);
    m_hasValueText = true;
    return m_valueText;
}

}  // namespace Corvane::Conversion
