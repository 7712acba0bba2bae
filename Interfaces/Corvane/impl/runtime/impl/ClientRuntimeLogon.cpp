// The logon: one or more AUTHENTICATE round trips, then one CONNECT.
//
// The initiator makes and judges the logon messages. This file puts them into packets, keeps the time limit, and
// notices where a server ends the exchange early: with a redirect, an error, or by giving an old session back.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "BasisClient/StringUtil.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Interfaces/Corvane/impl/connection/packets/RoundTripObserver.hpp"
#include "Interfaces/Corvane/impl/runtime/BuildInfo.hpp"
#include "Interfaces/Corvane/impl/runtime/HostSystem.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "Interfaces/Corvane/impl/trace/TracePacket.hpp"
#include "Interfaces/Corvane/impl/transport/AuthenticateData.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "interfaces-common/SecureWipe.hpp"
#include "protocol/ConnectOptionsPart.hpp"
#include "protocol/ErrorPart.hpp"
#include "protocol/RoutingParts.hpp"
#include "protocol/SessionParts.hpp"
#include "zemt/raise.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using Authentication::MethodType;
using Authentication::Client::AuthenticationPolicy;
using Authentication::Client::EvalStatus;
using Data = Runtime::AuthenticateData;

constexpr auto CESU8 = Corvane_StringEncodingType::CESU8;
constexpr std::int32_t ERROR_NO_REPLICA = -10735;

// ---- Failures

[[noreturn]] void raiseInitFailed(const char* reason) {
    zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_AUTHENTICATION_INIT_FAILED(),
                                       zemtc::msgarg_text("reason", reason));
}

zemtc::string initiatorError(const Data& data) {
    zemtc::string text(*data.allocator);
    data.initiator.getError(text);
    return text;
}

/// Reports why the initiator can't go on. When it doesn't say, the server's message made no sense to it.
bool failWithInitiatorError(Data& data) {
    const zemtc::string text = initiatorError(data);
    if (text.empty()) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR_AUTHENTICATION());
    }
    data.error.set(Runtime::Error::AUTHENTICATION_METHOD, text.c_str());
    return false;
}

/// Runs one step of the exchange under the method trace, and puts what it raises into the record.
template <class Step>
bool runStep(Data& data, const char* methodName, Step step) {
    const InterfacesCommon::TracedCall call(streamerOf(data.tracer), methodName);
    try {
        return call.returns(step());
    } catch (const zemtc::exception& exception) {
        data.serverFailed = exception.is_identified_by(CORVANE__ERR_CORVANE_CONNECT_TIMEOUT()) ||
                            exception.is_identified_by(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
        ClientRuntime::setRuntimeError(data.error, exception);
        return call.returns(false);
    }
}

// ---- Round trips

ClientCommunication& transportOf(const Data& data) {
    if (data.communication == nullptr || data.communication->get() == nullptr) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_SESSION_NOT_CONNECTED());
    }
    return **data.communication;
}

void checkTimeout(const support::StopWatch& watch) {
    if (watch.expired()) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_CONNECT_TIMEOUT());
    }
}

/// The time-out for a call of the transport. Never 0, which that would take for no limit.
std::uint32_t timeLeft(const support::StopWatch& watch) {
    const std::uint32_t left = watch.remaining();
    if (left == 0) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_CONNECT_TIMEOUT());
    }
    return left;
}

void addWaitTime(Data& data, std::int64_t time) {
    if (time != Data::NOT_MEASURED) {
        data.totalWaitTime = std::max<std::int64_t>(data.totalWaitTime, 0) + time;
    }
}

std::uint32_t bufferSizeOf(const RequestPacket& packet) {
    return packet.getVarpartSize() + PACKET_HEADER_SIZE;
}

