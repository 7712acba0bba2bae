// What a prepared statement does for internal tables and streams.
#include <utility>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/itab/StreamDialogue.hpp"
#include "Interfaces/Corvane/impl/itab/TraceItab.hpp"
#include "Interfaces/Corvane/impl/itab/VersionedItabReader.hpp"
#include "Interfaces/Corvane/impl/itab/VersionedItabWriter.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

bool holdsTable(const Parameter& binding) noexcept {
    return binding.hostType == CORVANE_HOSTTYPE_TAVEC_ITAB && binding.indicator() != CORVANE_NULL_DATA;
}

}  // namespace

Corvane_Retcode PreparedStatement::executeItab(const CORVANE_TAVEC_ITAB* itab, bool isLocalOperation) {
    const InterfacesCommon::TracedCall call(streamerOf(*this), "PreparedStatement::executeItab", this);
    return call.returns(connection().guardTransaction(m_diag, [&] {
        closeItabs();
        m_itabWriter.reset();
        m_itabReader.reset();
        return beginExecution(0) && createItabWriterOrReader(itab, isLocalOperation) ? CORVANE_OK : CORVANE_NOT_OK;
    }));
}

bool PreparedStatement::createItabWriterOrReader(const CORVANE_TAVEC_ITAB* itab, bool isLocalOperation) {
    if (!isPrepared()) {
        error().setRuntimeError(*this, ErrorCode::NotPrepared);
        return false;
    }
    if (!refreshDescriptions(/*timeout=*/0)) {
        return false;
    }
    const FunctionCode code = m_parseInfo->getFunctionCode();
    const bool reads = code == FunctionCode::SELECT || code == FunctionCode::SELECT_FOR_UPDATE;
    if (!reads && code != FunctionCode::INSERT && code != FunctionCode::UPDATE && code != FunctionCode::DELETE) {
        error().setRuntimeError(*this, ErrorCode::ItabIllegalFunctionCode, code);
        return false;
    }
    traceCommand(reads                          ? "::EXECUTE SELECT ITAB "
                 : code == FunctionCode::INSERT ? "::EXECUTE INSERT ITAB "
                                                : "::EXECUTE UPDATE ITAB ");
    if (!checkMayExecute() || !ItabRecord::sanitizeItab(*this, itab, reads ? ItabMethod::Read : ItabMethod::Write)) {
        return false;
    }
    if (reads) {
        if (!VersionedItabReader::checkStatement(*this)) {
            return false;
        }
        m_itabReader = zemtc::make_auto<VersionedItabReader>(getAllocator(), *this, isLocalOperation, itab);
    } else {
        if (m_parseInfo->parameters()->isAnyEncrypted()) {
            return ItabRecord::refuseEncryption(*this);
        }
        m_itabWriter = zemtc::make_auto<VersionedItabWriter>(getAllocator(), *this, isLocalOperation, itab);
    }
    return true;
}

void PreparedStatement::closeItabs() noexcept {
    if (m_itabWriter) {
        m_itabWriter->close();
    }
    if (m_itabReader) {
        m_itabReader->close();
    }
}

void PreparedStatement::handleTavecStreams(ReplyPacket& reply, std::uint32_t timeout) {
    if (StreamDialogue::isAskedForBy(reply)) [[unlikely]] {
        const InterfacesCommon::TracedCall call(streamerOf(*this), "PreparedStatement::handleTavecStreams", this);
        StreamDialogue(*this).run(reply, timeout);
    }
}

// ---- A table as a parameter

std::uint64_t PreparedStatement::getItabParameterSize() {
    for (const std::uint32_t index : m_parseInfo->parameters()->inputs()) {
        if (const Parameter& binding = m_bindings[index - 1]; holdsTable(binding)) {
            return ItabRecord::sizeAsParameter(static_cast<const CORVANE_TAVEC_ITAB*>(binding.data()));
        }
    }
    return 0;
}

bool PreparedStatement::findTavecItabParameter(std::uint32_t& index) {
    index = 0;
    for (const std::uint32_t candidate : m_parseInfo->parameters()->inputs()) {
        if (holdsTable(m_bindings[candidate - 1]) && std::exchange(index, candidate) != 0) {
            error().setRuntimeError(*this, ErrorCode::TooManyItabParameters);
            return false;
        }
    }
    return true;
}

bool PreparedStatement::addItabParameter(StatementRequest& request) {
    std::uint32_t index = 0;
    return findTavecItabParameter(index) && (index == 0 || writeItabParameter(request, index));
}

bool PreparedStatement::writeItabParameter(StatementRequest& request, std::uint32_t index) {
    const InterfacesCommon::TracedCall call(streamerOf(*this), "PreparedStatement::writeItabParameter", this);
    if (!connection().settings().itabParameterSupported) {
        return ItabRecord::refuse(*this, "ITAB as a parameter");
    }
    if (m_parseInfo->parameters()->translator(index - 1).dataIsEncrypted()) {
        return ItabRecord::refuseEncryption(*this);
    }
    const auto* const itab = static_cast<const CORVANE_TAVEC_ITAB*>(findBinding(index)->data());
    const std::optional<ItabRecord> record = ItabRecord::sanitizeItab(*this, itab, ItabMethod::Parameter);
    if (!record) {
        return false;
    }
    TRACE_LINE(this, SQL_DEBUG, *itab);
    if (!itab->tableComplete) {
        return ItabRecord::refuse(*this, "ITAB parameter of several chunks");
    }
    const ItabChunk chunk(record->area());
    return record->checkPackable(chunk, 0) &&
           record->createJxrRequestMetadataPart(request, /*isLocalOperation=*/false) &&
           record->addChunkPart(request, chunk);
}

}  // namespace Corvane
