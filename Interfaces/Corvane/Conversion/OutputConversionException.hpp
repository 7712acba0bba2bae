// How a converter reports that a value can't be delivered:
//
//     zemtc::tThrow(OutputConversionException(__FILE__, __LINE__, ErrorCode::NumericOverflowWithValue, options, text,
//     true));
#pragma once

#include "Interfaces/Corvane/Conversion/ConversionRecords.hpp"
#include "Interfaces/Corvane/impl/errors/Error.hpp"
#include "zemt/exception.hpp"

ZEMT_DEFINE_ERROR(Conversion, CORVANE_OUTPUT_CONVERSION_EXCEPTION, 200400, "Output data conversion failed")

namespace Corvane::Conversion {

/// Carries one error record with the column and the row of the options. The catcher takes it over into the errors of
/// its item and returns `returnCode()`.
///
/// The messages get the column's index and then what each constructor names; "the types" are the names of the
/// database type and of the host type.
class OutputConversionException : public zemtc::exception {
public:
    static constexpr std::size_t MAX_VALUE_TEXT_LENGTH = 64;

    /// The types, unless `columnOnly`. `InvalidHostType` gets the host type in front of the index.
    OutputConversionException(const char* file, int line, ErrorCode code, const ConversionOptions& options,
                              bool columnOnly) noexcept;
    /// The types and the value, which is cut, "unknown" when null, and masked for an encrypted column.
    OutputConversionException(const char* file, int line, ErrorCode code, const ConversionOptions& options,
                              const char* valueText, bool overflow) noexcept;
    /// The same, then precision and scale.
    OutputConversionException(const char* file, int line, ErrorCode code, const ConversionOptions& options,
                              const char* valueText, int precision, int scale, bool overflow) noexcept;
    /// `ConversionFailedAtOffset` gets the types and the number; any other code the number in front of the index.
    OutputConversionException(const char* file, int line, ErrorCode code, const ConversionOptions& options,
                              int value) noexcept;
    /// The types and the two lengths.
    OutputConversionException(const char* file, int line, ErrorCode code, const ConversionOptions& options, int needed,
                              int supplied) noexcept;
    /// The fields of a date or of a time; masked for an encrypted column.
    OutputConversionException(const char* file, int line, ErrorCode code, const ConversionOptions& options, int first,
                              int second, int third) noexcept;
    /// The fields of a timestamp; likewise.
    OutputConversionException(const char* file, int line, ErrorCode code, const ConversionOptions& options, int year,
                              int month, int day, int hour, int minute, int second) noexcept;
    /// The types and a text about the byte, which is in a decrypted value where a NULL marker should.
    OutputConversionException(const char* file, int line, ErrorCode code, const ConversionOptions& options,
                              unsigned char nullIndicator) noexcept;

    OutputConversionException(const OutputConversionException& other) noexcept;
    OutputConversionException& operator=(const OutputConversionException&) = delete;
    ~OutputConversionException() override = default;

    void do_throw() override;

    /// CORVANE_OVERFLOW when it was made with `overflow`, or else CORVANE_NOT_OK.
    Corvane_Retcode returnCode() const noexcept { return m_returnCode; }
    const Error& error() const noexcept { return m_error; }
    Communication::Protocol::DataTypeCodeEnum typeCode() const noexcept { return m_typeCode; }
    Corvane_HostType hostType() const noexcept { return m_hostType; }
    /// Null when none was given.
    const char* valueText() const noexcept { return m_hasValueText ? m_valueText : nullptr; }

private:
    OutputConversionException(const char* file, int line, const ConversionOptions& options) noexcept;

    /// Returns the text for the message.
    const char* keepValue(const ConversionOptions& options, const char* valueText, bool overflow) noexcept;
    template <class... Arguments>
    void record(ErrorCode code, const ConversionOptions& options, const Arguments&... arguments) noexcept;
    template <class... Arguments>
    void recordWithTypes(ErrorCode code, const ConversionOptions& options, const Arguments&... arguments) noexcept;

    Communication::Protocol::DataTypeCodeEnum m_typeCode;
    Corvane_HostType m_hostType;
    Corvane_Retcode m_returnCode = CORVANE_NOT_OK;
    char m_valueText[MAX_VALUE_TEXT_LENGTH + 1] = {};
    bool m_hasValueText = false;
    Error m_error;
};

}  // namespace Corvane::Conversion
