#include "Interfaces/Corvane/impl/statement/DataAtExecute.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;

/// The only row, as write-LOBs count.
constexpr std::int64_t ROW = 1;

/// What the data of large objects leaves free: the head of the request may grow between its opening and its sending.
constexpr std::uint32_t HEAD_RESERVE = 4096;

template <class... Arguments>
bool refuse(PreparedStatement& statement, ErrorCode code, const Arguments&... arguments) {
    statement.error().setRuntimeError(statement, code, arguments...);
    return false;
}

}  // namespace

bool DataAtExecute::isWantedBy(const PreparedStatement& statement) noexcept {
    const std::span<const std::uint32_t> inputs = statement.parseInfo().parameters()->inputs();
    return std::any_of(inputs.begin(), inputs.end(),
                       [&](std::uint32_t index) { return statement.findBinding(index)->isDataAtExecute(); });
}

DataAtExecute::DataAtExecute(PreparedStatement& statement, std::uint32_t timeout) noexcept
    : m_statement(statement),
      m_timeout(timeout),
      m_attempts(Attempts::Kind::Row, statement, statement.parseInfo(), timeout),
      m_request(statement),
      m_order(statement.getAllocator()) {}

const Conversion::Translator& DataAtExecute::translatorOf(std::uint32_t index) const noexcept {
    return m_description->translator(index - 1);
}

const Parameter& DataAtExecute::bindingOf(std::uint32_t index) const noexcept {
    return *m_statement.findBinding(index);
}

LOBUpload& DataAtExecute::upload() const noexcept {
    return m_statement.lobs().upload();
}

Conversion::WriteLOB& DataAtExecute::currentWriteLOB() const noexcept {
    return *m_statement.lobs().getWriteLOB(m_current.index, ROW);
}

// Other statements may run until the row is complete, so this request is never sent: it only collects the row. What it
// has taken from the session to tell the server, such as new client info, goes back for the next request. It doesn't
// join the transaction: without an `ImplicitJoinScope`, an XA JOIN has done that for the session.
Corvane_Retcode DataAtExecute::begin() {
    // Opening may prepare again, and bring a new description.
    if (!m_attempts.open(m_request) || !m_statement.checkRow() || !plan() ||
        !m_request.addExecuteHead(m_attempts.statementID(), /*isFirst=*/true, /*mayJoin=*/false)) {
        return CORVANE_NOT_OK;
    }
    m_request.packet().giveCargoBack();
    m_part = Protocol::ParametersPart(m_request.openPart(Protocol::PartKindEnum::PARAMETERS));
    upload().beginRequest(ROW, m_timeout);
    m_statement.m_rowWriter.planInputs(m_description, "DAE handling");
    return m_part.isValid() ? CORVANE_NEED_DATA : CORVANE_NOT_OK;
}

// A handle is written after the execution, and pieces during it: one row can't have both.
bool DataAtExecute::plan() {
    m_description = m_statement.parseInfo().parameters();
    bool hasHandle = false;
    for (const std::uint32_t index : m_description->inputs()) {
        const Parameter& binding = bindingOf(index);
        if (binding.isDataAtExecute()) {
            if (hasHandle) {
                return refuse(m_statement, ErrorCode::DataAtExecuteConflictsWithLob, index);
            }
            m_order.push_back(index);
        } else if (Conversion::HostTypes::LOBS.contains(binding.hostType)) {
            if (!m_order.empty()) {
                return refuse(m_statement, ErrorCode::LobConflictsWithDataAtExecute, index);
            }
            hasHandle = true;
        }
    }
    std::sort(m_order.begin(), m_order.end(), [this](std::uint32_t left, std::uint32_t right) {
        return std::pair(translatorOf(left).isLOB(), left) < std::pair(translatorOf(right).isLOB(), right);
    });
    return true;
}

// ---- From one value to the next

bool DataAtExecute::isNext(std::int32_t index) {
    const auto place = std::find(m_order.begin(), m_order.end(), static_cast<std::uint32_t>(index));
    const auto position = static_cast<std::size_t>(place - m_order.begin());
    if (place == m_order.end()) {
        return index == 0 || refuse(m_statement, ErrorCode::InvalidParameterIndexWithValue, index);
    }
    return position == m_asked ||
           refuse(m_statement,
                  position < m_asked ? ErrorCode::ParameterAlreadyProcessed : ErrorCode::InvalidParameterSequence,
                  index);
}

