#include "Interfaces/Corvane/impl/resultset/ValueReader.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/CSE/Decrypter.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"

namespace Corvane {

using Conversion::ConversionOptions;
using Conversion::DataConversion;
using Conversion::HostValue;

ConversionOptions ValueReader::optionsOf(const Statement& statement) noexcept {
    static constexpr TransientSettings TRANSIENT_DEFAULTS;
    static constexpr LastingSettings LASTING_DEFAULTS;
    const ConnectionSettings& settings = statement.connection().settings();
    const TransientSettings& transient = statement.isInternal() ? TRANSIENT_DEFAULTS : settings;
    const LastingSettings& lasting = statement.isInternal() ? LASTING_DEFAULTS : settings;

    ConversionOptions options;
    options.chopBlanks = transient.chopBlanks;
    options.tavecTimeFormat = transient.tavecTimeFormat;
    options.timestampPadding = transient.timestampPadding;
    options.emptyTimestampIsNull = lasting.emptyTimestampIsNull;
    options.isoTimestampOutput = lasting.isoTimestampOutput;
    options.sqlMode = static_cast<std::int32_t>(transient.sqlMode);
    options.dataFormatVersion = settings.dataFormatVersion;
    return options;
}

ValueReader::ValueReader(const Conversion::Translator& translator, Corvane_HostType hostType, bool terminate,
                         const ConversionOptions& options) noexcept
    : m_translator(&translator),
      m_converter(DataConversion::findConverter(translator.getTypeCode(), hostType, options.dataFormatVersion)),
      m_position(translator.getPosition()),
      m_isEncrypted(translator.dataIsEncrypted()),
      m_options(options) {
    m_options.terminate = terminate;
    m_options.columnInfo = &translator.columnInfo();
    m_options.columnIndex = translator.getIndex();
    m_options.typeCode = translator.getTypeCode();
    m_options.hostType = hostType;
}

Corvane_Retcode ValueReader::readPiece(HeapResultSetPart& rows, std::int64_t rowNumber, std::int64_t& readOffset,
                                       HostValue& host, ConnectionItem& item) {
    m_options.startPosition = readOffset;
    const Corvane_Retcode result = readAndConvertValue(rows, rowNumber, host, item);
    if (result == CORVANE_OK || result == CORVANE_DATA_TRUNC) {
        const std::int64_t delivered = host.sourceConsumed >= 0
                                           ? host.sourceConsumed
                                           : DataConversion::getHostValueDataLength(m_options.hostType, host, m_options,
                                                                                    result == CORVANE_DATA_TRUNC);
        readOffset += std::min(delivered, INT64_MAX - readOffset);
    }
    return result;
}

Corvane_Retcode ValueReader::convertEncrypted(const Conversion::DatabaseValue& value, HostValue& host,
                                              ConnectionItem& item) {
    m_options.hasWireHeader = false;
    const Decrypter decrypter(value, m_options, *m_translator, item);
    if (decrypter.isNull()) {
        *host.lengthIndicator = CORVANE_NULL_DATA;
        return CORVANE_OK;
    }
    return decrypter.getData().data != nullptr ? m_converter(decrypter.getData(), host, m_options) : CORVANE_NOT_OK;
}

Corvane_Retcode ValueReader::reportMissingValue(ConnectionItem& item) const {
    if (item.error().getErrorCode() != SqlCode::BAD_RESULT_DATA) {
        const auto column = static_cast<std::int32_t>(m_options.columnIndex);
        item.error().setFieldError(item, column, m_options.rowNumber, ErrorCode::NoDataAtColumn, column);
    }
    return CORVANE_NOT_OK;
}

Corvane_Retcode ValueReader::recordException(ConnectionItem& item) {
    return guarded(item, item.error(), [&]() -> Corvane_Retcode {
        try {
            throw;
        } catch (const Conversion::OutputConversionException& exception) {
            item.error().add(exception.error());
            exception.error().traceErrorAndEvaluateTraceStopping(item.getTracer());
            return exception.returnCode();
        }
    });
}

}  // namespace Corvane
