#include "Interfaces/Corvane/impl/lob/ParameterLOBs.hpp"

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"

namespace Corvane {

using Conversion::TranslatorCall;
using Conversion::WriteLOB;

ParameterLOBs::ParameterLOBs(Statement& statement) noexcept
    : LOBHost(statement, statement.getAllocator()),
      ReadLOBHost(statement.getAllocator()),
      WriteLOBHost(statement.getAllocator()),
      m_statement(statement),
      m_upload(statement, *this) {}

Corvane_Retcode ParameterLOBs::addValue(Communication::Protocol::ParametersPart& part,
                                        const Conversion::Translator& translator, const Parameter& binding,
                                        long long row, long long rowSize, bool deferData) {
    // The room comes first, so that a value which is written again has only one handle.
    if (part.freeBytesBehindRow() < WriteLOB::DESCRIPTOR_SIZE) {
        return CORVANE_BUFFER_FULL;
    }
    const Corvane_Retcode result =
        translator.translateInput(part, binding, m_statement, row, rowSize, Conversion::NO_SCALE);
    if (result != CORVANE_OK || binding.indicator(row, rowSize) == CORVANE_NULL_DATA) {
        return result;
    }
    bool bufferFull = false;
    WriteLOB* const writeLOB =
        translator.createWriteLOB(part, binding, m_statement, m_statement.error(), row, rowSize, bufferFull, deferData);
    if (writeLOB == nullptr) {
        return CORVANE_NOT_OK;
    }
    addWriteLOB({writeLOB, m_statement.getAllocator()});
    return CORVANE_OK;
}

void ParameterLOBs::discardRow(long long row) noexcept {
    clearWriteLOBs(row + 1);
    removeLOBsFrom(row + 1);
}

Corvane_Retcode ParameterLOBs::clearParamForReturn(Corvane_Retcode result) noexcept {
    m_upload.lastReply().release();
    if (result == CORVANE_NOT_OK || result == CORVANE_OVERFLOW) {
        invalidateLOBs();
        clearReadLOBs();
        m_upload.giveUp();
    }
    return result;
}

void ParameterLOBs::clear() noexcept {
    clearLOBs();
    clearReadLOBs();
    m_upload.giveUp();
}

WriteLOB* ParameterLOBs::findWritable(const LOB& lob) {
    WriteLOB* const writeLOB = getWriteLOB(lob.getColumn(), lob.getRow());
    if (writeLOB == nullptr) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::InvalidLob);
        return nullptr;
    }
    // One that is invalid says so itself, also when its failure has ended the transaction.
    return writeLOB->isInvalid() || m_upload.checkTransaction() ? writeLOB : nullptr;
}

Corvane_Retcode ParameterLOBs::putData(LOB& lob, const Conversion::BoundValue& piece, long long& taken) {
    const TranslatorCall call(m_statement, "PreparedStatement::putData(LOB)");
    WriteLOB* const writeLOB = findWritable(lob);
    if (writeLOB == nullptr || writeLOB->setData(piece, m_statement) != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    const bool isSent = m_upload.sendPiece(*writeLOB, /*closeAtEnd=*/false);
    taken = writeLOB->getBytesTaken();
    m_upload.lastReply().release();
    return call.returns(isSent ? CORVANE_OK : CORVANE_NOT_OK);
}

Corvane_Retcode ParameterLOBs::closeLOB(LOB& lob) {
    const TranslatorCall call(m_statement, "PreparedStatement::closeLOB");
    if (lob.getDirection() == LOB::Direction::Read) {
        return call.returns(ReadLOBHost::closeLOB(lob));
    }
    WriteLOB* const writeLOB = findWritable(lob);
    const bool isClosed = writeLOB != nullptr && writeLOB->setDataEnd(m_statement) == CORVANE_OK &&
                          m_upload.sendPiece(*writeLOB, /*closeAtEnd=*/true);
    m_upload.lastReply().release();
    return call.returns(isClosed ? CORVANE_OK : CORVANE_NOT_OK);
}

Corvane_Retcode ParameterLOBs::findPattern(LOB& /*lob*/, const LOBPattern& /*pattern*/, long long& /*found*/) {
    return CORVANE_NOT_OK;
}

const char* ParameterLOBs::getStatementHashDirectForLOB() const {
    return m_statement.getStatementHashDirect();
}

}  // namespace Corvane
