#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/ReceivedReply.hpp"

namespace Corvane {

/// One request and its reply on one session, or one of these halves. It keeps the connection's `ExecutionRecord`, and
/// holds the session, which may leave the set meanwhile. Exchanges nest: the collection of a prefetch, the processing
/// of a reply and a reconnect all have their own.
class Exchange {
public:
    using MessageTypeEnum = Communication::Protocol::MessageTypeEnum;

    /// The session may be empty. `timeout` is milliseconds, 0 for the communication time-out.
    Exchange(Connection& connection, Connection::SessionPtr session, RequestPacket& request,
             const ExecutionFlags& flags, Diagnostics& diagnostics, std::uint32_t timeout) noexcept;
    Exchange(const Exchange&) = delete;
    Exchange& operator=(const Exchange&) = delete;
    ~Exchange();

    // Only one of these is called. They are `vexaexecute`, `vexasend` and `vexareceive` of `Connection`, but may throw.
    Corvane_Retcode execute(ReplyPacket& reply, bool sendDuringReconnect, bool allowSessionFallback);
    Corvane_Retcode send();
    Corvane_Retcode receive(ReplyPacket& reply, MessageTypeEnum messageType, bool autoCommit);

private:
    enum class Sending : std::uint8_t {
        Sent,
        Refused,  ///< The session was not tried; the reason is in the diagnostics.
        Failed,   ///< The reason is in `m_error`.
    };

    Sending doSend(bool sendDuringReconnect);
    bool collectPrefetch();
    bool completeRequest();
    bool transmit();
    bool doReceive();
    bool receiveAnswer();
    Corvane_Retcode processReply(ReplyPacket& reply, MessageTypeEnum messageType, bool autoCommit);

    void beginRecord() noexcept;
    void endRecord() noexcept;
    void notePreparedExecution() noexcept;
    template <class... Arguments>
    bool refuse(ErrorCode code, const Arguments&... arguments);

    void handleFailure(MessageTypeEnum messageType, bool wasSent, bool allowSessionFallback);
    void giveUpHintRoute(const char* failedStep);
    void giveUpSecondarySession(const char* failedStep);
    void addRoutingRemark(Communication::Protocol::ClientRoutingInfoDescriptionType type, const char* routeName);
    Corvane_Retcode handleFailureOfHalf(const char* label, bool receiveFailed);

    Connection& m_connection;
    Connection::SessionPtr m_session;
    RequestPacket& m_request;
    ExecutionFlags m_flags;
    Diagnostics& m_diagnostics;
    std::uint32_t m_timeout;
    ReceivedReply m_received;
    bool m_ownsRecord = false;
    Runtime::Error m_error;
};

}  // namespace Corvane