Corvane_Retcode DataAtExecute::nextParameter(std::int32_t& index, void*& address) {
    if (hasCurrentParameter() && !closeCurrentPutData()) {
        return CORVANE_NOT_OK;
    }
    if (m_asked == m_order.size()) {
        if (!m_isSent && !(writeRowUpTo(0) && upload().handleLOBsForExecute(m_part))) {
            return CORVANE_NOT_OK;
        }
        if (m_isSent || sendRequest()) {
            upload().sendBoundData();
        }
        return m_statement.takeReplyAfterLOBs(m_reply, m_attempts.transactionCountBefore());
    }

    m_current = {.index = m_order[m_asked++]};
    const bool isLOB = translatorOf(m_current.index).isLOB();
    if (!writeRowUpTo(isLOB ? 0 : m_current.index) ||
        (isLOB && !m_isSent && !upload().handleLOBsWithDataFromBindBuffer(m_part, m_current.index))) {
        return CORVANE_NOT_OK;
    }
    index = static_cast<std::int32_t>(m_current.index);
    address = bindingOf(m_current.index).data();
    TRACE_LINE(m_statement, SQL_DEBUG, "NEED DATA FOR PARAMETER " << index);
    return CORVANE_NEED_DATA;
}

bool DataAtExecute::writeRowUpTo(std::uint32_t index) {
    const std::span<const std::uint32_t> inputs = m_description->inputs();
    while (m_written < inputs.size()) {
        const std::size_t position = m_written++;
        if (inputs[position] == index) {
            return true;
        }
        const bool comesLater = std::find(m_order.begin(), m_order.end(), inputs[position]) != m_order.end();
        if (comesLater ? !addDescriptor(inputs[position])
                       : m_statement.m_rowWriter.writeColumn(m_part, position, m_request) != CORVANE_OK) {
            return false;
        }
    }
    if (!std::exchange(m_isRowComplete, true)) {
        m_part.commitRow();
        m_request.takeRoom(m_part, HEAD_RESERVE);
    }
    return true;
}

// The bound indicator may have served for the length of a piece by now, so it isn't read again.
bool DataAtExecute::addDescriptor(std::uint32_t index) {
    long long indicator = CORVANE_DATA_AT_EXEC;
    Parameter binding = bindingOf(index);
    binding.indicators = &indicator;
    for (;;) {
        const Corvane_Retcode result = m_statement.lobs().addValue(m_part, translatorOf(index), binding, /*row=*/0,
                                                                   /*rowSize=*/0, /*deferData=*/false);
        if (result != CORVANE_BUFFER_FULL || !m_request.grow(m_part)) {
            return result == CORVANE_OK;
        }
    }
}

bool DataAtExecute::closeCurrentPutData() {
    if (!m_current.hasPiece) {
        return refuse(m_statement, ErrorCode::DataAtExecuteExpected);
    }
    if (!translatorOf(m_current.index).isLOB()) {
        m_part.closeValue();
        m_part.setHeldBackBlanks(0);
        m_part.setHoldsStandInBlank(false);
        return true;
    }
    Conversion::WriteLOB& writeLOB = currentWriteLOB();
    if (writeLOB.setDataEnd(m_statement) != CORVANE_OK) {
        return false;
    }
    return m_isSent ? upload().sendPiece(writeLOB, /*closeAtEnd=*/true)
                    : writeLOB.transferStream(m_part, m_statement, /*closeAtEnd=*/true, /*reserve=*/0) == CORVANE_OK;
}

// ---- Pieces

Corvane_Retcode DataAtExecute::putData(const void* data, const long long* indicator) {
    if (m_current.nullOrDefault || m_current.integral) {
        refuse(m_statement,
               m_current.nullOrDefault ? ErrorCode::ConcatenationToNull : ErrorCode::PiecewiseInsertNotAllowed,
               m_current.index);
        return CORVANE_NOT_OK;
    }
    // The application's indicator is read once, and may be unaligned.
    long long length = 0;
    if (indicator != nullptr) {
        std::memcpy(&length, indicator, sizeof length);
        indicator = &length;
    }
    const Corvane_Retcode result =
        translatorOf(m_current.index).isLOB() ? putLOBPiece(data, indicator) : putPiece(data, indicator);
    m_current.hasPiece = m_current.hasPiece || result != CORVANE_NO_DATA_FOUND || translatorOf(m_current.index).isLOB();
    return result;
}

Corvane_Retcode DataAtExecute::putPiece(const void* data, const long long* indicator) {
    // Without room, even the first piece of a spatial text is an error.
    using Type = Conversion::Translator::TypeCode;
    const Type type = translatorOf(m_current.index).getTypeCode();
    if ((m_current.hasPiece || type == Type::GEOMETRY || type == Type::POINT) && !makeRoom(data, indicator)) {
        return CORVANE_NOT_OK;
    }
    const Parameter& binding = bindingOf(m_current.index);
    for (;;) {
        long long offset = m_current.hasPiece ? Conversion::LATER_PIECE : 0;
        const Corvane_Retcode result = translatorOf(m_current.index)
                                           .putData(m_part, data, indicator, binding, offset, m_current.nullOrDefault,
                                                    m_current.integral, m_statement, binding.inputScale(),
                                                    /*writeLOB=*/nullptr);
        if (result != CORVANE_BUFFER_FULL) {
            return result;
        }
        if (!m_request.grow(m_part)) {
            return CORVANE_NOT_OK;
        }
    }
}

