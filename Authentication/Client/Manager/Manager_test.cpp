// Whole logons against a peer that shares no code with the client: it has its own codec and computes with OpenSSL.
#include "Authentication/Client/Manager/Manager.hpp"

#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <functional>
#include <string>
#include <vector>

#include "Authentication/Client/Manager/MethodExternalBase.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Primitive/EntropyPool.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "testing/expect_error.hpp"
#include "testing/printed.hpp"
#include "testing/process_end.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/skip.hpp"
#include "testing/wipe_checking_allocator.hpp"
#include "zemt/stdexcept.hpp"

namespace Authentication::Client {
namespace {

using testing::_;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::messageOf;
using testing::Not;
using testing::SizeIs;
using Bytes = std::string;
using Fields = std::vector<Bytes>;
using enum EvalStatus;

const Bytes scram = "SCRAMSHA256";
const Bytes pbkdf2 = "SCRAMPBKDF2SHA256";
const Bytes password = "Geheim \xC3\xA4 pass\xED\xA0\xBD\xED\xB8\x80";
const Bytes cookie = "Keks42-0123456789abcdefghijklmno";

// ---- The peer

/// No field of these tests reaches 246 bytes.
Bytes join(const Fields& fields) {
    Bytes message{static_cast<char>(fields.size()), '\0'};
    for (const Bytes& field : fields) {
        message += static_cast<char>(field.size()) + field;
    }
    return message;
}

Fields split(const Bytes& message) {
    Fields fields;
    for (std::size_t at = 2; at < message.size(); at += 1 + fields.back().size()) {
        fields.push_back(message.substr(at + 1, static_cast<unsigned char>(message[at])));
    }
    EXPECT_EQ(join(fields), message);
    return fields;
}

Bytes bigEndian(std::uint32_t n) {
    return {static_cast<char>(n >> 24), static_cast<char>(n >> 16), static_cast<char>(n >> 8), static_cast<char>(n)};
}

unsigned char* raw(const Bytes& bytes) {
    return reinterpret_cast<unsigned char*>(const_cast<char*>(bytes.data()));
}

Bytes sha256(const Bytes& message) {
    Bytes digest(32, '\0');
    EVP_Digest(message.data(), message.size(), raw(digest), nullptr, EVP_sha256(), nullptr);
    return digest;
}

Bytes hmac(const Bytes& key, const Bytes& message) {
    Bytes digest(32, '\0');
    HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), raw(message), message.size(), raw(digest), nullptr);
    return digest;
}

struct Peer {
    static constexpr int iterations = 15000;
    static inline const Bytes salt = "sixteen bytes!!!";
    static inline const Bytes serverChallenge = Bytes(48, 'S');

    explicit Peer(Bytes name) : method(std::move(name)) {}

    Bytes saltedPassword() const {
        static const Bytes derived = [] {
            Bytes key(32, '\0');
            PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()), raw(salt), 16, iterations,
                              EVP_sha256(), 32, raw(key));
            return key;
        }();
        return method == pbkdf2 ? derived : hmac(password, salt);
    }

    /// The reply to the first request.
    Bytes challenge(const Bytes& request) {
        const Fields offer = split(request);
        clientChallenge = *(std::find(offer.begin(), offer.end(), method) + 1);
        return join({method, method == pbkdf2 ? join({salt, serverChallenge, bigEndian(iterations)})
                                              : join({salt, serverChallenge})});
    }

    /// Checks the CONNECT request with the stored key alone, as a server does.
    bool accepts(const Bytes& request) const {
        const Fields fields = split(request);
        EXPECT_THAT(fields, ElementsAre("USER", method, _));
        const Fields proof = split(fields.at(2));
        EXPECT_THAT(proof, ElementsAre(SizeIs(32)));

        const Bytes storedKey = sha256(sha256(saltedPassword()));
        Bytes clientKey = hmac(storedKey, salt + serverChallenge + clientChallenge);
        for (std::size_t i = 0; i < clientKey.size(); ++i) {
            clientKey[i] = static_cast<char>(clientKey[i] ^ proof.at(0).at(i));
        }
        return sha256(clientKey) == storedKey;
    }

    Bytes proof() const { return hmac(hmac(saltedPassword(), salt), clientChallenge + salt + serverChallenge); }

    /// The reply to the CONNECT request.
    Bytes completion() const { return join({method, method == pbkdf2 ? join({proof(), cookie}) : join({cookie})}); }

    Bytes method;
    Bytes clientChallenge;
};

