// The change of the database user on an open connection, by a CONNECT statement.
#include <string_view>

#include "Authentication/Client/Manager/Manager.hpp"
#include "Authentication/Client/Manager/MethodX509ConnectHelper.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/QuotedName.hpp"
#include "Interfaces/Corvane/impl/runtime/HostSystem.hpp"
#include "Interfaces/Corvane/impl/settings/MalformedText.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "interfaces-common/SecureWipe.hpp"

namespace Corvane {
namespace {

using Authentication::MethodType;
using Authentication::Client::MethodX509ConnectHelper;

constexpr auto CESU8 = Corvane_StringEncodingType::CESU8;
constexpr std::size_t LONGEST_ISSUER = 128;

std::string_view viewOf(const EncodedString& text) noexcept {
    return {text.buffer(), text.byteLength()};
}

void append(EncodedString& sql, const char* words) {
    sql.append(words, CESU8, EncodedString::ZERO_TERMINATED);
}

/// Returns the session with this id, after a reconnect if it is lost. Without one the connection has an error.
auto requireSession(Connection& connection, std::int32_t& id) {
    bool reconnected = false;
    auto session = connection.getPhysicalConnectionFromConnectionID(id, reconnected);
    if (!session && !connection.error()) {
        connection.error().setRuntimeError(connection, ErrorCode::SessionNotConnected);
    }
    return session;
}

/// Returns the provider that a logon by certificate would use.
Crypto::Provider::Provider* providerForCertificates(const ConnectProperties& properties, zemtc::allocator& allocator) {
    Authentication::Client::Configuration configuration(allocator);
    if (const char* const name = properties.get("sslCryptoProvider", nullptr); name != nullptr && *name != '\0') {
        configuration.setCryptoProviderType(Crypto::Provider::Type_fromstring(name));
    }
    configuration.setAuthenticationMethods("x509");
    Authentication::Client::Manager::Initiator initiator(allocator);
    initiator.initialize(true, &configuration);
    return initiator.getMethods().front()->getProvider();
}

/// A text of the application, as given and in CESU-8.
struct GivenText {
    GivenText(const char* text, Connection::Encoding encoding, zemtc::allocator& allocator, bool secure)
        : given(text, encoding, allocator, secure), converted(CESU8, allocator, secure) {
        given.convert(converted, CESU8);
    }

    EncodedString given;
    EncodedString converted;
};

}  // namespace

/// What the statement says, in CESU-8.
struct Connection::UserSwitch {
    UserSwitch(const char* userName, const char* secret, Encoding encoding, zemtc::allocator& allocator)
        : name(userName, encoding, allocator, false),
          credential(secret, encoding, allocator, true),
          method(detectUserSwitchAuthMethodType(name.converted.buffer(), credential.converted.buffer())),
          certificate(CESU8, allocator),
          proof(CESU8, allocator, true) {}

    /// With `masked`, the text for the trace.
    EncodedString statement(bool masked) const {
        EncodedString sql(CESU8, name.given.getAllocator(), !masked);
        const auto appendSecret = [&](const char* words, const EncodedString& secret, char quote) {
            append(sql, words);
            appendQuoted(sql, !masked ? viewOf(secret) : secret.isEmpty() ? "<none>" : "***", quote);
        };
        switch (method) {
        case MethodType::JWT: appendSecret("CONNECT WITH JWT ", credential.converted, '\''); break;
        case MethodType::SAML: appendSecret("CONNECT WITH SAML ASSERTION ", credential.converted, '\''); break;
        case MethodType::X509:
            appendSecret("CONNECT WITH X509 CERTIFICATE ", certificate, '\'');
            appendSecret(" PROOF ", proof, '\'');
            break;
        default:
            append(sql, "CONNECT ");
            if (!name.converted.isEmpty()) {
                appendName(sql, viewOf(name.converted));
            }
            appendSecret(" PASSWORD ", credential.converted, '"');
        }
        return sql;
    }

