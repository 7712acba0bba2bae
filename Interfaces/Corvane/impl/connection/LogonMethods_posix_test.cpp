// The logons by LDAP, certificate, token and cookie, and the user switches by them, against the test server.
#include <future>
#include <set>
#include <sstream>
#include <thread>

#include "Authentication/Client/Manager/MethodExternalBase.hpp"
#include "Authentication/Client/Manager/MethodX509ConnectHelper.hpp"
#include "Authentication/Client/Manager/SigningScheme.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "BasisClient/System/Environment.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Primitive/Base64.hpp"
#include "Crypto/Shared/Provider/Internal/InternalProvider.hpp"
#include "Interfaces/SecureStore/impl/SecureStore.hpp"
#include "testing/certificates.hpp"
#include "testing/connection_fixture.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"
#include "testing/wipe_checking_allocator.hpp"

namespace {

using namespace testserver;
using namespace testing;
using Authentication::Client::MethodOrvikLogon;
using Authentication::Client::MethodX509ConnectHelper;

constexpr auto AUTHENTICATE = MessageType::Authenticate;
constexpr auto CONNECT = MessageType::Connect;
constexpr auto UTF8 = Corvane_StringEncodingType::UTF8;

const std::string PASSWORD = "Directory secret";
const std::string JWT = "eyJhbGciOiJub25lIn0." + std::string(2000, 'j') + ".the-end-of-the-token";
const std::string SAML = "<Assertion id='a secret one'/>";
const std::string TICKET = "ZzTicketOfTheDay";

const TestCertificate& intermediate() {
    static const TestCertificate made({.commonName = "Issuing", .issuer = &testAuthority(), .isAuthority = true});
    return made;
}

/// The certificate of the user whose name is this type of key.
const TestCertificate& certificateOf(const std::string& keyType) {
    static std::map<std::string, TestCertificate> made;
    const CertificatePlan plan{.commonName = keyType, .issuer = &intermediate(), .keyType = keyType};
    return made.try_emplace(keyType, plan).first->second;
}

const std::vector<std::string> KEY_TYPES = {"RSA", "P-256", "P-384", "P-521", "ED25519", "ED448"};

Settings everyMethod(std::int32_t features) {
    Settings settings = quickServer();
    settings.givesCookies = true;
    settings.features = features;
    settings.users.push_back({"LISA", PASSWORD, {kLdap}});
    settings.users.push_back({"JOE", "", {kJwt}, JWT});
    settings.users.push_back({"SAM", "", {kSaml}, SAML});
    settings.users.push_back({"TINA", "", {kLogonTicket}, TICKET});
    for (const std::string& type : KEY_TYPES) {
        settings.users.push_back({type, "", {kX509}, "", certificateOf(type).pem()});
    }
    return settings;
}

struct Credentials {
    std::string user;
    std::string password;
    Properties properties = {};
};

Credentials byCertificate(const std::string& store, const std::string& password = "") {
    return {"", "", {{"authenticationX509", store}, {"authenticationX509Password", password}}};
}

/// A logon of each kind, with the method and the user that it ends with.
struct Kind {
    Credentials credentials;
    std::string method;
    std::string user;
    std::string secret;

    /// What a user switch takes in place of the password. Empty when there is no switch of this kind.
    std::string switchCredential() const {
        if (method == kX509) {
            return credentials.properties.at("authenticationX509");
        }
        return method == kJwt || method == kSaml ? credentials.password : "";
    }
};

std::vector<Kind> everyKind() {
    const TestCertificate& certificate = certificateOf("P-256");
    return {{{"LISA", PASSWORD}, kLdap, "LISA", PASSWORD},
            {{"", JWT}, kJwt, "JOE", "the-end-of-the-token"},
            {{"", SAML}, kSaml, "SAM", "a secret one"},
            {{"", TICKET}, kLogonTicket, "TINA", TICKET},
            {byCertificate(certificate.store()), kX509, "P-256", certificate.keyPem().substr(93, 40)}};
}

class LogonMethods : public ConnectionFixture {
protected:
    explicit LogonMethods(std::int32_t features = 0) : ConnectionFixture(everyMethod(features)) {}
    ~LogonMethods() override { MethodOrvikLogon::exchangeTicketPrefix(m_builtInPrefix); }