// ---- The client

/// A method that plays back a script and takes every reply that starts with its name.
struct ScriptedMethod : Method {
    struct Step {
        EvalStatus status;
        Bytes output;  ///< With the status Error, the error text.
    };

    ScriptedMethod(zemtc::allocator& allocator, const char* name, std::vector<Step> steps)
        : Method(allocator, MethodType::JWT, name), script(std::move(steps)) {}

    bool isApplicableToken(const CodecParameters& reply) const override { return reply[0].view() == getName(); }
    bool isAuthenticated() const override { return false; }
    bool verifyTicketPrefix() const override { return hasTicket; }
    void getError(zemtc::string& text) const override { text = script.at(done - 1).output.c_str(); }

    bool evaluate(const CodecParameters&, Crypto::ReferenceBuffer& output, EvalStatus& status) override {
        const Step& step = script.at(done++);
        output = Crypto::ReferenceBuffer(step.output.data(), step.output.size());
        status = step.status;
        return status != Error;
    }

    std::vector<Step> script;
    std::size_t done = 0;
    bool hasTicket = true;
};

struct Logon : Manager::Initiator {
    explicit Logon(zemtc::allocator& allocator = zemtc::allocator::global_allocator()) : Initiator(allocator) {}

    /// Prepares a password logon and answers its first request.
    Bytes begin(const Bytes& secret = password, const Configuration* configuration = nullptr) {
        setLogonName("USER");
        EXPECT_TRUE(initialize(true, configuration));
        EXPECT_EQ(setPlainVerifier(secret.data(), secret.size()), !secret.empty());
        EXPECT_TRUE(step());
        EXPECT_EQ(status, Continue);
        return request();
    }

    /// Runs a password logon up to the CONNECT request.
    Peer connect(const Bytes& method) {
        Peer peer(method);
        EXPECT_TRUE(step(peer.challenge(begin())));
        EXPECT_EQ(status, Final);
        return peer;
    }

    ScriptedMethod& add(const char* name, std::vector<ScriptedMethod::Step> script) {
        m_methods.push_back(zemtc::make_shared<Method, ScriptedMethod>(m_allocator, m_allocator, name, script));
        m_state = State::Initialized;
        return static_cast<ScriptedMethod&>(*m_methods.back());
    }

    bool step(const Bytes& reply = {}) { return evaluate(reply.data(), reply.size(), output, outputLength, status); }
    Bytes request() const { return {static_cast<const char*>(output), outputLength}; }

    std::string error() const {
        zemtc::string text("old", m_allocator);
        getError(text);
        return std::string(text.view());
    }

    void expectFailure(const Bytes& reply, const std::string& text) {
        EXPECT_FALSE(step(reply)) << text;
        EXPECT_EQ(status, Error) << text;
        EXPECT_EQ(error(), text);
        EXPECT_FALSE(isAuthenticated()) << text;
        EXPECT_EQ(getSessionCookieStr(), nullptr) << text;
    }

    const void* output = nullptr;
    std::size_t outputLength = 0;
    EvalStatus status = Initial;
};

// ---- Password logons