/// A reply that lands in the request's buffer overwrites the only note of that buffer's size with whatever the peer
/// claims. This puts the true size back, however the receive ends.
class BufferSizeKeeper {
public:
    explicit BufferSizeKeeper(RequestPacket& packet) noexcept : m_packet(packet), m_size(packet.getVarpartSize()) {}
    BufferSizeKeeper(const BufferSizeKeeper&) = delete;
    BufferSizeKeeper& operator=(const BufferSizeKeeper&) = delete;
    ~BufferSizeKeeper() { m_packet.setVarpartSize(m_size); }

private:
    RequestPacket& m_packet;
    std::uint32_t m_size;
};

bool sendRequest(Runtime& runtime, Data& data, const support::StopWatch& watch, MessageTypeEnum type) {
    const std::uint32_t timeout = timeLeft(watch);
    tracePacket(data.tracer, *data.requestPacket);
    if (RoundTripObserver* const passport = transportOf(data).getPassportHandler()) {
        passport->handleDepart(type);
    }
    data.sendTime = Data::NOT_MEASURED;
    const bool sent = runtime.request(*data.communication, data.requestPacket->getRawPacket(),
                                      data.requestPacket->getLength(), timeout, data.sendTime, false, data.error);
    addWaitTime(data, data.sendTime);
    data.serverFailed = !sent;
    if (sent) {
        checkTimeout(watch);
    }
    return sent;
}

/// Receives and validates a reply. The holder owns its buffer unless that is the request's.
bool receiveReply(Runtime& runtime, Data& data, const support::StopWatch& watch, Corvane::ReplyPacket& reply) {
    RequestPacket& request = *data.requestPacket;
    const BufferSizeKeeper keeper(request);
    void* buffer = request.getRawPacket();
    std::size_t size = bufferSizeOf(request);

    data.receiveTime = Data::NOT_MEASURED;
    const bool received = runtime.receive(*data.communication, &buffer, size, *data.allocator, timeLeft(watch),
                                          data.receiveTime, data.error);
    if (buffer == request.getRawPacket()) {
        reply.borrow(request.getRawPacket());
    } else {
        reply.adopt(static_cast<RawPacket*>(buffer), *data.allocator);
    }
    addWaitTime(data, data.receiveTime);
    if (RoundTripObserver* const passport = transportOf(data).getPassportHandler()) {
        passport->handleReturn();
    }
    data.serverFailed = !received;
    if (!received) {
        return false;
    }

    checkTimeout(watch);
    if (size > UINT32_MAX || !reply.validate(static_cast<std::uint32_t>(size))) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
    }
    tracePacket(data.tracer, reply);
    data.bufferSize = std::max<std::uint64_t>(data.bufferSize, size);
    return true;
}

// ---- The credentials

EncodedString toCesu8(const EncodedString* text, zemtc::allocator& allocator, bool secure) {
    EncodedString converted(CESU8, allocator, secure);
    if (text != nullptr) {
        text->convert(converted, CESU8);
    }
    return converted;
}

/// False when there is no name.
bool setUserName(Data& data) {
    const EncodedString none(*data.allocator);
    const EncodedString& given = data.userName != nullptr ? *data.userName : none;
    TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] SETTING USERNAME WITH " << given);
    transportOf(data).setUserName(given.buffer(), given.byteLength(), given.encoding());

    const EncodedString name = toCesu8(&given, *data.allocator, false);
    TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] USERNAME BYTES?: " << (name.isEmpty() ? "NO" : "YES"));
    if (name.isEmpty()) {
        TRACE_FORCED(data.tracer, DISTRIBUTION_INFO, "[AUTH] NOT SETTING LOGON NAME");
        if (data.sessionCookieLength != 0) {
            TRACE_FORCED(
                data.tracer, DISTRIBUTION_ERROR,
                "[AUTH] INTERNAL ERROR: ATTEMPTING TO USE SESSION COOKIE AUTHENTICATION WITHOUT REQUIRED USERNAME");
        }
        return false;
    }
    TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] SET LOGON NAME TO " << name);
    data.initiator.setLogonName(name.buffer(), name.byteLength());
    return true;
}