// A piece that continues a field can't be tried and repeated. One without a valid length is the translator's to refuse.
bool DataAtExecute::makeRoom(const void* data, const long long* indicator) {
    constexpr std::uint64_t SLACK = 6;
    if (indicator == nullptr) {
        return true;
    }
    Conversion::BoundValue piece = bindingOf(m_current.index).describe(data, *indicator, 0);
    piece.hostType = piece.info().pieceType;
    Conversion::HostText text;
    if (piece.hostType == CORVANE_HOSTTYPE_NOT_SET ||
        findHostText(piece, Conversion::TrailingBlanks::Keep, text) != Conversion::LengthResult::Valid) {
        return true;
    }
    const std::uint64_t beside =
        std::uint64_t{m_part.getHeaderLength()} + m_part.getDataLength() + m_part.getHeldBackBlanks() + SLACK;
    if (beside + 2 * text.length <= m_part.freeBytesBehindRow()) {
        return true;
    }
    // The packet may be near its limit: ask for no more than the piece takes.
    const auto converted =
        piece.hostType == CORVANE_HOSTTYPE_BINARY ? std::nullopt : Conversion::Cesu8Text::measure(text);
    const std::uint64_t needed = beside + std::max(text.length, converted ? converted->size() : 0);
    return needed <= m_part.freeBytesBehindRow() || m_request.grow(m_part, needed - m_part.freeBytesBehindRow());
}

Corvane_Retcode DataAtExecute::putLOBPiece(const void* data, const long long* indicator) {
    const Conversion::Translator& translator = translatorOf(m_current.index);
    const Parameter& binding = bindingOf(m_current.index);
    Conversion::WriteLOB& writeLOB = currentWriteLOB();
    if (m_isSent) {
        return upload().putData(writeLOB, translator, binding, data, indicator);
    }
    long long taken = 0;
    const Corvane_Retcode result = translator.putData(m_part, data, indicator, binding, taken, m_current.nullOrDefault,
                                                      m_current.integral, m_statement, Conversion::NO_SCALE, &writeLOB);
    if (result != CORVANE_DATA_TRUNC) {
        return result;
    }
    if (sendRequest() && upload().sendPiece(writeLOB, /*closeAtEnd=*/false)) {
        return CORVANE_OK;
    }
    return m_statement.takeReplyAfterLOBs(m_reply, m_attempts.transactionCountBefore());
}

bool DataAtExecute::sendRequest() {
    m_isSent = true;
    if (m_statement.connection().sessions().find(m_attempts.connectionID()) == nullptr) {
        return refuse(m_statement, ErrorCode::SessionReconnected);
    }
    if (!m_statement.checkMayExecute()) {
        return false;
    }
    StatementRequest request(m_statement);
    if (!moveRowTo(request) || !m_statement.addItabParameter(request)) {
        return false;
    }
    m_attempts.sendOnce(request, m_reply);
    m_statement.handleTavecStreams(m_reply, m_timeout);
    return !m_statement.error() && upload().setWriteLOBIdsFromReply(ReplyContents(m_reply));
}

// The transaction, the client info and the statement's id may have changed since the row was begun: the request that is
// sent goes by those of now.
bool DataAtExecute::moveRowTo(StatementRequest& request) {
    if (!m_attempts.returnTo(m_attempts.connectionID()) || !m_attempts.open(request)) {
        return false;
    }
    if (m_statement.parseInfo().parameters() != m_description) {
        return refuse(m_statement, ErrorCode::RequestBuildFailed, "the parameters have changed during data at execute");
    }
    if (!request.addExecuteHead(m_attempts.statementID(), /*isFirst=*/true, /*mayJoin=*/false)) {
        return false;
    }
    StatementRequest::Part part = request.openPart(Protocol::PartKindEnum::PARAMETERS, m_part.getBufferLength());
    if (!part.isValid()) {
        return false;
    }
    part.AddData(m_part.getReadData(), m_part.getBufferLength());
    part.setArgumentCount(m_part.getArgumentCount());
    part.setAttributes(Protocol::PartAttributesEnum::LAST_PACKET);
    request.closePart(part);
    m_part = {};
    m_request.packet().destroy();
    return true;
}

}  // namespace Corvane