TEST(PasswordLogon, OffersAllThreeMethodsWithFreshChallenges) {
    const Fields first = split(Logon().begin());
    const Fields second = split(Logon().begin());
    ASSERT_THAT(first, ElementsAre("USER", "LDAP", _, pbkdf2, SizeIs(64), scram, SizeIs(64)));
    EXPECT_THAT(split(first[2]), ElementsAre(SizeIs(64), Bytes("\1\0\0\0\0\0\0\0", 8)));
    EXPECT_NE(first[4], first[6]);
    EXPECT_NE(first[4], second[4]);
    EXPECT_NE(first[2], second[2]);
}

TEST(PasswordLogon, SucceedsWithEitherMethodAndLeaksNoSecret) {
    for (const auto& [method, type] : {std::pair{scram, MethodType::Password}, {pbkdf2, MethodType::PBKDF2}}) {
        testing::RecordedTopics trace{&TRACE_AUTHENTICATION, &TRACE_AUTHENTICATION_CODEC, &TRACE_CRYPTO};
        testing::WipeCheckingAllocator allocator;
        Fields secrets;
        {
            Logon logon(allocator);
            EXPECT_STREQ(logon.getActualAuthMethodName(), "");
            const Peer peer = logon.connect(method);
            EXPECT_TRUE(peer.accepts(logon.request()));
            EXPECT_FALSE(logon.isAuthenticated());
            const Bytes clientProof = split(split(logon.request())[2])[0];

            EXPECT_TRUE(logon.step(peer.completion()));
            EXPECT_EQ(logon.status, Complete);
            EXPECT_TRUE(logon.isAuthenticated());
            EXPECT_EQ(logon.getActualAuthMethodType(), type);
            EXPECT_EQ(logon.getActualAuthMethodName(), method);
            EXPECT_EQ(logon.getSessionCookieStr(), cookie);
            EXPECT_EQ(logon.error(), "");
            secrets = {password, peer.saltedPassword(), sha256(peer.saltedPassword()), clientProof, peer.proof()};
        }

        const std::string lines = trace.take();
        EXPECT_THAT(lines, HasSubstr("Set session cookie: [SESSION COOKIE]\n"));
        for (const Bytes& secret : secrets) {
            EXPECT_FALSE(allocator.holds(secret));
        }
        secrets.push_back(cookie);
        for (const Bytes& secret : secrets) {
            EXPECT_THAT(lines, Not(HasSubstr(secret.substr(0, 6))));
            EXPECT_THAT(lines, Not(HasSubstr(testing::printed(Crypto::ReferenceBuffer(secret.data(), 6)))));
        }
    }
}

TEST(PasswordLogon, ThePeerRefusesAWrongPassword) {
    Peer peer(scram);
    Logon logon;
    EXPECT_TRUE(logon.step(peer.challenge(logon.begin("wrong"))));
    EXPECT_FALSE(peer.accepts(logon.request()));
}

TEST(PasswordLogon, RefusesABadChallenge) {
    const Bytes salt = Peer::salt;
    const auto withCount = [&](const Bytes& count) { return join({pbkdf2, join({salt, "c", count})}); };
    const std::pair<Bytes, const char*> rows[] = {
        {withCount(bigEndian(14999)), "PBKDF2: Number of iterations is too small"},
        {withCount(bigEndian(10'000'001)), "PBKDF2: Number of iterations is too large"},
        {withCount(bigEndian(0xFFFFFFFF)), "PBKDF2: Number of iterations is too large"},
        {withCount("123"), "PBKDF2: Unexpected binary size for the number of iterations"},
        {withCount("12345"), "PBKDF2: Unexpected binary size for the number of iterations"},
        {join({pbkdf2, join({salt.substr(1), "c", ""})}), "PBKDF2: Salt length is too small"},
        {join({pbkdf2, join({salt, "c"})}), "PBKDF2: Unexpected count of embedded parameters"},
        {join({scram, join({salt})}), "PWD: Unexpected count of embedded parameters"},
        {join({scram, join({salt, "c", "more"})}), "PWD: Unexpected count of embedded parameters"},
        {join({scram, join({salt, "c"}) + "?"}), "PWD: Could not read embedded parameters"},
        {join({scram, ""}), "PWD: Could not read embedded parameters"},
        {join({scram, "cut"}).substr(0, 16), "Could not parse input parameters"},
    };
    for (const auto& [reply, text] : rows) {
        Logon logon;
        const Bytes offer = logon.begin();
        logon.expectFailure(reply, text);
        EXPECT_EQ(logon.getActualAuthMethodType(), MethodType::None);
        EXPECT_EQ(logon.request(), offer);
    }

    Logon logon;
    logon.begin();
    EXPECT_EQ(messageOf<zemtc::runtime_error>([&] {
                  logon.step(join({pbkdf2, join({salt + "!", "c", bigEndian(15000)})}));
              }),
              "SaltLength must be 16 but is 17");
}