/// Prepares the logon by cookie, or gives the cookie up.
void initializeForCookie(Data& data, bool hasUserName) {
    data.initiator.m_policy = AuthenticationPolicy::SessionCookie;
    if (data.initiator.initialize(false, nullptr)) {
        return;
    }
    if (hasUserName && data.userNameCameWithCookie) {
        raiseInitFailed(
            "Internal Error: Session Cookie authentication initialize failed with a username, but the username cannot "
            "be cleared to fallback.");
    }
    TRACE_FORCED(
        data.tracer, DISTRIBUTION_ERROR,
        "[AUTH] INTERNAL ERROR: ATTEMPTING TO INITIALIZE SESSION COOKIE AUTHENTICATION FAILED, FALLING BACK TO "
        "ORIGINAL AUTHENTICATION");
    data.sessionCookieLength = 0;
}

void setCookieVerifier(Data& data) {
    TRACE_FORCED(data.tracer, DISTRIBUTION_WARNING, "[AUTH] USING A SESSION COOKIE");
    Crypto::DynamicBuffer verifier(*data.allocator, data.sessionCookie.bytes, SessionCookie::SIZE);
    verifier.append(data.clientId.data(), data.clientId.size());
    data.initiator.setPlainVerifier(verifier.get(), verifier.size_used());
}

void setPasswordVerifier(Data& data) {
    const bool isGiven = data.password != nullptr && !data.password->isEmpty();
    TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] SETTING PASSWORD WITH " << (isGiven ? "A VALUE" : "NO VALUE"));
    const EncodedString password = toCesu8(data.password, *data.allocator, true);
    TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] PASSWORD BYTES?: " << (password.isEmpty() ? "NO" : "YES"));

    data.initiator.m_policy = AuthenticationPolicy::Automatic;
    if (!data.initiator.initialize(!password.isEmpty(), data.configuration)) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_NO_COMPATIBLE_AUTHENTICATION_METHODS());
    }
    TRACE_FORCED(data.tracer, SQL_DEBUG,
                 "[AUTH] NO SESSION COOKIE: SET VERIFIER WITH PASSWORD WITH " << (password.isEmpty() ? "NO" : "SOME")
                                                                              << " BYTES");
    // Methods that need a password refuse an empty one, and ask for it should the server choose them.
    data.initiator.setPlainVerifier(password.buffer(), password.byteLength());
}

void setKeyStore(Data& data, const ConnectionURI& uri) {
    using Authentication::Client::Configuration;
    const char* name = uri.getArgument(Configuration::cAuthenticationX509);
    const char* password = uri.getArgument(Configuration::cAuthenticationX509Password);
    if (name == nullptr) {
        name = uri.getArgument(Crypto::Configuration::cSslExternalKeyStoreNameIniStr);
        password = uri.getArgument(Crypto::Configuration::cSslExternalKeyStorePasswordIniStr);
    }
    if (name != nullptr) {
        TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] SETTING X.509 KEYSTORE INFORMATION");
        data.initiator.setKeyStore(name, std::strlen(name), password, password != nullptr ? std::strlen(password) : 0);
    }
}

void prepareInitiator(ClientRuntime& runtime, Data& data, const ConnectionURI& uri) {
    const bool hasUserName = setUserName(data);
    if (data.sessionCookieLength != 0) {
        initializeForCookie(data, hasUserName);
    }
    const zemtc::string nodeName = HostSystem::getNodeName(*data.allocator);
    runtime.getClientId(nodeName.c_str(), nodeName.size(), Corvane_StringEncodingType::Ascii, data.clientId);
    if (data.sessionCookieLength != 0) {
        setCookieVerifier(data);
    } else {
        setPasswordVerifier(data);
        setKeyStore(data, uri);
    }
}

// ---- The parts of the requests

RequestSegment addSegment(RequestPacket& packet, MessageTypeEnum type) {
    const RequestSegment segment = packet.addSegment(type);
    if (!segment.isValid()) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_INVALID_REQUESTPACKET());
    }
    return segment;
}

void requireRoom(PI_Retcode result) {
    if (result != PI_OK) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PACKET_EXHAUSTED());
    }
}

