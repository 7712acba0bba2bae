#include "Interfaces/Corvane/impl/itab/StreamDialogue.hpp"

#include <algorithm>
#include <cstring>

#include "Interfaces/Corvane/Conversion/Input/TavecTranslators.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/statement/Attempts.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ErrorPart.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using PartKind = Protocol::PartKindEnum;

/// A request is the table id, and then the mask.
constexpr std::uint32_t TABLE_ID_SIZE = 4;
constexpr std::uint64_t RESULT_PART_SIZE = Protocol::PART_HEADER_SIZE + 8;

template <class... Arguments>
bool fail(ConnectionItem& item, ErrorCode code, const Arguments&... arguments) {
    item.error().setRuntimeError(item, code, arguments...);
    return false;
}

}  // namespace

StreamDialogue::StreamDialogue(PreparedStatement& statement) noexcept
    : m_statement(statement), m_requests(statement.getAllocator()), m_mask(statement.getAllocator()) {}

bool StreamDialogue::isAskedForBy(const ReplyPacket& reply) noexcept {
    return reply.GetFirstSegment().getFunctionCode() == Protocol::FunctionCodeEnum::TAVEC_STREAM;
}

void StreamDialogue::run(ReplyPacket& reply, std::uint32_t timeout) {
    while (isAskedForBy(reply) && !m_statement.error()) {
        const KeptDiagnostics ofEarlierReplies(m_statement.diagnostics(), KeptDiagnostics::Return::BeforeNew);
        ReplyPacket question;  // lives while the answer is built in another buffer
        reply.movePacketMemoryTo(question);
        Attempts attempts(Attempts::Kind::StreamAnswer, m_statement, m_statement.parseInfo(), timeout);
        attempts.stayOn(question.getConnectionID());
        const bool wasSent = attempts.run(reply, [&](StatementRequest& request) {
            return CORVANE_OK == guarded(m_statement, m_statement.error(), [&] {
                       return answer(ReplyContents(question), request) ? CORVANE_OK : CORVANE_NOT_OK;
                   });
        });
        if (!wasSent) {
            giveUp(question.getConnectionID(), reply, timeout);
        }
    }
}

// No procedure is called unless the whole question makes sense.
bool StreamDialogue::answer(const ReplyContents& question, StatementRequest& request) {
    m_statement.m_printLines.take(question);
    if (!collectRequests(question)) {
        return false;
    }
    std::uint64_t reserved = 0;
    for (const Request& wanted : m_requests) {
        reserved += wanted.answerSize;
    }
    for (Request& wanted : m_requests) {
        reserved -= wanted.answerSize;
        if (!(wanted.delivered.isValid() ? takeRows(wanted, request) : putRows(wanted, request, reserved))) {
            return false;
        }
    }
    return true;
}

bool StreamDialogue::collectRequests(const ReplyContents& question) {
    const auto awaitsRows = [](const Request& request) {
        return request.part.getPartKind() == PartKind::TAVEC_OUTPUT_STREAM && !request.delivered.isValid();
    };
    m_description = m_statement.parseInfo().parameters();
    m_requests.clear();
    question.forEachPart([&](const Protocol::Part& part) {
        const PartKind kind = part.getPartKind();
        if (kind == PartKind::TAVEC_INPUT_STREAM || kind == PartKind::TAVEC_OUTPUT_STREAM) {
            m_requests.emplace_back().part = part;
        } else if (kind == PartKind::STREAM_DATA && !m_requests.empty() && awaitsRows(m_requests.back())) {
            m_requests.back().delivered = Protocol::StreamDataPart(part);
        }
    });
    if (m_requests.empty()) {
        return fail(m_statement, ErrorCode::TavecStreamError);
    }
    return std::all_of(m_requests.begin(), m_requests.end(), [&](Request& request) {
        if (!request.part.holds(0, TABLE_ID_SIZE)) {
            return fail(m_statement, ErrorCode::InvalidReplyPacket);
        }
        return findStream(request) &&
               (!awaitsRows(request) || fail(m_statement, ErrorCode::StreamDataMissing, request.part.getInt4(0)));
    });
}