TEST(PasswordLogon, RefusesAFalseServer) {
    const auto oneBitOff = [](Bytes proof) {
        proof.back() ^= 1;
        return join({proof, cookie});
    };
    const auto oneByteShort = [](Bytes proof) { return join({proof.substr(0, 31), cookie}); };
    const auto emptyProof = [](Bytes) { return join({"", cookie}); };
    const auto nothing = [](Bytes) { return Bytes(); };
    const std::pair<std::function<Bytes(Bytes)>, const char*> rows[] = {
        {oneBitOff, "Client nonce does not match"},
        {oneByteShort, "Client nonce does not match"},
        {emptyProof, "Client nonce does not match"},
        {nothing, "Could not read embedded parameters"},
    };
    for (const auto& [forge, text] : rows) {
        Logon logon;
        const Peer peer = logon.connect(pbkdf2);
        const std::string error = std::string("PBKDF2: ") + text;
        logon.expectFailure(join({pbkdf2, forge(peer.proof())}), error);
        logon.expectFailure(peer.completion(), error + "\nPBKDF2: Invalid state");  // no second guess
    }
}

TEST(PasswordLogon, RefusesTheProofOfAnEarlierLogon) {
    const Bytes recorded = Logon().connect(pbkdf2).completion();
    Logon logon;
    logon.connect(pbkdf2);
    logon.expectFailure(recorded, "PBKDF2: Client nonce does not match");
}

TEST(PasswordLogon, AServerThatSwitchesMethodsInPlaceOfItsProofShows) {
    Logon logon;
    logon.connect(pbkdf2);
    EXPECT_TRUE(logon.step(join({scram, join({"salt", "challenge"})})));
    EXPECT_EQ(logon.getActualAuthMethodType(), MethodType::Password);
    EXPECT_FALSE(logon.isAuthenticated());
}

TEST(PasswordLogon, IgnoresAReplyForNoOfferedMethod) {
    Configuration configuration(zemtc::allocator::global_allocator());
    configuration.setAuthenticationMethods("pbkdf2");
    Logon logon;
    EXPECT_THAT(split(logon.begin(password, &configuration)), ElementsAre("USER", pbkdf2, _));

    const Bytes challenge = join({Peer::salt, "c"});
    for (const Fields& reply : {Fields{scram, challenge}, {pbkdf2 + "X", challenge}, {pbkdf2}, {pbkdf2, "", ""}}) {
        EXPECT_FALSE(logon.step(join(reply)));
        EXPECT_EQ(logon.status, Continue);
        EXPECT_EQ(logon.error(), "");
    }
}

