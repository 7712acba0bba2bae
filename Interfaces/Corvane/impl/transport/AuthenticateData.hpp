// All that goes into a logon and comes out of it:
//
//     Runtime::AuthenticateData data(allocator);
//     data.communication = &communication;  // open
//     data.requestPacket = &packet;         // reset to the size of its buffer
//     data.userName = &user;
//     data.password = &password;
//     if (!runtime.authenticate(data))  -> data.error
//     else if (data.redirectRequired)   -> try again at data.redirectedHost and data.redirectedPort
//     else if (data.errorReply)         -> no session, even if the ERROR part of data.replyPacket only warns
//     else                              -> data.replyPacket, the CONNECT reply
//
// The CONNECT reply opens the session `data.sessionID`, unless that is 0 or the reply has an ERROR part with more than
// warnings: a server may accept the credentials and still refuse the session. Without a session, close the socket.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Authentication/Client/Manager/Manager.hpp"
#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ReplyPacket.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientType.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/transport/SessionCookie.hpp"

namespace Corvane {

/// Serves one call of `Runtime::authenticate`. What its pointers lead to belongs to the caller.
struct Runtime::AuthenticateData {
    /// A time that was not measured.
    static constexpr std::int64_t NOT_MEASURED = -1;

    explicit AuthenticateData(zemtc::allocator& owner)
        : applicationName(owner),
          applicationUser(owner),
          allocator(&owner),
          endPointList(owner),
          endPointHost(owner),
          workloadReplayText(owner),
          redirectedHost(owner),
          initiator(owner),
          clientId(owner) {}

    // Inputs.

    const CommunicationPtr* communication = nullptr;
    const EncodedString* userName = nullptr;  ///< In any encoding; null is the empty text. Likewise the password.
    const EncodedString* password = nullptr;
    bool userNameCameWithCookie = false;          ///< The name is no use for a logon without that cookie.
    std::uint32_t timeout = support::NO_TIMEOUT;  ///< Of the whole exchange, in milliseconds; 0 is used up.
    zemtc::string applicationName;                ///< CESU-8, like the next.
    zemtc::string applicationUser;
    zemtc::allocator* allocator;
    Tracer* tracer = nullptr;
    bool suppressRedirectRequest = false;
    zemtc::string endPointList;  ///< The servers that the application has named; then the first of them.
    zemtc::string endPointHost;
    std::uint16_t endPointPort = 0;
    zemtc::string workloadReplayText;
    const Authentication::Client::Configuration* configuration = nullptr;  ///< Null allows all methods.
    std::uint64_t reattachSessionID = 0;                                   ///< Not 0: asks for that session back.
    const void* reattachToken = nullptr;
    std::uint32_t reattachTokenLength = 0;
    ClientType clientType = ClientType::Corvane;

    // Inputs that the exchange may change.

    SessionCookie sessionCookie;  ///< Replaced when the server gives a new one.
    /// `SessionCookie::SIZE` to log on with the cookie, else 0. Afterwards it tells whether the cookie was used.
    std::uint64_t sessionCookieLength = 0;
    /// Carries every request and most replies. Its header tells the true size of its buffer, before and after.
    Communication::Protocol::RequestPacket* requestPacket = nullptr;
    zemtc::string redirectedHost;
    std::uint16_t redirectedPort = 0;
    Communication::Protocol::RedirectionTypeEnum redirectionType = Communication::Protocol::RedirectionTypeEnum::NONE;

    // Outputs.

    Authentication::MethodType methodType = Authentication::MethodType::None;  ///< The server's choice.
    std::uint32_t remainingTimeout = 0;                                        ///< 0 also without a limit.
    Error error;
    bool serverFailed = false;  ///< It was silent or gone, or has answered nonsense. Also for lack of memory.
    Authentication::Client::Manager::Initiator initiator;
    const void* evaluationOutput = nullptr;  ///< The next logon message; it lies in the initiator.
    std::size_t evaluationOutputLength = 0;
    std::int64_t sendTime = NOT_MEASURED;  ///< Of the last round trip, in microseconds.
    std::int64_t receiveTime = NOT_MEASURED;
    std::int64_t totalWaitTime = NOT_MEASURED;  ///< The sum of all of them.
    std::uint64_t bufferSize = 0;  ///< The request's buffer or the largest reply since. Never use it as a capacity.
    std::uint64_t sessionID = 0;
    Authentication::Client::EvalStatus status = Authentication::Client::EvalStatus::Initial;
    /// The validated reply that ended the exchange; none after a failure or a reattach. It lies in the buffer of
    /// `requestPacket`, or in one of its own that this holder frees.
    ReplyPacket replyPacket;
    zemtc::string clientId;
    bool redirectRequired = false;
    bool redirectRequested = false;
    bool errorReply = false;
    bool reattached = false;
    bool replicaRequested = false;
};

}  // namespace Corvane