    GivenText name;
    GivenText credential;
    MethodType method;
    EncodedString certificate;  ///< For X.509, like the next. Never the private key.
    EncodedString proof;
};

MethodType Connection::detectUserSwitchAuthMethodType(const char* userName, const char* credential) noexcept {
    const std::string_view text = credential != nullptr ? credential : "";
    if ((userName != nullptr && *userName != '\0') || text.empty()) {
        return MethodType::None;
    }
    if (text.starts_with('<')) {
        return MethodType::SAML;
    }
    return text.starts_with("ey") ? MethodType::JWT : MethodType::X509;
}

bool Connection::canSwitchUser(const char* /*userName*/, const char* credential) noexcept {
    return credential != nullptr && *credential != '\0';  // with a name it is a password, and else one of the others
}

Corvane_Retcode Connection::switchUser(const char* userName, const char* credential, Encoding encoding) {
    const InterfacesCommon::TracedCall call(getTraceStreamer(), "Connection::switchUser", this);
    const SynchronizationClient::LockedScope scope(m_stateMutex);
    resetDiagnostics();
    const auto tryOnce = [&] {
        UserSwitch request(userName, credential, encoding, getAllocator());
        if (request.method == MethodType::X509 && !proveCertificate(request)) {
            return CORVANE_NOT_OK;
        }
        return sendUserSwitch(request);
    };
    const Corvane_Retcode result = guarded(*this, m_diag.errors, [&] {
        for (const char* const text : {userName, credential}) {
            if (isMalformed(text, EncodedString::ZERO_TERMINATED, encoding)) {
                m_diag.errors.setRuntimeError(*this, ErrorCode::CharacterConversionFailed);
                return CORVANE_NOT_OK;
            }
        }
        const std::int32_t id = getPrimaryConnection();
        const Corvane_Retcode first = tryOnce();
        return !succeeded(first) && fallBackAfterDrop("Connection::switchUser", id, m_diag) ? tryOnce() : first;
    });
    m_ownTracer.refreshTraceFilter();
    return call.returns(result);
}

bool Connection::proveCertificate(UserSwitch& request) {
    const auto refuse = [this](const char* reason) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::InternalError, reason);
        return false;
    };
    // Any other text would be taken for the name of a key store, and may be what a user has typed as a password.
    const char* const keyStore = request.credential.converted.buffer();
    if (!MethodX509ConnectHelper::isPEM(keyStore)) {
        return refuse("No key store or PEM provided");
    }
    MethodX509ConnectHelper helper(getAllocator());
    helper.setProvider(providerForCertificates(m_connectProperties, getAllocator()));
    if (!helper.setKeyStore(keyStore, nullptr)) {
        return refuse(helper.getErrorText());
    }

    std::int32_t id = getPrimaryConnection();
    const auto session = requireSession(*this, id);
    if (!session) {
        return false;
    }
    const zemtc::string hostName(HostSystem::getNodeName(getAllocator()).view().substr(0, LONGEST_ISSUER),
                                 getAllocator());
    zemtc::string proof = helper.getProof(hostName.c_str(), SystemClient::ProcessInformation::getProcessID(),
                                          session->getServerConnectionID());
    if (proof.empty()) {
        return refuse(helper.getErrorText());
    }
    append(request.proof, proof.c_str());
    InterfacesCommon::secureWipe(&proof[0], proof.size());
    append(request.certificate, helper.getCertificatePEM().c_str());
    return true;
}

Corvane_Retcode Connection::sendUserSwitch(const UserSwitch& request) {
    const EncodedString sql = request.statement(false);
    if (m_routing.qsrRouted) {
        m_physicalConnections.closeAllQSROrSMVRRouted();
    }

    // A lost session is replaced first, so that only the statement's reply can change the cookie. The logon data stay
    // those of the old user, in case the statement itself sets off a reconnect.
    std::int32_t id = getPrimaryConnection();
    if (!requireSession(*this, id)) {
        return CORVANE_NOT_OK;
    }
    const bool couldReconnect = m_settings.reconnect;
    const EncodedString oldName(m_logon.userName);
    const LogonMarks oldMarks = m_logon.marks();

    const Corvane_Retcode result =
        executeSqlInternal(viewOf(sql), id, false, true, 0, ExecutionFlags::MASK_PACKET_TRACE);

    if (succeeded(result)) {
        takeSwitchedUser(request, m_logon.sessionCookie.isPresent && m_logon.sessionCookie != oldMarks.sessionCookie,
                         !(m_logon.userName == oldName));
    } else if (m_physicalConnections.find(id) != nullptr) {  // else a reconnect or a close has had the last word
        m_logon.marks() = oldMarks;
        m_logon.userName = oldName;
    }
    if (couldReconnect && !m_settings.reconnect) {
        m_settings.reconnect = true;
        TRACE_LINE(this, SQL_INFO, "SWITCH USER RESTORING RECONNECT SETTINGS");
    }
    TRACE_LINE(this, DISTRIBUTION_INFO,
               zemtc::endl
                   << "::" << request.statement(true) << (succeeded(result) ? " successful " : " failed ")
                   << InterfacesCommon::tracepointer(this));
    return result;
}

void Connection::closeLeftSessions() {
    for (auto next = m_physicalConnections.begin(); next != m_physicalConnections.end();) {
        const std::int32_t id = (next++)->first;
        bool isNeeded = !isLeftToFormerUser(id) || m_keptLOBs.needSession(id);
        m_statements.forEach([&](const Statement& statement) { isNeeded = isNeeded || statement.needsSession(id); });
        if (!isNeeded) {
            m_physicalConnections.removeConnection(id);
        }
    }
}

void Connection::takeSwitchedUser(const UserSwitch& request, bool hasNewCookie, bool hasNewName) {
    // What belongs to the old user goes first: should memory run out, a later logon fails rather than be that user's.
    m_logon.password.clear();
    if (!hasNewCookie) {
        m_logon.sessionCookie = {};
    }
    m_logon.userNameNotGiven = request.name.converted.isEmpty();
    m_logon.userSwitchedBySQL = true;
    m_logon.hasOnlyCookie = false;
    m_logon.methodType = request.method;
    m_ownTracer.sqlUser().clear();

    // A cookie is no use without a name: the one that the server has reported, or for want of any the old one.
    if (!hasNewCookie || (!hasNewName && !m_logon.userNameNotGiven)) {
        m_logon.userName.set(request.name.given.buffer(), EncodedString::ZERO_TERMINATED,
                             request.name.given.encoding());
    }
    if (request.method == MethodType::X509) {
        m_connectProperties.setProperty("authenticationX509", request.credential.given, false);
    } else {
        const EncodedString& password = request.credential.given;
        m_logon.password.set(password.buffer(), EncodedString::ZERO_TERMINATED, password.encoding());
    }
}

}  // namespace Corvane