/// Opens a part, has `fill(view)` write its data, and closes it.
template <class View, class Fill>
void addPart(RequestSegment& segment, PartKindEnum kind, Fill fill) {
    View part(segment.AddPart(kind));
    requireRoom(part.isValid() ? PI_OK : PI_BUFFER_FULL);
    fill(part);
    segment.ClosePart(part);
}

void addArgumentPart(RequestSegment& segment, PartKindEnum kind, const void* argument, std::size_t length) {
    addPart<Part>(segment, kind, [&](Part& part) { requireRoom(part.AddArgument(argument, length)); });
}

/// A text that is refused is left out: the server can do without it.
void addClientContext(RequestSegment& segment, const Data& data) {
    addPart<ClientContextPart>(segment, PartKindEnum::CLIENT_CONTEXT, [&](ClientContextPart& part) {
        part.addClientContext(BuildInfo::SIMPLE_VERSION, getClientTypeName(data.clientType),
                              data.applicationName.c_str());
    });
}

void addNetworkGroup(DBConnectInfoPart& part, const Data& data, const char* group) {
    const PI_Retcode result = part.addNetworkGroup(group, std::strlen(group));
    if (result == PI_BUFFER_FULL || result == PI_TOO_MANY_PARTS) {
        TRACE_FORCED(data.tracer, SQL_ERROR, "Failed to add networkGroup to redirect DBConnectInfo, insufficient room");
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PACKET_EXHAUSTED());
    }
    if (result != PI_OK) {
        TRACE_FORCED(data.tracer, SQL_ERROR, "Failed to add networkGroup to redirect DBConnectInfo");
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_INVALID_REQUESTPACKET());
    }
}

/// Invites the server to send the client elsewhere, unless it has been sent here or must stay.
void addRedirectRequest(RequestSegment& segment, Data& data, const ConnectionURI& uri) {
    if (uri.getBooleanArgument("disableCloudRedirect", false)) {
        TRACE_FORCED(data.tracer, DISTRIBUTION_INFO, "::CLOUD REDIRECTION IS EXPLICITLY DISABLED");
        data.redirectionType = RedirectionTypeEnum::DISABLED;
        return;
    }
    if (data.redirectionType != RedirectionTypeEnum::NONE || data.suppressRedirectRequest ||
        uri.getBooleanArgument(Message::IS_HINT_ROUTED, false)) {
        return;
    }
    addPart<DBConnectInfoPart>(segment, PartKindEnum::DBCONNECTINFO, [&](DBConnectInfoPart& part) {
        if (const char* const group = uri.getArgument("networkGroup"); group != nullptr && *group != '\0') {
            addNetworkGroup(part, data, group);
        }
        const char* const role = uri.getArgument("replicationRole");
        if (role != nullptr && BasisClient::strcasecmp(role, "REPLICA") == 0) {
            TRACE_FORCED(data.tracer, DISTRIBUTION_INFO, "::CLOUD REDIRECTION - REQUESTING SMVR REPLICA REDIRECTION");
            requireRoom(part.addSMVRReplica(true));
            data.replicaRequested = true;
        } else {
            TRACE_FORCED(data.tracer, DISTRIBUTION_INFO, "::CLOUD REDIRECTION - REQUESTING AZ REDIRECTION");
        }
    });
    data.redirectRequested = true;
}

void addWorkloadReplayContext(RequestSegment& segment, const zemtc::string& text) {
    addPart<WorkloadReplayContextPart>(segment, PartKindEnum::WORKLOAD_REPLAY_CONTEXT, [&](auto& part) {
        requireRoom(part.addTransactionInfo(text.data(), text.size()));
    });
}