TEST(PasswordLogon, KeepsOnlyACookieOfOneToSixtyFourBytes) {
    const Bytes longest(64, 'c');
    const std::pair<Bytes, const char*> rows[] = {
        {join({longest, "more"}), longest.c_str()},
        {join({longest + "c"}), nullptr},
        {join({""}), nullptr},
        {"", nullptr},
        {"damaged", nullptr},
    };
    for (const auto& [completion, kept] : rows) {
        Logon logon;
        logon.connect(scram);
        EXPECT_TRUE(logon.step(join({scram, completion})));
        EXPECT_TRUE(logon.isAuthenticated());
        EXPECT_STREQ(logon.getSessionCookieStr(), kept);
    }

    Logon logon;
    const Peer peer = logon.connect(pbkdf2);
    EXPECT_TRUE(logon.step(join({pbkdf2, join({peer.proof()})})));
    EXPECT_EQ(logon.getSessionCookieStr(), nullptr);
}

TEST(PasswordLogon, AsksOnceForAMissingPassword) {
    for (const bool supplied : {true, false}) {
        Peer peer(scram);
        Logon logon;
        const Bytes reply = peer.challenge(logon.begin(""));
        EXPECT_TRUE(logon.step(reply));
        EXPECT_EQ(logon.status, VerifierRequest);
        if (supplied) {
            EXPECT_TRUE(logon.setPlainVerifier(password.c_str()));
            EXPECT_TRUE(logon.step(reply));
            EXPECT_TRUE(peer.accepts(logon.request()));
        } else {
            logon.expectFailure(reply, "PWD: Empty password is not supported");
        }
    }
}

TEST(PasswordLogon, AMethodChecksTheReplyItself) {
    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    for (const auto& [count, text] :
         {std::pair{3, "PWD: Unexpected count of parameters"}, {2, "PWD: Method name does not match"}}) {
        const auto method = Method::createInitiator(MethodType::Password, "USER", allocator);
        const CodecParameters reply(count, allocator);
        Crypto::ReferenceBuffer output;
        EvalStatus status = Initial;
        method->setPlainVerifier("p", 1);
        EXPECT_TRUE(method->evaluate(CodecParameters(allocator), output, status));
        EXPECT_FALSE(method->evaluate(reply, output, status));
        EXPECT_EQ(output.get(), nullptr);
        zemtc::string error(allocator);
        method->getError(error);
        EXPECT_EQ(error.view(), text);
    }
}

TEST(PasswordLogon, PassesOnEveryLackOfMemory) {
    testing::failEachAllocation([](zemtc::allocator& allocator) {
        Logon logon(allocator);
        EXPECT_TRUE(logon.step(logon.connect(scram).completion()));
    });
}

/// Constructed before all other static objects, so its action runs when they have been destroyed.
struct AtTheVeryEnd {
    ~AtTheVeryEnd() {
        if (action != nullptr) {
            action();
        }
    }

    void (*action)() = nullptr;
};
[[gnu::init_priority(101)]] AtTheVeryEnd g_atTheVeryEnd;

/// Uses every process-wide object of the logon and prints the trace. The test's own constants may be gone by now.
void useProcessWideObjects() {
    testing::RecordedTopics trace{&TRACE_AUTHENTICATION, &TRACE_AUTHENTICATION_CODEC, &TRACE_CRYPTO};
    Logon logon;
    logon.begin("password");
    logon.step(join({"SCRAMPBKDF2SHA256", join({Bytes(16, 's'), "c", bigEndian(15000)})}));
    char seed[20];
    const bool poolWorks = Crypto::Primitive::EntropyPool::getInstance().read(seed, sizeof(seed));
    const bool topicsRegistered = DiagnoseClient::DiagTopic::findByKey("Crypto") == &TRACE_CRYPTO &&
                                  DiagnoseClient::DiagTopic::findByKey("Authentication") == &TRACE_AUTHENTICATION;
    std::fprintf(stderr, "%send: %s %d %d", trace.take().c_str(), getEvalStatusText(logon.status), poolWorks,
                 topicsRegistered);
}

