#include "Interfaces/Corvane/impl/statement/OutputValues.hpp"

#include <algorithm>
#include <optional>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/resultset/RowSetFill.hpp"
#include "Interfaces/Corvane/impl/resultset/TraceParameter.hpp"
#include "Interfaces/Corvane/impl/resultset/ValueReader.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using TypeCode = ParameterDescription::TypeCode;

bool OutputValues::store(const ParameterDescription::Ptr& description, const ReplyContents& reply) {
    clear();
    const std::span<const TypeCode> types = description->outputTypeCodes();
    if (!reply.outputParameters.isValid()) {
        // Tables come as result sets.
        if (std::all_of(types.begin(), types.end(), [](TypeCode type) { return type == TypeCode::TABLE; })) {
            return true;
        }
        m_statement.error().setRuntimeError(m_statement, ErrorCode::OutputParameterDataMissing);
        return false;
    }
    m_row.set(reply.connectionID, reply.outputParameters, m_statement.connection().settings().dataFormatVersion,
              m_statement.getAllocator(), types);
    m_description = description;
    m_conversion = ValueReader::optionsOf(m_statement);
    return true;
}

void OutputValues::clear() noexcept {
    m_row.release();
    m_description.reset();
    m_readIndex = 0;
}

Corvane_Retcode OutputValues::deliver(bool& truncated) {
    if (!m_description) {
        return CORVANE_OK;
    }
    TRACE_LINE(m_statement, SQL_DEBUG, "OUTPUT PARAMETERS: " << zemtc::endl << TraceParameterData::HEADER);
    Corvane_Retcode worst = CORVANE_OK;
    for (const std::uint32_t index : m_description->outputs()) {
        if (const Parameter* const binding = m_statement.findBinding(index)) {
            std::int64_t position = 1;
            const Corvane_Retcode result = convert(m_description->translator(index - 1), *binding, position);
            truncated = truncated || result == CORVANE_DATA_TRUNC;
            worst = worseOf(worst, result);
        }
    }
    return worst;
}

Corvane_Retcode OutputValues::read(std::uint32_t index, const Parameter& target, long long startPosition) {
    const auto fail = [this](ErrorCode code, const auto&... arguments) {
        m_statement.error().setRuntimeError(m_statement, code, arguments...);
        return CORVANE_NOT_OK;
    };
    const ParameterDescription& description = m_description ? *m_description : *m_statement.parseInfo().parameters();
    const std::span<const std::uint32_t> outputs = description.outputs();
    if (!std::binary_search(outputs.begin(), outputs.end(), index)) {
        return fail(ErrorCode::InvalidParameterIndexWithValue, index);
    }
    if (!m_description) {
        return fail(ErrorCode::OutputParameterDataMissing);
    }
    if (target.length < 0) {
        return fail(ErrorCode::NegativeBufferLength, index, target.length);
    }
    if (index != m_readIndex || startPosition != 0) {
        m_readIndex = index;
        m_readPosition = std::max(startPosition, 1LL);
    }
    // A handle is for the whole value, wherever the last read has ended.
    std::int64_t start = 1;
    const bool isWhole = startPosition == 0 && Conversion::HostTypes::LOBS.contains(target.hostType);
    return convert(description.translator(index - 1), target, isWhole ? start : m_readPosition);
}

Corvane_Retcode OutputValues::readLOB(const Conversion::Translator& translator, const Parameter& target,
                                      long long& indicator, std::int64_t& position) {
    indicator = 0;  // only a fetch heeds CORVANE_KEEPALIVE_LOB
    const KeptDiagnostics ofEarlierValues(m_statement.diagnostics(), KeptDiagnostics::Return::BeforeNew);
    long long next = position;
    const Corvane_Retcode result = m_statement.lobs().readValue(
        {translator, &m_row, ParameterLOBs::OUTPUT_ROW, m_statement.getPacketSize(), target, target.data(), indicator},
        next, m_statement);
    position = next;
    return result;
}

Corvane_Retcode OutputValues::convert(const Conversion::Translator& translator, const Parameter& target,
                                      std::int64_t& position) {
    const std::uint32_t index = translator.getIndex();
    void* const data = target.data();
    long long indicator = target.indicator().value_or(0);
    Conversion::HostValue host{data, target.length, &indicator};
    const bool reportsEveryValue = m_statement.connection().getEnvironment().isMultiConversionDiagnosticsEnabled();
    std::optional<KeptDiagnostics> firstFailure;
    if (m_statement.error() && !reportsEveryValue) {
        firstFailure.emplace(m_statement.error(), KeptDiagnostics::Return::OnRequest);
        m_statement.error().clear();
    }
    ValueReader reader(translator, target.hostType, target.terminate, m_conversion);
    const Corvane_Retcode result = translator.isLOB()
                                       ? readLOB(translator, target, indicator, position)
                                       : reader.readPiece(m_row, ValueReader::NO_ROW, position, host, m_statement);
    target.setIndicator(indicator);
    if (firstFailure && !SqlCode::isConnectionDown(m_statement.error().getErrorCode())) {
        firstFailure->putBack();
    }

    if (result == CORVANE_DATA_TRUNC && reportsEveryValue) {
        m_statement.diagnostics().warnings.setFieldError(m_statement, static_cast<std::int32_t>(index),
                                                         ErrorCode::ParameterTruncatedWarning, index);
    }
    TRACE_LINE(m_statement, SQL_DEBUG,
               TraceParameterData{index, target, target.describe(data, indicator, target.getBytesLength()), result,
                                  translator.dataIsEncrypted()});
    return result;
}

}  // namespace Corvane