/// The message of an AUTHENTICATE request, where it lies in the packet. It may hold a token or a cookie in clear, and
/// is wiped at the end of the scope.
class WrittenLogonMessage {
public:
    WrittenLogonMessage(RequestSegment& segment, const Data& data) : m_length(data.evaluationOutputLength) {
        addPart<Part>(segment, PartKindEnum::AUTHENTICATION, [&](Part& part) {
            m_bytes = part.getWriteData();
            requireRoom(part.AddArgument(data.evaluationOutput, m_length));
        });
    }
    WrittenLogonMessage(const WrittenLogonMessage&) = delete;
    WrittenLogonMessage& operator=(const WrittenLogonMessage&) = delete;
    ~WrittenLogonMessage() { InterfacesCommon::secureWipe(m_bytes, m_length); }

private:
    void* m_bytes = nullptr;
    const std::size_t m_length;
};

/// Raises unless the initiator has a message for an AUTHENTICATE request.
void requireLogonMessage(Data& data) {
    if (data.status == EvalStatus::Initial) {
        TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] CALLING EVALUATE");
        data.initiator.evaluate(nullptr, 0, data.evaluationOutput, data.evaluationOutputLength, data.status);
    }
    switch (data.status) {
    case EvalStatus::Continue: TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] EVALUATING WILL CONTINUE"); return;
    case EvalStatus::Error:
        TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] RECEIVED AN ERROR");
        raiseInitFailed(initiatorError(data).c_str());
    case EvalStatus::VerifierRequest:
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_LOGON_CREDENTIAL_MISSING());
    case EvalStatus::Initial: TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] INTERNAL INITIAL STATUS ERROR"); break;
    case EvalStatus::Final:
    case EvalStatus::Complete:
        TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] STATUS RETURNING FALSE: " << data.status);
        break;
    }
    zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR_AUTHENTICATION());
}

void addReattachRequest(RequestSegment& segment, const Data& data) {
    if (data.reattachToken == nullptr || data.reattachTokenLength == 0) {
        TRACE_FORCED(data.tracer, DISTRIBUTION_ERROR, "SESSION REATTACH INTERNAL ERROR: MISSING REATTACH TOKEN");
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
    }
    addPart<SessionReattachPart>(segment, PartKindEnum::SESSION_REATTACH, [&](SessionReattachPart& part) {
        requireRoom(part.addSessionID(data.reattachSessionID));
        requireRoom(part.addReattachToken(data.reattachToken, data.reattachTokenLength));
    });
}

/// Tells a further session of a connection which are the primary and the anchor session.
void addSessionContext(RequestSegment& segment, const ConnectionURI& uri) {
    const auto text = [&](const char* name) {
        const char* const value = uri.getArgument(name);
        return value != nullptr ? value : "";
    };
    const auto number = [&](const char* name) {
        return static_cast<std::int32_t>(std::strtoll(text(name), nullptr, 10));
    };
    const std::string_view primaryHost = text(Message::PRIMARY.host);
    const std::string_view anchorHost = text(Message::ANCHOR.host);
    addPart<SessionContextPart>(segment, PartKindEnum::SESSION_CONTEXT, [&](SessionContextPart& part) {
        requireRoom(part.addPrimarySessionInfo(number(Message::PRIMARY.connectionID), primaryHost.data(),
                                               primaryHost.size(), number(Message::PRIMARY.port),
                                               number(Message::ANCHOR.connectionID), anchorHost.data(),
                                               anchorHost.size(), number(Message::ANCHOR.port)));
    });
}

void addConnectOptions(Runtime& runtime, RequestSegment& segment, const Data& data) {
    addPart<ConnectOptionsPart>(segment, PartKindEnum::CONNECTOPTIONS, [&](ConnectOptionsPart& part) {
        runtime.setConnectOptions(*data.communication, data.applicationUser.c_str(), part);
        ClientRuntime::setCloudConnectOptions(data.endPointList, data.endPointHost, data.endPointPort,
                                              data.redirectedHost, data.redirectedPort, data.redirectionType, part);
        if (zemtc::ostream* const stream = forcedTraceStream(data.tracer, Channel::DISTRIBUTION_INFO)) {
            *stream << "PROTOCOL CONNECT OPTIONS SENT BY CLIENT:" << zemtc::endl << part << zemtc::endl;
        }
    });
}