    /// Returns "METHOD USER" as the server has it, or the client's error.
    std::string logOn(const Credentials& given) {
        connection.close({});
        const std::size_t connects = server.journal().requests(CONNECT).size();
        const Corvane_Retcode result =
            connect(connection, server.address(), given.properties, given.user.c_str(), given.password.c_str());
        hasSentConnect = server.journal().requests(CONNECT).size() > connects;
        return result == CORVANE_OK ? latestSession() : errorOf(connection);
    }

    /// Loses the session during a request.
    std::string reconnect() {
        server.once(MessageType::Rollback, closesBefore());
        return connection.rollback() != CORVANE_NOT_OK ? latestSession() : errorOf(connection);
    }

    /// The server allows no waiting for a reconnect, so it is the next request that tries again.
    std::string reconnectAfterRefusedCookie(int code) {
        server.once(AUTHENTICATE, failsWith({code, "no such cookie"}));
        reconnect();
        return connection.rollback() != CORVANE_NOT_OK ? latestSession() : errorOf(connection);
    }

    std::string switchTo(const std::string& credential) {
        const Corvane_Retcode result = connection.switchUser("", credential.c_str(), UTF8);
        return result == CORVANE_OK ? server.journal().sessions().back().user : errorOf(connection);
    }

    std::string latestSession() {
        const SessionRecord session = server.journal().sessions().back();
        return session.method + ' ' + session.user;
    }

    /// The fields of the proof in the latest CONNECT.
    Parameters sentProof() {
        const Request request = server.journal().requests(CONNECT).back();
        return decodeParameters(decodeParameters(request.find(PartKind::Authentication)->data).value().at(2)).value();
    }

