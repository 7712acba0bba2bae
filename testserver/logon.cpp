#include "testserver/logon.hpp"

#include <algorithm>
#include <limits>

#include "testserver/logon_checks.hpp"

namespace testserver {
namespace {

constexpr std::size_t kSaltSize = 16;
constexpr std::size_t kServerChallengeSize = 32;
constexpr std::size_t kClientChallengeSize = 64;
constexpr std::size_t kProofSize = 32;
constexpr std::size_t kCookieSize = 32;

/// Positive, and so never 0.
template <class Number>
Number randomId() {
    return (load<Number>(randomBytes(sizeof(Number)), 0) & std::numeric_limits<Number>::max()) | 1;
}

/// The parameters of a request's AUTHENTICATION part, and where they stand. None when it is missing or malformed.
struct Message {
    Parameters parameters;
    std::size_t offset = at::firstPart;
};

Message readMessage(Request const& request, Findings& findings) {
    RequestPart const* const part = request.find(PartKind::Authentication);
    if (part == nullptr) {
        return {};
    }
    std::optional<Parameters> parameters = decodeParameters(part->data);
    if (!parameters) {
        findings.add(part->dataOffset(), "the logon message", "malformed", "one collection of parameters");
    }
    return {std::move(parameters).value_or(Parameters()), part->dataOffset()};
}

/// A password method that the client offers, with its challenge.
using Offer = std::pair<std::string, Bytes>;

std::vector<Offer> readOffers(Message const& message, Findings& findings) {
    Parameters const& parameters = message.parameters;
    if (!parameters.empty() && (parameters.size() < 3 || parameters.size() % 2 == 0)) {
        findings.add(message.offset, "the number of logon parameters", std::to_string(parameters.size()),
                     "one, and two for each method");
        return {};
    }
    std::vector<Offer> offers;
    for (std::size_t index = 1; index < parameters.size(); index += 2) {
        Offer offer{parameters[index], parameters[index + 1]};
        if (offer.first != kScramPbkdf2Sha256 && offer.first != kScramSha256) {
            continue;
        }
        findings.expect(message.offset, "the size of a challenge", std::ssize(offer.second), kClientChallengeSize);
        if (!offers.empty() && (offers.back().first != kScramPbkdf2Sha256 || offer.first != kScramSha256)) {
            findings.add(message.offset, "the order of methods", offers.back().first + ", " + offer.first,
                         std::string(kScramPbkdf2Sha256) + ", " + kScramSha256);
        }
        if (!offers.empty() && offers.back().second == offer.second) {
            findings.add(message.offset, "the second challenge", "the first again", "one of its own");
        }
        offers.push_back(std::move(offer));
    }
    return offers;
}

/// The proof in { user, method, { proof } }.
std::optional<Bytes> readProof(Message const& message, std::string const& user, std::string const& method,
                               Findings& findings) {
    Parameters const& parameters = message.parameters;
    if (parameters.empty() ||
        !findings.expect(message.offset, "the number of logon parameters", std::ssize(parameters), 3)) {
        return std::nullopt;
    }
    if (parameters[0] != user || parameters[1] != method) {
        findings.add(message.offset, "the pair of user and method", "another", user + ", " + method + " as before");
        return std::nullopt;
    }
    std::optional<Parameters> const inner = decodeParameters(parameters[2]);
    if (!inner || inner->size() != 1 || inner->front().size() != kProofSize) {
        findings.add(message.offset, "the proof", "malformed", "a collection of one parameter of 32 bytes");
        return std::nullopt;
    }
    return inner->front();
}

ReplyPart connectOptions(Session const& session, Options const& asked) {
    Options options{Option::integer(1, session.connectionId), Option::boolean(2, true)};
    for (std::uint8_t const dataFormatVersion : {12, 23}) {
        if (Option const* const option = findOption(asked, dataFormatVersion)) {
            options.push_back(Option::integer(dataFormatVersion, static_cast<std::int32_t>(option->number)));
        }
    }
    options.push_back(Option::integer(16, 10));                       // the engine's data format
    options.push_back(Option::string(44, "3.00.000.00.0000000000"));  // its version; clients rely on these widths
    return ReplyPart::options(PartKind::ConnectOptions, options);
}

}  // namespace

Reply Logon::authenticate(Request const& request, Findings& findings) {
    if (findings.areWanted()) {
        checkAuthenticateRequest(request, m_settings, findings);
    }
    if (m_refused) {
        findings.add(at::messageType, "message type", "AUTHENTICATE", "the connection's end after a refused logon");
        return refuse();
    }
    m_attempt.reset();
    Message const message = readMessage(request, findings);
    for (auto const& [method, challenge] : readOffers(message, findings)) {
        std::string const& name = message.parameters.front();
        User const* const user = findUser(name);
        if (user != nullptr && std::count(user->methods.begin(), user->methods.end(), method) == 0) {
            continue;
        }
        FixedValues const& fixed = m_settings.fixed;
        m_attempt = {name,
                     method,
                     {fixed.salt.value_or(randomBytes(kSaltSize)),
                      fixed.serverChallenge.value_or(randomBytes(kServerChallengeSize)), challenge}};
        Parameters inner{m_attempt->challenges.salt, m_attempt->challenges.server};
        if (method == kScramPbkdf2Sha256) {
            inner.push_back(bigEndian(m_settings.iterations));
        }
        return {{ReplyPart::authentication({method, encodeParameters(inner)})}};
    }
    return refuse();
}

Reply Logon::connect(Request const& request, Findings& findings) {
    if (findings.areWanted()) {
        checkConnectRequest(request, m_settings, findings);
    }
    std::optional<Attempt> const attempt = std::exchange(m_attempt, std::nullopt);
    if (!attempt) {
        findings.add(at::messageType, "message type", "CONNECT", "AUTHENTICATE first");
        return refuse();
    }
    std::optional<Bytes> const proof =
        readProof(readMessage(request, findings), attempt->user, attempt->method, findings);
    User const* const user = findUser(attempt->user);
    if (!proof || user == nullptr) {
        return refuse();
    }
    bool const usesPbkdf2 = attempt->method == kScramPbkdf2Sha256;
    Verifier const verifier(user->password, attempt->challenges.salt,
                            usesPbkdf2 ? std::optional(m_settings.iterations) : std::nullopt);
    if (!verifier.accepts(*proof, attempt->challenges)) {
        return refuse();
    }

    m_session = openSession(*attempt);
    Parameters inner;
    if (usesPbkdf2) {
        inner.push_back(verifier.serverProof(attempt->challenges));
    }
    if (!m_session->cookie.empty()) {
        inner.push_back(m_session->cookie);
    }
    return {{ReplyPart::authentication({attempt->method, inner.empty() ? Bytes() : encodeParameters(inner)}),
             connectOptions(*m_session, request.options(PartKind::ConnectOptions))},
            SegmentKind::Reply,
            FunctionCode::Connect,
            m_session->sessionId};
}

Reply Logon::refuse() {
    m_refused = true;
    return Reply::error({10, "authentication failed"});
}

User const* Logon::findUser(std::string const& name) const {
    auto const& users = m_settings.users;
    auto const found = std::find_if(users.begin(), users.end(), [&](User const& user) { return user.name == name; });
    return found == users.end() ? nullptr : &*found;
}

Session Logon::openSession(Attempt const& attempt) const {
    FixedValues const& fixed = m_settings.fixed;
    return {attempt.user, attempt.method, fixed.sessionId.value_or(randomId<std::int64_t>()),
            fixed.connectionId.value_or(randomId<std::int32_t>()),
            m_settings.givesCookies ? fixed.cookie.value_or(toHex(randomBytes(kCookieSize / 2))) : Bytes()};
}

}  // namespace testserver