// ---- The parts of the replies

bool hasErrorPart(const ReplySegment& segment) {
    return ErrorPart(segment.FindPart(PartKindEnum::ERROR)).hasEntries();
}

bool takeRedirect(Data& data, DBConnectInfoPart part) {
    if (!data.redirectRequested) {
        TRACE_FORCED(
            data.tracer, DISTRIBUTION_ERROR,
            "::CLOUD CONNECT REDIRECTION INTERNAL ERROR - SERVER REPLIED WITH DBConnectInfo WHEN CLIENT DID NOT "
            "REQUEST DBConnectInfo");
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
    }
    std::uint32_t length = 0;
    const char* const host = part.getHost(length);
    data.redirectedHost.assign(host != nullptr ? host : "", length);
    const std::int32_t port = part.getPort();
    data.redirectedPort = static_cast<std::uint16_t>(std::in_range<std::uint16_t>(port) ? port : 0);

    if (!data.replicaRequested) {
        data.redirectionType = RedirectionTypeEnum::TENANTWITHAZAWARE;
        TRACE_FORCED(data.tracer, DISTRIBUTION_INFO, "::CLOUD CONNECT REDIRECTION - USING AZ-AWARE REDIRECT");
    } else if (part.getSMVRReplica()) {
        data.redirectionType = RedirectionTypeEnum::SMVRREPLICA;
        TRACE_FORCED(data.tracer, DISTRIBUTION_INFO,
                     "::CLOUD CONNECT REDIRECTION - FOUND REPLICA, REDIRECTING TO REPLICA");
    } else {
        TRACE_FORCED(data.tracer, DISTRIBUTION_ERROR,
                     "::CLOUD CONNECT REDIRECTION ERROR - Server could not find a running or available REPLICA server");
        data.error.set(ERROR_NO_REPLICA, "Could not connect to a server with the requested replicationRole: REPLICA");
        return false;
    }
    data.redirectRequired = true;
    TRACE_FORCED(data.tracer, DISTRIBUTION_INFO,
                 "::CLOUD CONNECT REDIRECTION - RECONNECTING TO CLOUD NODE [" << data.redirectedHost << ":"
                                                                              << data.redirectedPort << "]");
    return true;
}

/// Hands the server's logon message to the initiator, and returns its verdict.
bool evaluate(Data& data, const Part& message) {
    if (message.getBufferLength() == 0) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR_AUTHENTICATION());
    }
    return data.initiator.evaluate(message.getReadData(), message.getBufferLength(), data.evaluationOutput,
                                   data.evaluationOutputLength, data.status);
}

/// True when the initiator has an answer.
bool takeChallenge(Data& data, const Part& message) {
    if (!message.isValid()) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
    }
    if (!evaluate(data, message)) {
        return failWithInitiatorError(data);
    }
    data.methodType = data.initiator.getActualAuthMethodType();
    if (data.status == EvalStatus::VerifierRequest) {
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_LOGON_CREDENTIAL_MISSING());
    }
    return data.status == EvalStatus::Continue || data.status == EvalStatus::Final || failWithInitiatorError(data);
}

void requireReattached(const Data& data, SessionReattachPart part) {
    SessionReattachStatusEnum status{};
    if (part.getServerReattachStatus(status) != PI_OK) {
        TRACE_FORCED(data.tracer, DISTRIBUTION_ERROR, "SESSION REATTACH REPLY ERROR: MISSING SESSION REATTACH PART");
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
    }
    if (status != SessionReattachStatusEnum::REATTACHED) {
        TRACE_FORCED(data.tracer, DISTRIBUTION_ERROR,
                     "SESSION REATTACH REPLY ERROR CODE: " << static_cast<std::int32_t>(status));
        zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
    }
}

/// Whether the server has shown that it knows the password. The initiator follows a CONNECT reply to any method that
/// was offered, and an impostor would name one that asks for no proof: hence the test of the type.
bool hasServerProved(const Data& data) {
    return data.status == EvalStatus::Complete && data.initiator.getActualAuthMethodType() == MethodType::PBKDF2 &&
           data.initiator.isAuthenticated();
}