    bool hasSentConnect = false;
    TemporaryDirectory directory;

private:
    const char* m_builtInPrefix = MethodOrvikLogon::exchangeTicketPrefix("Zz");
};

// ---- Every method

TEST_F(LogonMethods, TheCookieServesTheNextLogonAndWhenItIsRefusedTheFirstCredential) {
    for (const Kind& kind : everyKind()) {
        ASSERT_EQ(logOn(kind.credentials), kind.method + ' ' + kind.user);
        EXPECT_EQ(reconnect(), "SessionCookie " + kind.user);
        for (const int refusal : {10, 1033}) {
            EXPECT_EQ(reconnectAfterRefusedCookie(refusal), kind.method + ' ' + kind.user) << refusal;
            EXPECT_EQ(server.journal().requests(AUTHENTICATE).back().logonName(), kind.credentials.user);
        }
    }
}

TEST_F(LogonMethods, NoTraceShowsASecret) {
    recordTrace("SQL=DEBUG,DISTRIBUTION=DEBUG,PACKET=DEBUG,DEBUG=DEBUG");
    RecordedTopics topics{&TRACE_AUTHENTICATION, &TRACE_AUTHENTICATION_CODEC, &TRACE_CRYPTO};
    for (const Kind& kind : everyKind()) {
        ASSERT_EQ(logOn(kind.credentials), kind.method + ' ' + kind.user);
        const std::string cookie = server.journal().sessions().back().cookie;
        reconnect();
        if (!kind.switchCredential().empty()) {
            ASSERT_EQ(switchTo(kind.switchCredential()), kind.user);
            reconnectAfterRefusedCookie(10);
        }
        const std::string shown = std::exchange(trace, {}) + topics.take();
        for (const std::string& secret : {kind.secret, cookie}) {
            // A packet is dumped in lines of 16 bytes.
            EXPECT_THAT(shown, Not(AnyOf(HasSubstr(secret.substr(0, 8)), HasSubstr(secret.substr(7, 8)))))
                << kind.method;
        }
    }

    // With a mistyped marker a key counts as a file's name, which may be too long for one.
    for (const char* const type : {"P-256", "RSA"}) {
        std::string mistyped = certificateOf(type).keyPem();
        mistyped.erase(mistyped.find(' '), 1);
        for (const char* const provider : {"openssl", "internal"}) {
            Credentials credentials = byCertificate(mistyped, "open sesame");
            credentials.properties.emplace("sslCryptoProvider", provider);
            const std::string error = logOn(credentials);
            EXPECT_THAT(error, HasSubstr("X.509: Could not"));
            EXPECT_THAT(error + std::exchange(trace, {}) + topics.take(),
                        Not(AnyOf(HasSubstr(mistyped.substr(93, 20)), HasSubstr("sesame"))));
        }
    }
}

TEST_F(LogonMethods, FreedMemoryHoldsNoSecret) {
    struct WipeCheckingRuntime : Corvane::ClientRuntime {
        zemtc::allocator& global_allocator() override { return memory; }
        WipeCheckingAllocator memory;
    };
    for (const Kind& kind : everyKind()) {
        WipeCheckingRuntime checked;
        {
            Corvane::Environment own(checked);
            const ConnectionPtr other(own.getConnection());
            const Credentials& given = kind.credentials;
            ASSERT_EQ(connect(*other, server.address(), given.properties, given.user.c_str(), given.password.c_str()),
                      CORVANE_OK);
            ASSERT_TRUE(checked.memory.holds(kind.secret)) << "it is kept for a reconnect";
            if (!kind.switchCredential().empty()) {
                ASSERT_EQ(other->switchUser("", kind.switchCredential().c_str(), UTF8), CORVANE_OK);
            }
        }
        EXPECT_FALSE(checked.memory.holds(kind.secret)) << kind.method;
    }
}

TEST_F(LogonMethods, AFalseServerGetsNothingByAMethodThatWasNotOffered) {
    const std::pair<Credentials, std::set<std::string>> rows[] = {
        {{"DEMO", "eyes only", {{"authenticationMethods", "pbkdf2,password"}}}, {kScramPbkdf2Sha256, kScramSha256}},
        {{"DEMO", "<3 summer"}, {kLdap, kScramPbkdf2Sha256, kScramSha256}},
        {{"", JWT}, {kJwt}},
    };
    for (const auto& [credentials, offered] : rows) {
        for (const char* const name : {kLdap, kScramSha256, kX509, "GSS", kSaml, kLogonTicket, kJwt, kSessionCookie}) {
            if (!offered.contains(name)) {
                server.once(AUTHENTICATE, namesMethod(name));
                EXPECT_THAT(logOn(credentials), StartsWith("-")) << name;
                EXPECT_FALSE(hasSentConnect) << name;
                EXPECT_THAT(server.journal().requests(AUTHENTICATE).back().offeredMethods(),
                            UnorderedElementsAreArray(offered));
            }
        }
    }
    EXPECT_FALSE(server.journal().hasReceived("eyes only") || server.journal().hasReceived("<3 summer"));
}

TEST_F(LogonMethods, TheListOfMethodsKeepsCredentialsBack) {
    const auto only = [](const char* methods) { return Properties{{"authenticationMethods", methods}}; };
    EXPECT_EQ(logOn({"LISA", PASSWORD, only("pbkdf2")}), "10 authentication failed");
    EXPECT_THAT(logOn({"JOE", JWT, only("jwt")}), HasSubstr("No compatible authentication methods"));
    EXPECT_THAT(logOn({"", "", only("kerberos")}), HasSubstr("No compatible authentication methods"));
    EXPECT_THAT(server.journal().connections(), Each(testing::Field(&ConnectionRecord::secrets, IsEmpty())));
}

TEST_F(LogonMethods, WithoutACookieToUseATokenComesAgainWithoutAName) {
    const std::pair<const char*, std::optional<Bytes>> rows[] = {
        {"jwt,ldap", std::nullopt},
        {"jwt,ldap,sessioncookie", Bytes(31, 'c')},
        {"jwt,ldap,sessioncookie", Bytes(65, 'c')},
        {"jwt,ldap,sessioncookie", Bytes(31, 'c') + '\0'},
    };
    for (const auto& [methods, cookie] : rows) {
        if (cookie) {
            server.once(CONNECT, withLogonData(*cookie));
        }
        ASSERT_EQ(logOn({"", JWT, {{"authenticationMethods", methods}}}), "JWT JOE");
        EXPECT_EQ(reconnect(), "JWT JOE");
    }
}

TEST_F(LogonMethods, ATokenThatIsTooLongIsNotSent) {
    EXPECT_THAT(logOn({"", "ey" + std::string(65534, 'j')}),
                HasSubstr("JWT: Error writing the output for the initial AUTH request"));
    EXPECT_THAT(server.journal().requests(AUTHENTICATE), IsEmpty());
    EXPECT_EQ(logOn({"", "ey" + std::string(65533, 'j')}), "10 authentication failed");
}

// ---- LDAP

TEST_F(LogonMethods, LdapCarriesAPasswordUpToTheSizeOfItsBlock) {
    // With the zero byte and the nonce, 15 bytes make whole blocks.
    for (const auto& [length, blockSize] : {std::pair{1, 48U}, {15, 64U}, {478, 512U}}) {
        const std::string password(length, 'p');
        EXPECT_EQ(logOn({"LISA", password}), "10 authentication failed");
        EXPECT_THAT(server.journal().connections().back().secrets, ElementsAre(password));
        EXPECT_EQ(sentProof().at(1).size(), blockSize);
    }
    EXPECT_THAT(logOn({"LISA", std::string(479, 'p')}),
                HasSubstr("LDAP: Unexpected length for the password and the server nonce"));
    EXPECT_FALSE(hasSentConnect);
}

std::string publicKeyOfSize(std::size_t bits) {
    const std::shared_ptr<EVP_PKEY> key(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", bits), EVP_PKEY_free);
    const std::shared_ptr<BIO> out(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_PUBKEY(out.get(), key.get());
    char* text = nullptr;
    const auto size = static_cast<std::size_t>(BIO_get_mem_data(out.get(), &text));
    return {text, size};
}

TEST_F(LogonMethods, LdapRefusesABadChallenge) {
    const auto with = [](std::size_t field, const Bytes& value) {
        return editsLogonData([=](Parameters& fields) { fields.at(field) = value; });
    };
    const auto keyPaddedTo = [&](std::size_t size) {
        return with(2, ldapPublicKey() + std::string(size - ldapPublicKey().size(), '\n'));
    };
    const std::pair<testserver::Action, const char*> rows[] = {
        {withLogonData(""), "LDAP: Could not read embedded parameters"},
        {editsLogonData([](Parameters& fields) { fields.pop_back(); }),
         "LDAP: Unexpected count of embedded parameters"},
        {with(0, Bytes(64, 'n')), "LDAP: Client nonce does not match"},
        {editsLogonData([](Parameters& fields) { fields[0].pop_back(); }), "LDAP: Client nonce does not match"},
        {keyPaddedTo(581), "LDAP: Public key PEM is too long"},
        {with(2, publicKeyOfSize(1024)), "LDAP: Public key has the wrong key size"},
        {with(3, "\1\1"), "LDAP: Capability to use has the wrong size"},
        {with(3, ""), "LDAP: Capability to use has the wrong size"},
        {with(3, "\2"), "LDAP: Capability to use is not supported"},
        // These are exceptions of the crypto code.
        {with(1, Bytes(15, 's')), "size (16) > size_used"},
        {with(1, ""), "offset (0) >= size_used (0)"},
        {with(1, Bytes(65, 's')), "97"},
        {with(2, "no key"), "PEM_read_bio_PUBKEY"},
        {with(2, ""), "PEM_read_bio_PUBKEY"},
    };
    for (const auto& [fault, text] : rows) {
        server.once(AUTHENTICATE, fault);
        EXPECT_THAT(logOn({"LISA", PASSWORD}), HasSubstr(text));
        EXPECT_FALSE(hasSentConnect) << text;
    }
    server.once(AUTHENTICATE, keyPaddedTo(580));
    EXPECT_EQ(logOn({"LISA", PASSWORD}), "LDAP LISA");
}

TEST_F(LogonMethods, WithoutACryptoLibraryOnlyTheMethodsThatNeedNoneWork) {
    const Properties builtIn{{"sslCryptoProvider", "internal"}, {"authenticationX509", certificateOf("P-256").store()}};
    EXPECT_EQ(logOn({"DEMO", "Secret1", builtIn}), "SCRAMSHA256 DEMO");
    EXPECT_EQ(logOn({"", JWT, builtIn}), "JWT JOE");
    EXPECT_THAT(logOn({"", "", builtIn}), HasSubstr("X.509: Could not open or create the certificate store"));
}

// ---- Certificates

TEST_F(LogonMethods, EveryTypeOfKeyLogsOnAndSwitchesTheUser) {
    for (const std::string& type : KEY_TYPES) {
        EXPECT_EQ(logOn(byCertificate(certificateOf(type).store())), "X509 " + type);
        EXPECT_EQ(sentProof().at(1), "");

        ASSERT_EQ(logOn({"DEMO", "Secret1"}), "SCRAMSHA256 DEMO");
        EXPECT_EQ(switchTo(certificateOf(type).store()), type);
    }
    EXPECT_FALSE(server.journal().hasReceived("PRIVATE KEY"));
}

TEST_F(LogonMethods, AStoreIsTextOrFileWithAChainAndAnEncryptedKey) {
    const TestCertificate& own = certificateOf("P-256");
    const std::string certificates = own.pem() + testAuthority().pem() + intermediate().pem();
    const std::string file = directory.write("store.pem", own.keyPem("open sesame") + certificates);
    const Credentials rows[] = {
        byCertificate(own.keyPem() + certificates),
        byCertificate(own.keyPem("open sesame") + certificates, "open sesame"),
        byCertificate(own.keyPem("open sesame", true) + certificates, "open sesame"),
        byCertificate(file, "open sesame"),
        {"", "", {{"sslKeyStore", file}, {"sslKeyStorePassword", "open sesame"}}},
        {"ANYONE", "", byCertificate(file, "open sesame").properties},
    };
    for (const Credentials& credentials : rows) {
        ASSERT_EQ(logOn(credentials), "X509 P-256");
        EXPECT_THAT(decodeParameters(sentProof().at(1)).value(),
                    ElementsAre(firstCertificateOf(intermediate().pem()), firstCertificateOf(testAuthority().pem())));
    }
}

TEST_F(LogonMethods, AStoreThatIsNoGoodSaysWhyAndLetsATokenPass) {
    const TestCertificate& own = certificateOf("P-256");
    const std::string encrypted = own.keyPem("open sesame") + own.pem();
    const std::pair<Credentials, const char*> rows[] = {
        {{"DEMO", ""}, "No key store or PEM provided"},
        {byCertificate(encrypted, "open barley"), "Could not open the certificate store - wrong password"},
        {byCertificate(directory.write("a.pem", encrypted)), "Could not open the certificate store - wrong password"},
        {byCertificate(directory.path("none.pem")), "Could not find the certificate store"},
        {byCertificate(own.pem()), "Could not open or create the certificate store"},
        {byCertificate(directory.write("b.pem", own.pem())), "Certificate store has no own certificate / private key"},
        {byCertificate(TestCertificate({.validTo = -60}).store()), "Own certificate is not valid (expired)"},
        {byCertificate(TestCertificate({.validFrom = 600}).store()), "Own certificate is not valid (expired)"},
    };
    for (const auto& [credentials, text] : rows) {
        EXPECT_THAT(logOn(credentials), HasSubstr(std::string("X.509: ") + text));
        EXPECT_FALSE(hasSentConnect) << text;
        EXPECT_EQ(logOn({"", JWT, credentials.properties}), "JWT JOE") << text;
    }
}

TEST_F(LogonMethods, NothingIsSignedWithADsaKeyOrOverAShortNonce) {
    const char* const noDsa = "X.509 authentication with DSA keys is not supported";
    EXPECT_THAT(logOn(byCertificate(certificateOf("DSA").store())), HasSubstr(std::string("X.509: ") + noDsa));
    EXPECT_FALSE(hasSentConnect);

    server.once(AUTHENTICATE, withLogonData(Bytes(63, 'n')));
    EXPECT_THAT(logOn(byCertificate(certificateOf("P-256").store())), HasSubstr("X.509: server nonce too short"));
    EXPECT_FALSE(hasSentConnect);

    ASSERT_EQ(logOn({"DEMO", "Secret1"}), "SCRAMSHA256 DEMO");
    EXPECT_THAT(switchTo(certificateOf("DSA").store()), HasSubstr(noDsa));
    EXPECT_FALSE(server.journal().hasReceived("CONNECT WITH"));
}

TEST_F(LogonMethods, TheServerRefusesTheSignatureOfAnotherKey) {
    const std::string forged = TestCertificate().keyPem() + certificateOf("P-256").pem();
    EXPECT_EQ(logOn(byCertificate(forged)), "10 authentication failed");
    ASSERT_EQ(logOn({"DEMO", "Secret1"}), "SCRAMSHA256 DEMO");
    EXPECT_EQ(switchTo(forged), "10 authentication failed");
}

TEST_F(LogonMethods, ALastReplyThatCannotBeReadCostsOnlyTheCookie) {
    server.once(CONNECT, withLogonData(""));
    EXPECT_EQ(logOn(byCertificate(certificateOf("P-256").store())), "X509 P-256");
    EXPECT_EQ(reconnect(), "X509 P-256");
}

TEST_F(LogonMethods, TheCookieOfAnotherUserThanTheNamedOneIsNotUsed) {
    ASSERT_EQ(logOn({"ANYONE", "", byCertificate(certificateOf("P-256").store()).properties}), "X509 P-256");
    EXPECT_EQ(reconnect(), "X509 P-256");
}

TEST(ConnectHelper, KeepsItsStoreAndLeavesOutTheRoot) {
    MethodX509ConnectHelper helper(zemtc::allocator::global_allocator());
    EXPECT_TRUE(helper.getProof("host", 1, 2).empty());
    EXPECT_STREQ(helper.getErrorText(), "No key store loaded");

    const TestCertificate& own = certificateOf("P-256");
    ASSERT_TRUE(helper.setKeyStore((own.store() + intermediate().pem() + testAuthority().pem()).c_str(), nullptr));
    EXPECT_FALSE(helper.setKeyStore(TestCertificate({.validTo = -60}).store().c_str(), nullptr));
    EXPECT_EQ(helper.getCertificatePEM().view(), own.pem() + intermediate().pem());

    EXPECT_TRUE(helper.getProof(nullptr, 1, 2).empty());
    EXPECT_STREQ(helper.getErrorText(), "No issuer set");
    EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { helper.setProvider(nullptr); }),
              "Cannot change the crypto provider after a key store has been loaded");
}

TEST(ConnectHelper, ItsProofIsGoodForOneSessionAndFiveMinutes) {
    MethodX509ConnectHelper helper(zemtc::allocator::global_allocator());
    ASSERT_TRUE(helper.setKeyStore(certificateOf("P-384").store().c_str(), nullptr));
    const auto headerAndClaims = [&](std::int64_t subject, std::int32_t audience) {
        std::istringstream proof(helper.getProof("host", subject, audience).c_str());
        std::string json;
        for (std::string piece; std::getline(proof, piece, '.') && !proof.eof();) {
            Crypto::DynamicBuffer decoded;
            Crypto::Primitive::Base64::decodeUrl(piece.data(), piece.size(), decoded, false);
            json += decoded.view();
        }
        return json;
    };
    const std::string json = headerAndClaims(-5'000'000'000, 7);
    const std::int64_t issuedAt = std::stoll(json.substr(json.rfind(':') + 1));
    EXPECT_EQ(json, R"({"alg":"ES384","typ":"JWT"}{"iss":"host","sub":"-5000000000","aud":"7","exp":)" +
                        std::to_string(issuedAt + 300) + R"(,"iat":)" + std::to_string(issuedAt) + '}');
    EXPECT_THAT(headerAndClaims(0, 0), HasSubstr(R"("sub":"0","exp")"));
}

TEST(ConnectHelper, PassesOnEveryLackOfMemory) {
    const TemporaryDirectory directory;
    const std::string file = directory.write("store.pem", certificateOf("P-521").store() + intermediate().pem());
    failEachAllocation([&](zemtc::allocator& allocator) {
        MethodX509ConnectHelper helper(allocator);
        ASSERT_TRUE(helper.setKeyStore(file.c_str(), nullptr)) << helper.getErrorText();
        EXPECT_FALSE(helper.getProof("host", 1, 2).empty()) << helper.getErrorText();
        EXPECT_FALSE(helper.getCertificatePEM().empty());
    });
}

TEST(SigningScheme, SaysWhatAProviderWithoutEdDsaLacks) {
    struct OldProvider : Crypto::Provider::InternalProvider {
        using InternalProvider::InternalProvider;
        const char* featureRequirementsText(Crypto::Provider::Feature feature) const override {
            return feature == Crypto::Provider::Feature::EdDSA448 ? "much newer" : "newer";
        }
    };
    zemtc::allocator& memory = zemtc::allocator::global_allocator();
    OldProvider provider(memory);
    const auto refusalOf = [&](const char* type) {
        MethodX509ConnectHelper helper(memory);
        helper.setKeyStore(certificateOf(type).store().c_str(), nullptr);
        zemtc::string refusal(memory);
        const auto certificate = helper.getCertificateStore()->getOwnCertificate();
        EXPECT_FALSE(Authentication::Client::SigningScheme::of(*certificate, provider, refusal));
        return std::string(refusal.view());
    };
    const std::string middle = " keys is not supported by the current crypto provider version => ";
    EXPECT_EQ(refusalOf("ED25519"), "X.509 authentication with Ed25519" + middle + "newer");
    EXPECT_EQ(refusalOf("ED448"), "X.509 authentication with Ed448" + middle + "much newer");
}

// ---- The user switch

struct ConnectStatement : LogonMethods {
    ConnectStatement() : LogonMethods(feature::cookieOnConnectStatement) {}
};

TEST_F(ConnectStatement, AfterASwitchARefusedCookieBringsNoNameBesideTheCredential) {
    for (const Kind& kind : everyKind()) {
        if (kind.switchCredential().empty()) {
            continue;
        }
        ASSERT_EQ(logOn({"LISA", PASSWORD}), "LDAP LISA");
        ASSERT_EQ(switchTo(kind.switchCredential()), kind.user);

        EXPECT_EQ(reconnectAfterRefusedCookie(10), kind.method + ' ' + kind.user);
        const Request request = server.journal().requests(AUTHENTICATE).back();
        EXPECT_EQ(request.logonName(), "");
        EXPECT_THAT(request.offeredMethods(), ElementsAre(kind.method));
    }
}

TEST_F(ConnectStatement, AfterASwitchTheFormerUsersCertificateIsNotOffered) {
    for (const char* const property : {"authenticationX509", "sslKeyStore"}) {
        ASSERT_EQ(logOn({"", "", {{property, certificateOf("P-256").store()}}}), "X509 P-256");
        ASSERT_EQ(switchTo(JWT), "JOE");
        EXPECT_EQ(reconnectAfterRefusedCookie(10), std::string(kJwt) + " JOE");
        EXPECT_THAT(server.journal().requests(AUTHENTICATE).back().offeredMethods(), ElementsAre(kJwt));
    }
}

TEST_F(LogonMethods, ACancelAfterASwitchIsTheNewUsers) {
    server.define("SELECT SLOWLY", blockedQuery(true));
    ASSERT_EQ(logOn(byCertificate(certificateOf("P-256").store())), "X509 P-256");
    ASSERT_EQ(switchTo(JWT), "JOE");
    auto query = std::async(std::launch::async, [this] { return run("SELECT SLOWLY"); });
    server.journal().awaitRequests(MessageType::ExecuteDirect, 2);  // the switch is the first
    while (connection.cancel(false, 0) == CORVANE_NO_DATA_FOUND) {  // the query's thread doesn't wait yet
        std::this_thread::yield();
    }
    EXPECT_EQ(query.get(), CORVANE_NOT_OK);
    EXPECT_EQ(latestSession(), "JWT JOE");
}

TEST_F(ConnectStatement, ItsCookieIsTheOnlyCredentialOfTheNewUser) {
    for (const Kind& kind : everyKind()) {
        ASSERT_EQ(logOn(kind.credentials), kind.method + ' ' + kind.user);
        server.once(MessageType::ExecuteDirect,
                    addsPart({PartKind::SessionVariable, 1, "\022XS_APPLICATIONUSER\004DEMO"}));
        ASSERT_EQ(run("CONNECT DEMO PASSWORD \"Secret1\""), CORVANE_OK) << errorOf(connection);
        EXPECT_EQ(reconnect(), "SessionCookie DEMO");
        EXPECT_THAT(reconnectAfterRefusedCookie(10), HasSubstr("No credential is left")) << kind.method;
    }
}

TEST_F(LogonMethods, AStoredKeyMayHoldACertificate) {
    const std::string oldPath = SystemClient::Environment::getenv("ZQB_USE_STORE_PATH", "");
    const TemporaryDirectory store;
    SystemClient::Environment::setenv("ZQB_USE_STORE_PATH", store.path().c_str(), true);
    SecureStore::setConfig(nullptr, true, true);
    const std::string file = directory.write("own.pem", certificateOf("P-256").store());
    SecureStore::setKeyInformation("MINE", server.address().c_str(), "=x509", file.c_str(), nullptr);

    EXPECT_EQ(logOn({"", "", {{"key", "MINE"}}}), "X509 P-256");
    EXPECT_THAT(server.journal().requests(AUTHENTICATE).back().offeredMethods(), ElementsAre(kX509));
    EXPECT_EQ(reconnect(), "SessionCookie P-256");
    EXPECT_EQ(reconnectAfterRefusedCookie(10), "X509 P-256");
    SystemClient::Environment::setenv("ZQB_USE_STORE_PATH", oldPath.c_str(), true);
}

TEST_F(LogonMethods, TheServerTakesNoPasswordFromAUserWhoHasNone) {
    ASSERT_EQ(logOn({"DEMO", "Secret1"}), "SCRAMSHA256 DEMO");
    EXPECT_EQ(connection.switchUser("JOE", "", UTF8), CORVANE_NOT_OK);
    EXPECT_EQ(errorOf(connection), "10 authentication failed");
}

TEST_F(LogonMethods, ASwitchOpensNoFile) {
    ASSERT_EQ(logOn({"DEMO", "Secret1"}), "SCRAMSHA256 DEMO");
    EXPECT_THAT(switchTo(directory.write("admin.pem", certificateOf("P-256").store())),
                HasSubstr("No key store or PEM provided"));
    EXPECT_FALSE(server.journal().hasReceived("CONNECT WITH"));
}

// ---- The openssl program

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) && defined(__x86_64__)

TEST_F(LogonMethods, OpensslDecryptsAnLdapLogon) {
    const Bytes nonce = "twenty bytes of nonce";
    server.once(AUTHENTICATE, editsLogonData([&](Parameters& fields) { fields.at(1) = nonce; }));
    EXPECT_EQ(logOn({"LISA", PASSWORD}), "10 authentication failed");  // the server expects its own nonce

    const std::string key =
        runCommand("openssl pkeyutl -decrypt -pkeyopt rsa_padding_mode:oaep -inkey " +
                   directory.write("key", ldapPrivateKey()) + " -in " + directory.write("first", sentProof().at(0)));
    ASSERT_EQ(key.substr(0, 2) + key.substr(2 + 32), "0\n" + nonce);
    EXPECT_EQ(runCommand("openssl enc -d -aes-256-cbc -K " + toHex(key.substr(2, 32)) + " -iv " +
                         toHex(nonce.substr(0, 16)) + " -in " + directory.write("second", sentProof().at(1))),
              "0\n" + PASSWORD + '\0' + nonce);
}

TEST_F(LogonMethods, OpensslVerifiesACertificateLogon) {
    const Bytes nonce(70, 'n');
    const std::pair<const char*, const char*> rows[] = {{"RSA", "-digest sha256"},
                                                        {"P-256", "-digest sha256"},
                                                        {"P-384", "-digest sha384"},
                                                        {"P-521", "-digest sha512"},
                                                        {"ED25519", ""},
                                                        {"ED448", ""}};
    for (const auto& [type, digest] : rows) {
        const TestCertificate& own = certificateOf(type);
        server.once(AUTHENTICATE, withLogonData(nonce));
        logOn(byCertificate(own.store() + intermediate().pem()));

        const Bytes data = firstCertificateOf(own.pem()) + firstCertificateOf(intermediate().pem()) + nonce;
        EXPECT_EQ(runCommand(std::string("openssl pkeyutl -verify -rawin ") + digest + " -certin -inkey " +
                             directory.write("own", own.pem()) + " -in " + directory.write("data", data) +
                             " -sigfile " + directory.write("signature", sentProof().at(2))),
                  "0\nSignature Verified Successfully\n")
            << type;
    }
}

#endif

}  // namespace