bool StreamDialogue::findStream(Request& request) {
    const std::int32_t tableID = request.part.getInt4(0);
    for (std::uint32_t index = 1; index <= m_description->size(); ++index) {
        const Parameter* const binding = m_statement.findBinding(index);
        if (m_description->kindOf(index) != ParameterDescription::Kind::Stream || binding == nullptr ||
            binding->hostType != CORVANE_HOSTTYPE_TAVEC_STREAM || binding->indicator() == CORVANE_NULL_DATA) {
            continue;
        }
        const Conversion::Translator& translator = m_description->translator(index - 1);
        const auto stream = Conversion::BoundStream::at(binding->data(), translator, m_statement);
        if (!stream) {
            return false;
        }
        if (stream->head.tableId == tableID) {
            request.translator = &translator;
            request.binding = binding;
            request.columnCount = stream->head.columnCount;
            request.answerSize = request.delivered.isValid()
                                     ? RESULT_PART_SIZE
                                     : Protocol::PART_HEADER_SIZE + translator.getAlignedStreamRowSize(*binding);
            return true;
        }
    }
    return fail(m_statement, ErrorCode::StreamNotFound, tableID);
}

// The procedures aren't told the length of the mask, so it gets at least a byte for each column.
TavecStreamHandle StreamDialogue::handleOf(const Request& request) {
    const Protocol::Part& part = request.part;
    m_mask.assign(part.getReadData(TABLE_ID_SIZE), part.getReadData(part.getBufferLength()));
    if (!m_mask.empty() && m_mask.size() < request.columnCount) {
        m_mask.resize(request.columnCount, 0);
    }
    const TavecStreamHandle handle{part.getInt4(0), part.getArgumentCount(), {m_mask.data(), m_mask.size()}};
    if (zemtc::ostream* const stream = traceStream(m_statement, Channel::SQL_INFO)) {
        *stream << (request.delivered.isValid() ? "::GET STREAM " : "::PUT STREAM ") << handle.tableID << zemtc::endl
                << "REQUESTED ROWS: ";
        handle.rowCount == Protocol::StreamDataPart::RESET ? *stream << "RESET" : *stream << handle.rowCount;
        *stream << zemtc::endl;
    }
    return handle;
}

// There is room for at least one row, and for the parts that follow.
bool StreamDialogue::putRows(const Request& wanted, StatementRequest& request, std::uint64_t reserved) {
    const std::uint64_t room = wanted.answerSize - Protocol::PART_HEADER_SIZE + reserved;
    Protocol::StreamDataPart part(request.openPart(PartKind::STREAM_DATA, room));
    if (!part.isValid() || wanted.translator->putTavecStream(part, *wanted.binding, m_statement, handleOf(wanted),
                                                             reserved) != CORVANE_OK) {
        return false;
    }
    request.closePart(part);
    return true;
}

bool StreamDialogue::takeRows(Request& wanted, StatementRequest& request) {
    int result = 0;
    if (wanted.translator->getTavecStream(wanted.delivered, *wanted.binding, m_statement, handleOf(wanted), result) !=
        CORVANE_OK) {
        return false;
    }
    return request.segment().addStreamResult(result) == Protocol::PI_OK ||
           fail(m_statement, ErrorCode::PacketExhausted);
}

// Tells the server the statement's error, which stays the only one.
void StreamDialogue::giveUp(std::int32_t connectionID, ReplyPacket& reply, std::uint32_t timeout) {
    if (m_statement.connection().sessions().find(connectionID) == nullptr) {
        return;
    }
    const KeptDiagnostics kept(m_statement.error());
    const Error& cause = kept.errors();
    m_statement.error().clear();

    Attempts attempts(Attempts::Kind::StreamAbort, m_statement, m_statement.parseInfo(), timeout);
    attempts.stayOn(connectionID);
    attempts.run(reply, [&](StatementRequest& request) {
        char sqlState[Protocol::ErrorPart::SQLSTATE_SIZE + 1] = "HY000";
        if (std::strlen(cause.getSQLState()) == Protocol::ErrorPart::SQLSTATE_SIZE) {
            std::memcpy(sqlState, cause.getSQLState(), sizeof sqlState);
        }
        const auto length = static_cast<std::uint32_t>(std::strlen(cause.getErrorText()));
        Protocol::ErrorPart part(request.openPart(PartKind::ERROR, Protocol::ErrorPart::getErrorSize(length)));
        part.addError(cause.getErrorCode(), 0, length, Protocol::ErrorLevelEnum::ERROR, sqlState, cause.getErrorText());
        request.closePart(part);
        return part.isValid();
    });
}

}  // namespace Corvane