TEST(PasswordLogon, StillWorksWhileTheProcessExits) {
    const testing::ProcessEnd end = testing::runInChildProcess([] {
        useProcessWideObjects();
        g_atTheVeryEnd.action = [] {
            std::fputs("<exiting>", stderr);
            useProcessWideObjects();
            ::_exit(0);
        };
        std::exit(1);
    });
    ASSERT_TRUE(end.signal == 0 && end.exitCode == 0) << end.output;
    EXPECT_THAT(end.output, testing::MatchesRegex(".*<exiting>.*PBKDF2.*end: Final 1 1"));
}

// ---- Tokens and cookies

const Bytes token = "eyJhbGciOiJub25lIn0.GeheimesZeichen.";

/// Prepares a logon without a name, and returns its first request.
Fields offerOf(Logon& logon, const Bytes& secret) {
    EXPECT_TRUE(logon.initialize(true, nullptr));
    EXPECT_TRUE(logon.setPlainVerifier(secret.data(), secret.size()));
    return logon.step() ? split(logon.request()) : Fields();
}

TEST(TokenLogon, OffersATokenOnlyUnderTheMethodOfItsPrefix) {
    const std::pair<Bytes, Fields> rows[] = {
        {token, {"", "JWT", token}}, {"<", {"", "SAML", "<"}}, {"e", {}}, {"Eyes", {}}, {password, {}}};
    const char* const builtIn = MethodOrvikLogon::exchangeTicketPrefix("");
    for (const auto& [secret, offer] : rows) {
        Logon logon;
        EXPECT_EQ(offerOf(logon, secret), offer);
        for (const char* const name : {"OrvikLogon", "X509", "LDAP", "jwt", offer.empty() ? "JWT" : "GSS"}) {
            EXPECT_FALSE(logon.step(join({name, "USER"}))) << name;
        }
    }
    MethodOrvikLogon::exchangeTicketPrefix(builtIn);
}

TEST(TokenLogon, GoesOnWithoutAUserAndLeavesNoToken) {
    for (const Bytes& user : Fields{"ANN", ""}) {
        testing::WipeCheckingAllocator allocator;
        {
            Logon logon(allocator);
            offerOf(logon, token);
            EXPECT_TRUE(logon.step(join({"JWT", user})));
            EXPECT_THAT(split(logon.request()), ElementsAre(user, "JWT", ""));
            EXPECT_EQ(logon.isAuthenticated(), !user.empty());

            EXPECT_TRUE(logon.step(join({"JWT", cookie})));
            EXPECT_EQ(logon.status, Final);
            EXPECT_TRUE(logon.isAuthenticated());
            EXPECT_EQ(logon.getSessionCookieStr(), cookie);
        }
        EXPECT_FALSE(allocator.holds("GeheimesZeichen"));
    }
}

