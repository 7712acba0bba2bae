// What a server is told when it starts. Name only what differs: `Server server({.acceptsConnections = false});`
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "testserver/ldap.hpp"
#include "testserver/options.hpp"
#include "testserver/scram.hpp"
#include "testserver/tls_settings.hpp"
#include "testserver/websocket_settings.hpp"
#include "testserver/x509.hpp"

namespace testserver {

struct Landscape;

inline constexpr char kSaml[] = "SAML";
inline constexpr char kLogonTicket[] = "OrvikLogon";
inline constexpr char kJwt[] = "JWT";
inline constexpr char kSessionCookie[] = "SessionCookie";

struct User {
    std::string name;
    std::string password;
    std::vector<std::string> methods = {kScramPbkdf2Sha256, kScramSha256};

    /// What stands for the user, if `methods` allow it: the bytes of a token or logon ticket, and a certificate in PEM.
    Bytes token = {};
    std::string certificate = {};

    bool mayUse(const std::string& method) const { return std::ranges::count(methods, method) != 0; }
};

/// Values that are random for each logon unless they are given here.
struct FixedValues {
    std::optional<Bytes> salt = {};
    std::optional<Bytes> serverChallenge = {};  ///< Also the nonce of LDAP and X.509.
    std::optional<Bytes> cookie = {};
    std::optional<std::int64_t> sessionId = {};
    std::optional<std::int32_t> connectionId = {};

    /// Where a session's statement ids, its cursor ids and its locators each begin. Else all are unique in the process.
    std::optional<std::uint64_t> firstId = {};
};

/// The server listens on a loopback address and on no other.
enum class Loopback { IPv4, IPv6 };

/// Where the replies of sound servers differ. A client must understand each form.
struct ReplyForms {
    /// Every reply of a session carries a STATEMENT CONTEXT with a sequence, by turns of these sizes. Each has room for
    /// the 8 bytes that count from 1.
    std::vector<std::size_t> sequenceSizes = {};

    /// The ids of several results stand in one RESULTSETID part, and all their rows after it.
    bool joinsResultIds = false;

    /// The rows of an only result stand in front of its id.
    bool putsRowsFirst = false;
};

struct Settings {
    std::vector<User> users = {};
    std::uint32_t iterations = 15000;
    bool givesCookies = false;
    FixedValues fixed = {};

    /// These are added to the options of the CONNECT reply, or replace them; then those with the given ids are left
    /// out.
    Options connectOptions = {};
    std::vector<std::uint8_t> omittedConnectOptions = {};

    /// Bits of `feature` that are announced beside the usual ones, as far as the client has set them.
    std::int32_t features = 0;

    /// When there is one, it is announced with a system id, and DB CONNECT INFO knows no other.
    std::string databaseName = {};

    /// Set by a `System` for its servers.
    std::shared_ptr<Landscape> landscape = {};

    ReplyForms forms = {};

    /// The SQLite file, in UTF-8. Empty: a temporary one, which goes with the server.
    std::string database = {};

    Loopback loopback = Loopback::IPv4;
    std::uint16_t port = 0;  ///< 0: any free one.

    /// Off: the backlog is full from the start and stays so, and a client's connect gets no answer.
    bool acceptsConnections = true;

    /// The longest that a read, a write, a wait for another writer or a test's wait may take. A logged-on session
    /// waits for its next request without limit.
    std::chrono::milliseconds timeLimit = std::chrono::seconds(30);

    /// The client was given nothing that changes its connect options. Off: only what holds for all of them is checked.
    bool expectsPlainConnectOptions = true;
    bool expectsWorkloadReplay = false;

    /// Both are switched off for benchmarks.
    bool checksRequests = true;
    bool recordsRequests = true;

    std::optional<TlsSettings> tls = {};
    /// It lies below TLS.
    std::optional<WebSocketSettings> webSocket = {};

    /// Gets a line, without secrets, for each request, reply and complaint. Called on the connections' threads.
    std::function<void(const std::string&)> log = {};
};

}  // namespace testserver
