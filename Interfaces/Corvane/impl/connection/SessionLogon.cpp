#include "Interfaces/Corvane/impl/connection/SessionLogon.hpp"

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ReplySegment.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"
#include "protocol/ErrorPart.hpp"

namespace Corvane {
namespace {

using Authentication::Client::Configuration;
using Communication::Protocol::ErrorLevelEnum;
using Communication::Protocol::ErrorPart;
using Communication::Protocol::PartKindEnum;
using Communication::Protocol::SegmentKindEnum;

/// Leaves `configuration` empty when nothing is restricted.
void configure(std::optional<Configuration>& configuration, const ConnectProperties& properties,
               const LogonData& logon) {
    const bool isSwitchedToSecret = logon.userSwitchedBySQL && !logon.password.isEmpty();
    const char* const methods = properties.get(Configuration::cAuthenticationMethods, nullptr);
    const char* const providerName = properties.get("sslCryptoProvider", nullptr);
    const Crypto::Provider::Type provider =
        providerName != nullptr ? Crypto::Provider::Type_fromstring(providerName) : Crypto::Provider::Type::None;
    if (methods == nullptr && provider == Crypto::Provider::Type::None && !isSwitchedToSecret) {
        return;
    }
    configuration.emplace(properties.getAllocator());
    configuration->setAuthenticationMethods(methods);
    if (isSwitchedToSecret) {
        // The certificate of the properties and the ticket of the process stand for the user before the switch.
        configuration->deactivateAuthenticationMethod(Authentication::MethodType::X509);
        configuration->deactivateAuthenticationMethod(Authentication::MethodType::Kerberos);
    }
    if (provider != Crypto::Provider::Type::None) {
        configuration->setCryptoProviderType(provider);
    }
}

}  // namespace

SessionLogon::SessionLogon(Connection& connection, PhysicalConnection& session, Diagnostics& diagnostics)
    : m_connection(connection), m_session(session), m_diagnostics(diagnostics), m_data(connection) {
    const LogonData& logon = connection.logonData();
    configure(m_configuration, connection.connectProperties(), logon);
    m_data.configuration = m_configuration ? &*m_configuration : nullptr;

    // Beside a name, a token would count as that user's password.
    m_data.userName = logon.userNameNotGiven && !logon.sessionCookie.isPresent ? nullptr : &logon.userName;
    m_data.password = &logon.password;
    m_data.userNameCameWithCookie = logon.userNameNotGiven;
    m_data.sessionCookie = logon.sessionCookie;
    m_data.sessionCookieLength = logon.sessionCookie.isPresent ? SessionCookie::SIZE : 0;

    m_data.endPointList.assign(logon.authenticationServerNode.buffer());
    m_data.endPointHost = logon.firstHost;
    m_data.endPointPort = logon.firstPort;
    m_data.redirectionType = logon.redirectionType;
    m_data.redirectedHost = logon.redirectHost;
    m_data.redirectedPort = logon.redirectPort;
}

void SessionLogon::setReplayText(const char* text) {
    m_data.workloadReplayText.assign(text != nullptr ? text : "");
}

void SessionLogon::askForReattach(std::uint64_t sessionID, const void* token, std::size_t tokenLength) noexcept {
    m_data.reattachSessionID = sessionID;
    m_data.reattachToken = token;
    m_data.reattachTokenLength = static_cast<std::uint32_t>(tokenLength);
}

SessionLogon::Verdict SessionLogon::run(const support::StopWatch& watch) {
    if (m_connection.logonData().isWithoutCredential()) {
        return refuse("No credential is left for the user of the CONNECT statement");
    }
    const Corvane_Retcode result =
        m_session.authenticate(m_connection, watch, m_diagnostics, m_connection.m_logon.userName, m_data);
    m_connection.addServerTime(m_data.totalWaitTime);
    if (!succeeded(result)) {
        const bool isLackOfMemory = m_diagnostics.errors.getErrorCode() == Error::MEMORY_ALLOCATION_FAILED;
        return m_data.serverFailed && !isLackOfMemory ? Verdict::Lost : Verdict::Refused;
    }

    if (m_data.reattachSessionID != 0) {
        if (m_data.reattached) {
            return Verdict::Reattached;
        }
        readErrorPart();
        return refuse("Session reattach authenticate returned unexpected status");
    }
    const Verdict verdict = m_data.redirectRequired ? Verdict::Redirect : judgeReply();
    if (verdict != Verdict::Refused) {
        takeOverResults();
    }
    if (verdict == Verdict::Session) {  // not before: a server may take sockets and yet hang, or refuse every session
        m_connection.locationManager().removeUnreachable(m_session.getLocation()->hostPort(), m_connection.getTracer());
    }
    return verdict;
}

void SessionLogon::takeOverResults() {
    LogonData& logon = m_connection.m_logon;
    if (logon.methodType == Authentication::MethodType::None) {
        logon.methodType = m_data.methodType;
    }
    logon.sessionCookie = m_data.sessionCookie;
    logon.redirectionType = m_data.redirectionType;
    logon.redirectHost = m_data.redirectedHost;
    logon.redirectPort = m_data.redirectedPort;
}

SessionLogon::Verdict SessionLogon::judgeReply() {
    if (!readErrorPart()) {
        return Verdict::Refused;
    }
    if (m_data.errorReply) {
        return refuse("Unhandled authenticate error part");
    }
    if (m_data.sessionID == 0) {
        return refuse("Server connect reply did not contain a valid session ID");
    }
    return Verdict::Session;
}

bool SessionLogon::readErrorPart() {
    if (m_data.replyPacket.getRawPacket() == nullptr) {
        return true;
    }
    ReplySegment segment(reply(), &m_connection);
    const ErrorPart part(segment.FindPart(PartKindEnum::ERROR));
    if (segment.getSegmentKind() != SegmentKindEnum::ERROR && !part.hasEntries()) {
        return true;
    }

    bool singleWarning = false;
    m_hasWarnings = segment.readErrorPart(m_diagnostics, singleWarning);
    bool onlyWarns = part.hasEntries();
    for (const ErrorPart::Entry entry : part) {
        onlyWarns = onlyWarns && entry.level == ErrorLevelEnum::WARNING;
    }
    return onlyWarns;
}

SessionLogon::Verdict SessionLogon::refuse(const char* internalError) {
    m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::InternalError, internalError);
    return Verdict::Refused;
}

}  // namespace Corvane
