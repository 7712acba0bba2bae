// While a procedure runs, the server asks for the rows of its streams, and delivers those of others:
//
//     reply, function code 21                 answer, message type 4
//     INPUT STREAM                     ->     STREAM DATA, from the read procedure
//     OUTPUT STREAM and STREAM DATA    ->     OUTPUT STREAM RESULT, of the write procedure
//
// An answer with only an ERROR part ends that.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Conversion/TavecStreamHandle.hpp"
#include "Interfaces/Corvane/impl/statement/ParameterDescription.hpp"
#include "protocol/ItabParts.hpp"

namespace Corvane {

class PreparedStatement;
class ReplyPacket;
class StatementRequest;
struct Parameter;
struct ReplyContents;

/// Answers the stream requests of a statement's execution. No answer is ever repeated.
class StreamDialogue {
public:
    explicit StreamDialogue(PreparedStatement& statement) noexcept;

    /// `reply` may be empty.
    static bool isAskedForBy(const ReplyPacket& reply) noexcept;

    /// Goes on until `reply` asks for nothing, and is the execution's own. The statement's errors tell how that went;
    /// after one of the client's the server has been told.
    void run(ReplyPacket& reply, std::uint32_t timeout);

private:
    /// One thing that a reply wants.
    struct Request {
        Communication::Protocol::Part part;
        Communication::Protocol::StreamDataPart delivered;  ///< Null when rows are asked for.
        const Conversion::Translator* translator = nullptr;
        const Parameter* binding = nullptr;
        std::uint32_t columnCount = 0;
        std::uint64_t answerSize = 0;  ///< The least that its part of the answer needs.
    };

    bool answer(const ReplyContents& question, StatementRequest& request);
    bool collectRequests(const ReplyContents& question);
    bool findStream(Request& request);
    TavecStreamHandle handleOf(const Request& request);
    bool putRows(const Request& wanted, StatementRequest& request, std::uint64_t reserved);
    bool takeRows(Request& wanted, StatementRequest& request);
    void giveUp(std::int32_t connectionID, ReplyPacket& reply, std::uint32_t timeout);

    PreparedStatement& m_statement;
    ParameterDescription::Ptr m_description;  ///< Keeps the translators of `m_requests`.
    zemtc::vector<Request> m_requests;        ///< Of the reply that is being answered.
    zemtc::vector<unsigned char> m_mask;      ///< Of the last handle.
};

}  // namespace Corvane
