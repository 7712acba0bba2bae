#include "testserver/logon.hpp"

#include <algorithm>
#include <limits>

#include "testserver/logon_checks.hpp"
#include "testserver/text.hpp"

namespace testserver {
namespace {

constexpr std::size_t kSaltSize = 16;
constexpr std::size_t kServerChallengeSize = 32;
constexpr std::size_t kClientChallengeSize = 64;
constexpr std::size_t kProofSize = 32;
constexpr std::size_t kCookieSize = 32;
constexpr std::size_t kReattachTokenSize = 16;
constexpr std::size_t kCertificateNonceSize = 64;
constexpr std::size_t kLdapKeyBlockSize = 256;
constexpr ByteView kLdapCapabilities("\1\0\0\0\0\0\0\0", 8);

/// The methods in the order in which a client offers them.
constexpr ByteView kMethods[] = {kLdap, kScramPbkdf2Sha256, kScramSha256, kX509,
                                 kSaml, kLogonTicket,       kJwt,         kSessionCookie};

bool isScram(ByteView method) {
    return method == kScramPbkdf2Sha256 || method == kScramSha256;
}

bool isToken(ByteView method) {
    return method == kSaml || method == kLogonTicket || method == kJwt;
}

/// Cursors that outlive a rollback, lazy drops, 32-bit fetch sizes, idle pings, also during a request, and CLIENT PING.
constexpr std::int64_t kFeatures = 1 << 0 | 1 << 1 | 1 << 3 | 1 << 10 | 1 << 11 | 1 << 25;

/// Positive, and so never 0.
template <class Number>
Number randomId() {
    return (load<Number>(randomBytes(sizeof(Number)), 0) & std::numeric_limits<Number>::max()) | 1;
}

Bytes onWire(const std::string& text) {
    Bytes room;
    return Bytes(toCesu8(text, room));
}

/// The parameters of a request's AUTHENTICATION part, and where they stand. None when it is missing or malformed. The
/// first is a user's name, and here in UTF-8.
struct Message {
    Parameters parameters;
    std::size_t offset = at::firstPart;
};

Message readMessage(const Request& request, Findings& findings) {
    const RequestPart* const part = request.find(PartKind::Authentication);
    if (part == nullptr) {
        return {};
    }
    std::optional<Parameters> parameters = decodeParameters(part->data);
    if (!parameters) {
        findings.add(part->dataOffset(), "the logon message", "malformed", "one collection of parameters");
    } else if (!parameters->empty()) {
        Bytes room;
        parameters->front() = Bytes(toUtf8(parameters->front(), room));
    }
    return {std::move(parameters).value_or(Parameters()), part->dataOffset()};
}

struct Offer {
    std::string method;
    Bytes data;
};

/// Complains about an offer whose data hasn't the shape of its method. Returns whether it can be answered.
bool checkOffer(const Offer& offer, std::size_t offset, Findings& findings) {
    if (isScram(offer.method)) {
        findings.expect(offset, "the size of a challenge", std::ssize(offer.data), kClientChallengeSize);
    } else if (offer.method == kX509) {
        findings.expect(offset, "the size of the X.509 offer", std::ssize(offer.data), 0);
    } else if (offer.method == kLdap) {
        const Parameters fields = decodeParameters(offer.data).value_or(Parameters());
        if (fields.size() != 2 || fields[0].size() != kClientChallengeSize || fields[1] != kLdapCapabilities) {
            findings.add(offset, "the LDAP offer", "malformed", "a nonce of 64 bytes and the capabilities 1");
            return false;
        }
    }
    return true;
}

/// The offers of the methods that the server knows.
std::vector<Offer> readOffers(const Message& message, Findings& findings) {
    const Parameters& parameters = message.parameters;
    if (!parameters.empty() && (parameters.size() < 3 || parameters.size() % 2 == 0)) {
        findings.add(message.offset, "the number of logon parameters", std::to_string(parameters.size()),
                     "one, and two for each method");
        return {};
    }
    std::vector<Offer> offers;
    for (std::size_t index = 1; index < parameters.size(); index += 2) {
        Offer offer{parameters[index], parameters[index + 1]};
        const auto* const place = std::ranges::find(kMethods, offer.method);
        if (place == std::end(kMethods) || !checkOffer(offer, message.offset, findings)) {
            continue;
        }
        if (!offers.empty() && std::ranges::find(kMethods, offers.back().method) >= place) {
            findings.add(message.offset, "the order of methods", offers.back().method + ", " + offer.method,
                         offer.method + ", " + offers.back().method);
        }
        if (!offers.empty() && offers.back().data == offer.data) {
            findings.add(message.offset, "the second challenge", "the first again", "one of its own");
        }
        offers.push_back(std::move(offer));
    }
    return offers;
}

/// The fields of the proof in { user, method, { fields } }. The methods without a proof have an empty parameter there.
std::optional<Parameters> readProof(const Message& message, const std::string& user, const std::string& method,
                                    Findings& findings) {
    const Parameters& parameters = message.parameters;
    if (parameters.empty() ||
        !findings.expect(message.offset, "the number of logon parameters", std::ssize(parameters), 3)) {
        return std::nullopt;
    }
    if (parameters[0] != user || parameters[1] != method) {
        findings.add(message.offset, "the pair of user and method", "another", user + ", " + method + " as before");
        return std::nullopt;
    }
    const Parameters fields = decodeParameters(parameters[2]).value_or(Parameters());
    const auto expecting = [&](bool hasShape, const char* shape) {
        if (!hasShape) {
            findings.add(message.offset, "the proof", "malformed", shape);
        }
        return hasShape ? std::optional(fields) : std::nullopt;
    };
    if (isScram(method)) {
        return expecting(fields.size() == 1 && fields[0].size() == kProofSize,
                         "a collection of one parameter of 32 bytes");
    }
    if (method == kLdap) {
        return expecting(fields.size() == 2 && fields[0].size() == kLdapKeyBlockSize,
                         "a key block of 256 bytes and a password block");
    }
    if (method == kX509) {
        return expecting(fields.size() == 3 && (fields[1].empty() || decodeParameters(fields[1])),
                         "a certificate, a chain or nothing, and a signature");
    }
    return expecting(parameters[2].empty(), "an empty parameter");
}

Options connectOptions(const SessionRecord& session, const Options& asked, const Settings& settings,
                       bool isDistributed) {
    Options options{Option::integer(1, session.connectionId), Option::boolean(2, true)};
    for (const std::uint8_t dataFormatVersion : {12, 23}) {
        if (const Option* const option = findOption(asked, dataFormatVersion)) {
            options.push_back(Option::integer(dataFormatVersion, static_cast<std::int32_t>(option->number)));
        }
    }
    options.push_back(Option::integer(16, 10));                       // the engine's data format
    options.push_back(Option::string(44, "3.00.000.00.0000000000"));  // its version; clients rely on these widths
    options.push_back(Option::boolean(4, true));                      // large arrays
    options.push_back(Option::boolean(28, true));                     // NULL in the client info
    if (const Option* const option = findOption(asked, 30)) {         // a PREPARE opens no transaction
        options.push_back(Option::boolean(30, option->number != 0));
    }
    if (const Option* const option = findOption(asked, 53)) {
        const std::int64_t known = option->number | feature::sessionContextOnSecondary;
        options.push_back(Option::integer(53, static_cast<std::int32_t>(known & (kFeatures | settings.features))));
    }
    options.push_back(Option::boolean(24, true));  // internal tables, also as parameters
    options.push_back(Option::boolean(31, true));  // fast data access, without which there are none
    options.push_back(Option::boolean(39, true));  // X/Open XA
    if (!settings.databaseName.empty()) {
        options.push_back(Option::string(11, "TST"));
        options.push_back(Option::string(45, settings.databaseName));
    }
    if (isDistributed) {
        // Distribution, its mode and version, and topologies in any reply: each as asked. Then split batches.
        std::ranges::copy_if(asked, std::back_inserter(options), [](const Option& one) {
            return one.id == 5 || one.id == 15 || one.id == 17 || one.id == 35;
        });
        options.push_back(Option::boolean(18, true));
    }
    for (const Option& option : settings.connectOptions) {
        setOption(options, option);
    }
    for (const std::uint8_t id : settings.omittedConnectOptions) {
        std::erase_if(options, [id](const Option& option) { return option.id == id; });
    }
    return options;
}

}  // namespace

Reply Logon::locateDatabase(const Request& request, Findings& findings) const {
    const Options asked = request.options(PartKind::DbConnectInfo);
    const Option* const name = findOption(asked, redirection::database);
    if (name == nullptr) {
        findings.add(at::firstPart, "the database's name", "missing", "option 1 of DBCONNECTINFO");
    }
    if (name == nullptr || (!m_settings.databaseName.empty() && name->text != m_settings.databaseName)) {
        return Reply::error({kGeneralError, "there is no such database"});
    }
    return {{ReplyPart::options(PartKind::DbConnectInfo, {Option::boolean(redirection::isHere, true)})}};
}

Reply Logon::authenticate(const Request& request, Findings& findings) {
    if (findings.areWanted()) {
        checkAuthenticateRequest(request, m_settings, findings);
    }
    if (m_refused) {
        findings.add(at::messageType, "message type", "AUTHENTICATE", "the connection's end after a refused logon");
        return refuse();
    }
    m_attempt.reset();
    const Message message = readMessage(request, findings);
    const std::vector<Offer> offers = readOffers(message, findings);
    for (const Offer& offer : offers) {
        if (isToken(offer.method)) {
            m_shared.journal.noteSecret(request.connection, offer.data);
        }
    }
    for (const Offer& offer : offers) {
        Attempt attempt{message.parameters.front(), offer.method, {}};
        if (const std::optional<Bytes> answer = answerOffer(attempt, offer.data)) {
            m_attempt = std::move(attempt);
            return {{ReplyPart::authentication({offer.method, *answer})}};
        }
    }
    return refuse();
}

std::optional<Bytes> Logon::answerOffer(Attempt& attempt, const Bytes& offer) const {
    if (attempt.method == kSessionCookie) {
        return takeCookie(attempt, offer);
    }
    if (isToken(attempt.method)) {
        return takeToken(attempt, offer);
    }
    if (attempt.method == kX509) {
        return challengeForCertificate(attempt);
    }
    // A name that nobody has is challenged like a user with the usual methods, and refused only at the end.
    const User* const user = findUser(attempt.user);
    if (user != nullptr ? !user->mayUse(attempt.method) : !isScram(attempt.method)) {
        return std::nullopt;
    }
    return attempt.method == kLdap ? challengeForLdap(attempt, offer) : challengeForScram(attempt, offer);
}

std::optional<Bytes> Logon::takeCookie(const Attempt& attempt, const Bytes& cookie) const {
    const bool isValid = m_shared.landscape->cookies.use([&](const auto& cookies) {
        return cookies.contains({attempt.user, cookie});
    });
    return isValid ? std::optional(Bytes()) : std::nullopt;
}

std::optional<Bytes> Logon::takeToken(Attempt& attempt, const Bytes& token) const {
    const User* const user = findBearer(m_settings, attempt.method, token);
    if (user == nullptr || !attempt.user.empty()) {
        return std::nullopt;
    }
    attempt.user = user->name;
    return onWire(user->name);
}

std::optional<Bytes> Logon::challengeForCertificate(Attempt& attempt) const {
    if (std::ranges::none_of(m_settings.users, [](const User& user) { return user.mayUse(kX509); })) {
        return std::nullopt;
    }
    attempt.challenges.server = m_settings.fixed.serverChallenge.value_or(randomBytes(kCertificateNonceSize));
    return attempt.challenges.server;
}

Bytes Logon::challengeForLdap(Attempt& attempt, const Bytes& offer) const {
    attempt.challenges.client = decodeParameters(offer).value_or(Parameters()).at(0);
    attempt.challenges.server = m_settings.fixed.serverChallenge.value_or(randomBytes(kServerChallengeSize));
    return encodeParameters({attempt.challenges.client, attempt.challenges.server, ldapPublicKey(), "\1"});
}

Bytes Logon::challengeForScram(Attempt& attempt, const Bytes& offer) const {
    const FixedValues& fixed = m_settings.fixed;
    attempt.challenges = {fixed.salt.value_or(randomBytes(kSaltSize)),
                          fixed.serverChallenge.value_or(randomBytes(kServerChallengeSize)), offer};
    Parameters fields{attempt.challenges.salt, attempt.challenges.server};
    if (attempt.method == kScramPbkdf2Sha256) {
        fields.push_back(bigEndian(m_settings.iterations));
    }
    return encodeParameters(fields);
}

Reply Logon::connect(const Request& request, Findings& findings) {
    if (findings.areWanted()) {
        checkConnectRequest(request, m_settings, findings);
    }
    const std::optional<Attempt> attempt = std::exchange(m_attempt, std::nullopt);
    if (!attempt) {
        findings.add(at::messageType, "message type", "CONNECT", "AUTHENTICATE first");
        return refuse();
    }
    const std::optional<Parameters> proof =
        readProof(readMessage(request, findings), attempt->user, attempt->method, findings);
    std::optional<Admission> admission = proof ? judge(*attempt, *proof, request.connection) : std::nullopt;
    return admission ? accept(attempt->method, std::move(*admission), request) : refuse();
}

std::optional<Logon::Admission> Logon::judge(const Attempt& attempt, const Parameters& proof, std::size_t connection) {
    if (isScram(attempt.method)) {
        return judgeScram(attempt, proof[0]);
    }
    if (attempt.method == kX509) {
        return judgeCertificate(attempt, proof);
    }
    if (attempt.method == kLdap) {
        const std::optional<Bytes> password = decryptLdapPassword(proof[0], proof[1], attempt.challenges.server);
        if (password) {
            m_shared.journal.noteSecret(connection, *password);
        }
        if (password != onWire(findUser(attempt.user)->password)) {  // only a known user is challenged for LDAP
            return std::nullopt;
        }
    }
    return Admission{attempt.user};  // a cookie or token has been judged in the first round
}

std::optional<Logon::Admission> Logon::judgeCertificate(const Attempt& attempt, const Parameters& proof) const {
    Bytes signedData = proof[0];
    for (const Bytes& issuer : decodeParameters(proof[1]).value_or(Parameters())) {
        signedData += issuer;
    }
    signedData += attempt.challenges.server;
    const User* const user = findBearer(m_settings, kX509, proof[0]);
    if (user == nullptr || !isSignedBy(proof[0], signedData, proof[2])) {
        return std::nullopt;
    }
    return Admission{user->name, {onWire(user->name)}};
}

std::optional<Logon::Admission> Logon::judgeScram(const Attempt& attempt, const Bytes& proof) const {
    const User* const user = findUser(attempt.user);
    if (user == nullptr) {
        return std::nullopt;
    }
    const bool usesPbkdf2 = attempt.method == kScramPbkdf2Sha256;
    const Verifier verifier(onWire(user->password), attempt.challenges.salt,
                            usesPbkdf2 ? std::optional(m_settings.iterations) : std::nullopt);
    if (!verifier.accepts(proof, attempt.challenges)) {
        return std::nullopt;
    }
    return Admission{user->name, usesPbkdf2 ? Parameters{verifier.serverProof(attempt.challenges)} : Parameters()};
}

bool Logon::hasShownCookie() const {
    return m_attempt && m_attempt->method == kSessionCookie;
}

Reply Logon::accept(const std::string& method, Admission admission, const Request& request) {
    const FixedValues& fixed = m_settings.fixed;
    const std::vector<Node> nodes = m_shared.landscape->nodes.copy();
    SessionRecord& session = m_session.emplace(SessionRecord{admission.user,
                                                             method,
                                                             fixed.sessionId.value_or(randomId<std::int64_t>()),
                                                             fixed.connectionId.value_or(randomId<std::int32_t>()),
                                                             {}});
    session.connectOptions =
        connectOptions(session, request.options(PartKind::ConnectOptions), m_settings, !nodes.empty());
    session.sessionContext = request.options(PartKind::SessionContext);
    if (const RequestPart* const id = request.find(PartKind::ClientId)) {
        session.clientId = id->data;
    }
    Parameters& lastWords = admission.lastWords;
    if (m_settings.givesCookies && method != kSessionCookie) {
        giveCookie(session, m_shared);
        lastWords.push_back(session.cookie);
    }

    // The token methods send the cookie bare.
    const Bytes data = isToken(method) ? session.cookie : lastWords.empty() ? Bytes() : encodeParameters(lastWords);
    Reply reply{{ReplyPart::authentication({method, data}),
                 ReplyPart::options(PartKind::ConnectOptions, session.connectOptions)},
                SegmentKind::Reply,
                FunctionCode::Connect,
                session.sessionId};
    if (!nodes.empty()) {
        reply.parts.push_back(topology(nodes, m_shared.port));
    }
    if (session.has(feature::reattach)) {
        session.reattachToken = randomBytes(kReattachTokenSize);
        reply.parts.push_back(ReplyPart::options(PartKind::SessionReattach,
                                                 {Option::binary(reattachOption::token, session.reattachToken)}));
    }
    return reply;
}

Reply Logon::refuse() {
    m_refused = true;
    return Reply::error({10, "authentication failed"});
}

const User* Logon::findUser(const std::string& name) const {
    const auto& users = m_settings.users;
    const auto found = std::find_if(users.begin(), users.end(), [&](const User& user) { return user.name == name; });
    return found == users.end() ? nullptr : &*found;
}

const User* findBearer(const Settings& settings, const std::string& method, const Bytes& credential) {
    const auto found = std::ranges::find_if(settings.users, [&](const User& user) {
        return user.mayUse(method) &&
               credential == (method == kX509 ? firstCertificateOf(user.certificate) : user.token);
    });
    return credential.empty() || found == settings.users.end() ? nullptr : &*found;
}

void giveCookie(SessionRecord& session, const Shared& shared) {
    session.cookie = shared.settings.fixed.cookie.value_or(toHex(randomBytes(kCookieSize / 2)));
    shared.landscape->cookies.use(
        [&](auto& cookies) { cookies.emplace(session.user, session.cookie + session.clientId); });
}

}  // namespace testserver