TEST(TokenLogon, FailsWithANameOrWithATokenThatIsTooLong) {
    Logon named;
    named.setLogonName("USER");
    named.initializeWithMethod(MethodType::JWT);
    named.setPlainVerifier(token.data(), token.size());
    const std::string text = "JWT: Invalid state; username should be empty";
    named.expectFailure("", text);
    named.expectFailure("", text + "\nJWT: Invalid state; can't continue in error state");

    Logon logon;
    offerOf(logon, Bytes(65'536, '<'));
    EXPECT_EQ(logon.error(),
              "X.509: No key store or PEM provided\nSAML: Error writing the output for the initial AUTH request");
}

TEST(CookieLogon, NeedsANameAndReadsNoReply) {
    Logon logon;
    logon.setLogonName("USER");
    logon.initializeWithMethod(MethodType::SessionCookie);
    logon.setPlainVerifier(cookie.data(), cookie.size());
    EXPECT_TRUE(logon.step());
    EXPECT_THAT(split(logon.request()), ElementsAre("USER", "SessionCookie", cookie));
    EXPECT_TRUE(logon.step(join({"SessionCookie", "anything"})));
    EXPECT_THAT(split(logon.request()), ElementsAre("USER", "SessionCookie", ""));
    EXPECT_TRUE(logon.isAuthenticated());

    Logon nameless;
    nameless.initializeWithMethod(MethodType::SessionCookie);
    nameless.expectFailure("", "");
}

// ---- The manager

TEST(Manager, AMethodThatWasNotOfferedGetsNoReply) {
    const std::vector<ScriptedMethod::Step> sendsThePassword = {{Final, join({"JWT", password})}};
    Logon logon;
    logon.add("JWT", sendsThePassword).hasTicket = false;
    logon.add("SAML", {{Error, "SAML: no assertion"}, sendsThePassword[0]});
    logon.add("GSS", {{Continue, "unreadable"}, sendsThePassword[0]});
    logon.add("X509", {{Continue, join({"X509", "hello"})}});
    EXPECT_TRUE(logon.step());
    EXPECT_EQ(logon.status, Continue);

    for (const char* name : {"JWT", "SAML", "GSS"}) {
        EXPECT_FALSE(logon.step(join({name, ""})));
        EXPECT_THAT(split(logon.request()), ElementsAre("", "X509", "hello"));
    }
}

TEST(Manager, FailsWithAllTextsWhenNoMethodHasAnOffer) {
    Logon logon;
    logon.add("A", {{Error, "first"}});
    logon.add("B", {{Error, ""}});
    logon.add("C", {{Error, "second"}});
    logon.expectFailure("", "first\nsecond");
}

TEST(Manager, FollowsAMethodThroughFurtherRounds) {
    Logon logon;
    logon.add("A", {{Continue, join({"A", "1"})}, {Continue, join({"A", "2"})}, {Final, ""}}).setLogonName("LEARNED");
    EXPECT_TRUE(logon.step());
    EXPECT_TRUE(logon.step(join({"A"})));
    EXPECT_EQ(logon.getLogonName().view(), "");
    EXPECT_TRUE(logon.step(join({"A"})));
    EXPECT_EQ(logon.status, Final);
    EXPECT_EQ(logon.getLogonName().view(), "LEARNED");
    EXPECT_THAT(split(logon.request()), ElementsAre("", "A", "2"));  // an empty output repeats the last message
}

TEST(Manager, SelectsNoMethodWhoseOutputCannotBeSent) {
    const std::pair<Bytes, const char*> rows[] = {
        {"unreadable", "Could not parse output parameters"},
        {join(Fields(255)), "Error writing outputParameters"},
    };
    for (const auto& [output, text] : rows) {
        Logon logon;
        logon.add("A", {{Continue, join({"A"})}, {Final, output}});
        EXPECT_TRUE(logon.step());
        logon.expectFailure(join({"A"}), text);
        EXPECT_EQ(logon.getActualAuthMethodType(), MethodType::None);
    }
}

TEST(Manager, ARefusedLogonNameKeepsTheVerifierFromAllLaterMethods) {
    Logon logon;
    logon.setLogonName("USER");
    logon.add("A", {}).setLogonName("OTHER");
    const Method& later = logon.add("B", {});
    EXPECT_FALSE(logon.setPlainVerifier("p", 1));
    EXPECT_EQ(later.getLogonName().view(), "");
}

TEST(Manager, ChoosesThePolicyByTheCredentials) {
    using enum AuthenticationPolicy;
    const std::tuple<bool, bool, AuthenticationPolicy> rows[] = {
        {true, true, Automatic}, {true, false, External}, {false, true, External}, {false, false, NoCredentials}};
    for (const auto& [named, verifierGiven, policy] : rows) {
        Logon logon;
        if (named) {
            logon.setLogonName("USER");
        }
        logon.initialize(verifierGiven, nullptr);
        EXPECT_EQ(logon.m_policy, policy);
        EXPECT_EQ(logon.hasMethod(MethodType::PBKDF2), policy == Automatic);
    }
}

TEST(Manager, TriesTheMethodsOfAPolicyInOrder) {
    const auto sequenceOf = [](AuthenticationPolicy policy) {
        std::string names;
        Method::Iter types(zemtc::allocator::global_allocator(), policy);
        while (types.getNext()) {
            names += MethodType_tostring(types.getType()) + std::string(" ");
        }
        EXPECT_FALSE(types.getNext());
        return names;
    };
    const std::string first = testing::onWindows ? "x509 kerberos " : "x509 ";  // only Windows has a provider for it
    EXPECT_EQ(sequenceOf(AuthenticationPolicy::Automatic), "ldap pbkdf2 password ");
    EXPECT_EQ(sequenceOf(AuthenticationPolicy::External), first + "saml orviklogon jwt ");
    EXPECT_EQ(sequenceOf(AuthenticationPolicy::SessionCookie), "sessioncookie ");
    EXPECT_EQ(sequenceOf(AuthenticationPolicy::NoCredentials), first);
}

TEST(Manager, RefusesCallsOutOfTurn) {
    const auto misuse = [](auto action) { return messageOf<zemtc::logic_error>(action); };
    Logon logon;
    EXPECT_FALSE(logon.step());
    EXPECT_EQ(logon.status, Initial);
    EXPECT_EQ(misuse([&] { logon.setLogonName(""); }), "Logon name empty");
    EXPECT_EQ(misuse([&] { logon.getMethods(); }), "Please initialize the manager before getting this value");
    EXPECT_EQ(misuse([&] { logon.setPlainVerifier("p"); }), "Please initialize the manager before setting this value");
    EXPECT_EQ(misuse([&] { logon.initializeWithMethod(MethodType::Password); }),
              "Authentication method type not supported");  // it needs a logon name

    Configuration configuration(zemtc::allocator::global_allocator());
    configuration.setAuthenticationMethods("x509connect");
    logon.setLogonName("USER");
    EXPECT_FALSE(logon.initialize(true, &configuration));

    configuration.setAuthenticationMethods("pbkdf2");
    configuration.setCryptoProviderType(Crypto::Provider::Type::Internal);
    EXPECT_TRUE(logon.initialize(true, &configuration));
    EXPECT_EQ(logon.getMethods()[0]->getProvider()->getType(), Crypto::Provider::Type::Internal);
    EXPECT_EQ(misuse([&] { logon.initialize(true, nullptr); }), "The manager has already been initialized");
}

// ---- The configuration

TEST(Configuration, ReplacesItsMethodsAsAWholeOrNotAtAll) {
    Configuration configuration(zemtc::allocator::global_allocator());
    const auto active = [&] {
        std::vector<int> types;
        for (int type = 0; type <= 11; ++type) {
            if (configuration.isAuthenticationMethodActive(MethodType{type})) {
                types.push_back(type);
            }
        }
        return types;
    };
    configuration.setAuthenticationMethods("PASSWORD,Jwt,jwt");
    EXPECT_THAT(active(), ElementsAre(1, 8));

    for (const auto& [list, name] : {std::pair{"saml, jwt", " jwt"},
                                     {"saml,", ""},
                                     {",saml", ""},
                                     {"saml,,jwt", ""},
                                     {"<none>", "<none>"},
                                     {"$x$", "$x$"}}) {
        EXPECT_EQ(
            messageOf<zemtc::invalid_argument>([&, list = list] { configuration.setAuthenticationMethods(list); }),
            std::string("Unknown authentication method: ") + name +
                " => supported values: password,pbkdf2,ldap,saml,jwt,orviklogon,x509,kerberos,sessioncookie "
                "(spaces are not allowed) e.g. password,saml,jwt");
        EXPECT_THAT(active(), ElementsAre(1, 8));
    }

    configuration.setAuthenticationMethods(nullptr);
    EXPECT_THAT(active(), ElementsAre(1, 2, 3, 4, 5, 6, 8, 9, 10));
}

}  // namespace
}  // namespace Authentication::Client