/// Keeps the cookie of a completed logon, and with it the name under which it is valid.
void takeSessionCookie(Data& data) {
    const bool isSound =
        data.status == EvalStatus::Continue || data.status == EvalStatus::Final || data.status == EvalStatus::Complete;
    const bool isWanted =
        data.configuration == nullptr || data.configuration->isAuthenticationMethodActive(MethodType::SessionCookie);
    const char* const cookie = data.initiator.getSessionCookieStr();
    if (!isSound || !isWanted || cookie == nullptr || std::strlen(cookie) != SessionCookie::SIZE) {
        return;
    }
    std::copy_n(cookie, SessionCookie::SIZE, data.sessionCookie.bytes);
    data.sessionCookie.isPresent = true;
    if (const zemtc::string& name = data.initiator.getLogonName(); !name.empty()) {
        transportOf(data).setUserName(name.c_str(), name.size(), CESU8);
    }
}

/// Judges the CONNECT reply. Where it fails to open a session but says why, that is for the caller to report.
bool takeCompletion(Data& data, const ReplySegment& segment) {
    const Part message = segment.FindPart(PartKindEnum::AUTHENTICATION);
    if (!message.isValid()) {
        if (!hasErrorPart(segment)) {
            zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_PROTOCOL_ERROR());
        }
        data.errorReply = true;
        return true;
    }

    const bool isAccepted = evaluate(data, message);
    // A recorded proof can't fit the new client nonce, and a replay has no peer that could be a false one.
    const bool needsProof = data.methodType == MethodType::PBKDF2 && !transportOf(data).isReplay();
    if (needsProof && !(isAccepted && hasServerProved(data))) {
        data.errorReply = hasErrorPart(segment);
        return data.errorReply || failWithInitiatorError(data);
    }
    if (isAccepted) {
        takeSessionCookie(data);
    } else {
        TRACE_FORCED(data.tracer, PACKET_DEBUG,
                     "WARNING : error evaluating CONNECT reply (error=" << initiatorError(data) << ")");
    }
    return true;
}

}  // namespace

bool ClientRuntime::authenticate(AuthenticateData& data) {
    TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] INITIAL TIMEOUT: " << data.timeout);
    TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] INITIAL EVAL STATUS: " << data.status);
    data.requestPacket->reset(0);
    support::StopWatch watch = support::StopWatch::forTimeout(data.timeout);
    std::uint32_t roundBufferSize = 0;

    bool succeeded = false;
    while (authenticateAuthRequest(data, watch, roundBufferSize)) {
        TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] UPDATED EVAL STATUS: " << data.status);
        bool endsEarly = false;
        if (!authenticateAuthReply(data, watch, endsEarly)) {
            break;
        }
        if (endsEarly) {
            TRACE_FORCED(data.tracer, SQL_DEBUG, "[AUTH] RESET EVAL STATUS");
            data.status = EvalStatus::Initial;
            succeeded = true;
            break;
        }
        if (data.status != EvalStatus::Continue) {
            succeeded = authenticateConnectRequest(data, watch) && authenticateConnectReply(data, watch);
            break;
        }
    }
    data.remainingTimeout = watch.hasLimit() ? watch.remaining() : 0;
    return succeeded;
}

bool ClientRuntime::authenticateAuthRequest(AuthenticateData& data, support::StopWatch& watch,
                                            std::uint32_t& roundBufferSize) {
    return runStep(data, "ClientRuntime::authenticateAuthRequest", [&] {
        const ConnectionURI& uri = transportOf(data).getConnectionURI();
        if (data.timeout == 0) {  // used up before the exchange began; the watch takes it for no limit
            zemtc::raise<zemtc::runtime_error>(CORVANE__ERR_CORVANE_CONNECT_TIMEOUT());
        }
        if (data.status == EvalStatus::Initial) {
            prepareInitiator(*this, data, uri);
        }
        checkTimeout(watch);

        RequestPacket& packet = *data.requestPacket;
        packet.reset(roundBufferSize);
        roundBufferSize = bufferSizeOf(packet);
        data.bufferSize = roundBufferSize;
        packet.setSessionID(static_cast<std::int64_t>(data.sessionID));

        RequestSegment segment = addSegment(packet, MessageTypeEnum::AUTHENTICATE);
        addClientContext(segment, data);
        addRedirectRequest(segment, data, uri);
        if (!data.workloadReplayText.empty()) {
            addWorkloadReplayContext(segment, data.workloadReplayText);
        }
        requireLogonMessage(data);
        const WrittenLogonMessage message(segment, data);
        if (data.reattachSessionID != 0) {
            addReattachRequest(segment, data);
        }
        return sendRequest(*this, data, watch, MessageTypeEnum::AUTHENTICATE);
    });
}

bool ClientRuntime::authenticateAuthReply(AuthenticateData& data, support::StopWatch& watch, bool& endsEarly) {
    return runStep(data, "ClientRuntime::authenticateAuthReply", [&] {
        ReplyPacket reply;
        if (!receiveReply(*this, data, watch, reply)) {
            return false;
        }
        if (data.sessionID == 0) {
            data.sessionID = static_cast<std::uint64_t>(reply.getSessionID());
        }

        const ReplySegment segment = reply.GetFirstSegment();
        if (const Part redirect = segment.FindPart(PartKindEnum::DBCONNECTINFO); redirect.isValid()) {
            if (!takeRedirect(data, DBConnectInfoPart(redirect))) {
                return false;
            }
        } else if (hasErrorPart(segment)) {
            data.errorReply = true;
        } else {
            const bool goesOn = takeChallenge(data, segment.FindPart(PartKindEnum::AUTHENTICATION));
            if (goesOn && data.reattachSessionID != 0) {
                requireReattached(data, SessionReattachPart(segment.FindPart(PartKindEnum::SESSION_REATTACH)));
                data.reattached = true;
                endsEarly = true;
            }
            return goesOn;
        }
        reply.movePacketMemoryTo(data.replyPacket);
        endsEarly = true;
        return true;
    });
}

bool ClientRuntime::authenticateConnectRequest(AuthenticateData& data, support::StopWatch& watch) {
    return runStep(data, "ClientRuntime::authenticateConnectRequest", [&] {
        checkTimeout(watch);
        data.requestPacket->reset(0);
        RequestSegment segment = addSegment(*data.requestPacket, MessageTypeEnum::CONNECT);

        const ConnectionURI& uri = transportOf(data).getConnectionURI();
        if (uri.getBooleanArgument(Message::IS_HINT_ROUTED, false) ||
            uri.getBooleanArgument(Message::IS_SECONDARY_SESSION, false)) {
            addSessionContext(segment, uri);
        }
        addPart<Part>(segment, PartKindEnum::CLIENT_CONTEXT, [](Part& /*empty*/) {});
        addArgumentPart(segment, PartKindEnum::AUTHENTICATION, data.evaluationOutput, data.evaluationOutputLength);
        addConnectOptions(*this, segment, data);
        addArgumentPart(segment, PartKindEnum::CLIENTID, data.clientId.c_str(), data.clientId.size());
        return sendRequest(*this, data, watch, MessageTypeEnum::CONNECT);
    });
}

bool ClientRuntime::authenticateConnectReply(AuthenticateData& data, support::StopWatch& watch) {
    return runStep(data, "ClientRuntime::authenticateConnectReply", [&] {
        ReplyPacket reply;
        if (!receiveReply(*this, data, watch, reply)) {
            return false;
        }
        data.sessionID = static_cast<std::uint64_t>(reply.getSessionID());
        if (!takeCompletion(data, reply.GetFirstSegment())) {
            return false;
        }
        reply.movePacketMemoryTo(data.replyPacket);
        return true;
    });
}

}  // namespace Corvane
