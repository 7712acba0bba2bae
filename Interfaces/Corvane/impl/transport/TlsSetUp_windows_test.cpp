// TLS over Schannel, against libssl in the test server. Stand-ins answer for what Wine lacks.
#include "testing/system_stores_windows.hpp"

#include <gmock/gmock.h>

#include <deque>
#include <fstream>
#include <map>
#include <thread>

#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"
#include "testing/api_fixture.hpp"
#include "testing/network_runtime.hpp"
#include "testing/replaced.hpp"
#include "testserver/fixture.hpp"

namespace Corvane {
namespace {

using namespace std::string_literals;
using Crypto::Provider::MSCryptoAPI;
using Crypto::SSL::Engine;
using testing::errorOf;
using testing::Replaced;
using testing::StartsWith;
using testing::TestCertificate;
using testing::trustedAuthority;
using testserver::TlsSettings;

using Options = std::map<std::string, std::string>;

constexpr char OPENED[] = "no error";
constexpr char HOST[] = "db.good.test";

TestCertificate issued(const std::string& name, testing::CertificatePlan plan = {}) {
    plan.commonName = name;
    plan.issuer = plan.issuer != nullptr ? plan.issuer : &trustedAuthority();
    return TestCertificate(plan);
}

/// The name of a store that has the certificate "client".
const std::string& keyStore() {
    static const std::string name = [] {
        std::string made = testing::uniqueName("tls");
        const std::string data = pkcs12Of(issued("client", {.keyType = "RSA"}));
        EXPECT_TRUE(testing::systemStore(made)->importPKCS12(data.data(), data.size()));
        return made;
    }();
    return name;
}

class Tls : public testing::Test {
protected:
    void serve(TlsSettings tls) {
        tls.highestVersion = 0x0303;
        testserver::Settings settings{.checksRequests = false};
        settings.tls = std::move(tls);
        server.emplace(settings);
    }

    /// Opens and closes a connection.
    std::string open(Options options = {}) const { return openTo(server->address(), std::move(options)); }
    static std::string openTo(const std::string& address, Options options = {}) {
        options.insert({{"ENCRYPT", "true"}, {"sslKeyStore", keyStore()}, {"sslHostNameInCertificate", HOST}});
        testing::NetworkRuntime runtime;
        ConnectionURI uri(("znvq:remote://" + address + "/").c_str(), runtime.allocator);
        for (const auto& [name, value] : options) {
            uri.setArgument(name.c_str(), value.c_str());
        }
        SocketCommunication link(uri, runtime, runtime.allocator, &runtime, nullptr, nullptr);
        return errorOf([&] { link.open(60'000, nullptr); });
    }

    /// Of the latest connection, once it has ended.
    testserver::TlsRecord seen() { return server->journal().awaitEnd(server->journal().connections().size()).tls; }

    MSCryptoAPI& api = MSCryptoAPI::getInstance();
    const TestCertificate good = issued("x", {.dnsNames = {HOST}});
    std::optional<testserver::Server> server;
};

TEST_F(Tls, ConnectsAndShowsTheStoresCertificate) {
    const TestCertificate middle = issued("Middle", {.isAuthority = true});
    serve({.identity = issued(HOST, {.issuer = &middle}).store() + middle.pem(),
           .clientAuthorities = trustedAuthority().pem(),
           .largestRecord = 1});
    ASSERT_EQ(open(), OPENED);
    EXPECT_EQ(seen().version, "TLSv1.2");
    EXPECT_EQ(seen().serverName, HOST);
    EXPECT_EQ(seen().clientSubject, "/CN=client");
    EXPECT_EQ(open({{"sslHostNameInCertificate", "*"}}), OPENED);
}

TEST_F(Tls, ShowsItsCertificateToTheOpensslProgram) {
    const char* const address = std::getenv("TALVO_TLS_SERVER_ADDRESS");
    ASSERT_NE(address, nullptr) << "Run it through tools/with_tls_server.sh.";
    const std::string folder = "Z:"s + std::getenv("TALVO_TLS_SERVER_FOLDER") + '/';
    const auto log = [&] {
        std::ifstream file(folder + "log");
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    std::ofstream(folder + "identity.pem") << good.store();
    std::ofstream(folder + "trust.pem") << trustedAuthority().pem();
    std::ofstream(folder + "ready").close();
    while (log().find("ACCEPT") == std::string::npos) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    EXPECT_EQ(openTo(address), OPENED);
    EXPECT_THAT(log(), testing::HasSubstr("subject=CN = client"));
}

TEST_F(Tls, CarriesValuesOfManyRecords) {
    testserver::Settings settings = testing::quickServer();
    settings.tls = TlsSettings{.identity = good.store(), .highestVersion = 0x0303};
    server.emplace(settings);
    Corvane_Environment environment(GetClientRuntime(nullptr, 0));
    Corvane_ConnectProperties properties;
    properties.setProperty("ENCRYPT", "true");
    properties.setProperty("sslKeyStore", keyStore().c_str());
    properties.setProperty("sslHostNameInCertificate", HOST);
    Corvane_Connection* const connection = environment.createConnection();
    ASSERT_EQ(connection->connect(server->address().c_str(), "", "DEMO", "Secret1", Corvane_StringEncodingType::UTF8,
                                  properties),
              CORVANE_OK)
        << errorOf(connection);

    std::string sql = "SELECT 'first'";
    std::string expected = "first";
    for (int row = 0; row < 100; ++row) {
        const std::string value = std::to_string(row) + std::string(500, static_cast<char>('a' + row % 26));
        sql += " UNION ALL SELECT '" + value + "'";
        expected += '\n' + value;
    }
    Corvane_Statement* const statement = connection->createStatement();
    ASSERT_EQ(statement->execute(sql.c_str()), CORVANE_OK) << errorOf(statement);
    EXPECT_EQ(testing::rowsOf(statement->getResultSet()), expected);
}

TEST_F(Tls, TellsAServerWithABadCertificateNothing) {
    const TestCertificate stranger({.commonName = "Stranger", .isAuthority = true});
    const std::pair<const char*, std::string> cases[] = {
        {"expired", issued(HOST, {.validFrom = -7200, .validTo = -3600}).store()},
        {"self-signed", TestCertificate({.commonName = HOST}).store()},
        {"unknown issuer", issued(HOST, {.issuer = &stranger}).store()},
        {"unknown root", issued(HOST, {.issuer = &stranger}).store() + stranger.pem()},
        {"issued by no authority", issued(HOST, {.issuer = &good}).store() + good.pem()},
        {"for clients", issued(HOST, {.extensions = {{NID_ext_key_usage, "clientAuth"}}}).store()},
        {"other host", issued("db.evil.test").store()},
    };
    for (const auto& [fault, identity] : cases) {
        SCOPED_TRACE(fault);
        serve({identity});
        EXPECT_THAT(open(), StartsWith("300015 "));
        EXPECT_EQ(seen().applicationBytes, 0U);
        EXPECT_EQ(open({{"sslHostNameInCertificate", "*"}}) == OPENED, fault == "other host"s);
        EXPECT_EQ(open({{"sslValidateCertificate", "false"}}), OPENED);
    }
}

TEST_F(Tls, FailsWithARecordThatIsForgedOrStaysInClear) {
    serve({good.store()});
    {
        static const auto decryptMessage = api.DecryptMessage;
        const Replaced flipping(api.DecryptMessage, [](CtxtHandle* context, SecBufferDesc* message, ULONG, ULONG*) {
            static_cast<BYTE*>(message->pBuffers->pvBuffer)[message->pBuffers->cbBuffer - 1] ^= 1;
            return decryptMessage(context, message, 0, nullptr);
        });
        EXPECT_THAT(open(), StartsWith("300013 "));
    }
    const Replaced failing(api.EncryptMessage,
                           [](CtxtHandle*, ULONG, SecBufferDesc*, ULONG) { return SEC_E_INSUFFICIENT_MEMORY; });
    EXPECT_THAT(open(), StartsWith("300013 "));
    EXPECT_EQ(seen().applicationBytes, 0U);
}

TEST_F(Tls, PassesTheRangeOfVersionsInBothForms) {
    static std::vector<DWORD> passed;
    const Replaced refusing(api.AcquireCredentialsHandleA, [](char*, char*, ULONG, void*, void* description,
                                                              SEC_GET_KEY_FN, void*, CredHandle*, TimeStamp*) {
        const auto& current = *static_cast<SCH_CREDENTIALS*>(description);
        const auto& legacy = *static_cast<SCHANNEL_CRED*>(description);
        const bool isCurrent = current.dwVersion == 5;
        passed.push_back(isCurrent ? current.pTlsParameters->grbitDisabledProtocols : legacy.grbitEnabledProtocols);
        passed.push_back(isCurrent ? current.dwFlags : legacy.dwFlags);
        return SEC_E_UNKNOWN_CREDENTIALS;
    });
    const std::pair<Options, std::vector<DWORD>> cases[] = {
        {{}, {0x280, 0x480060, 0x2800, 0x480060}},
        {{{"sslMinProtocolVersion", "max"}, {"sslHostNameInCertificate", "*"}}, {0xA80, 0x480064, 0x2000, 0x480064}},
        {{{"sslMinProtocolVersion", "tls10"}, {"sslMaxProtocolVersion", "tls11"}, {"sslValidateCertificate", "no"}},
         {0x2800, 0x480048, 0x280, 0x480048}},
    };
    serve({good.store()});
    for (const auto& [options, expected] : cases) {
        EXPECT_THAT(open(options), StartsWith("300012 "));
        EXPECT_EQ(std::exchange(passed, {}), expected);
    }
}

// ---- With a scripted Schannel

/// A "record" of it is a letter for the status, a digit for the size of its data, and the data.
class ScriptedSchannel : public testing::Test {
protected:
    struct Answer {
        SECURITY_STATUS status;
        std::string token = "";
        ULONG unread = 0;
    };

    ScriptedSchannel() {
        self = this;
        const auto succeed = [](auto...) { return SEC_E_OK; };
        api.AcquireCredentialsHandleA = succeed;
        api.FreeCredentialsHandle = succeed;
        api.DeleteSecurityContext = succeed;
        api.InitializeSecurityContextA = [](CredHandle*, CtxtHandle*, char*, ULONG flags, ULONG, ULONG,
                                            SecBufferDesc* input, ULONG, CtxtHandle* context, SecBufferDesc* output,
                                            ULONG*, TimeStamp*) { return self->answer(flags, input, context, output); };
        api.AcceptSecurityContext = [](CredHandle*, CtxtHandle*, SecBufferDesc* input, ULONG flags, ULONG,
                                       CtxtHandle* context, SecBufferDesc* output, ULONG*,
                                       TimeStamp*) { return self->answer(flags, input, context, output); };
        api.QueryContextAttributesA = [](CtxtHandle*, ULONG attribute, void* result) {
            if (attribute == SECPKG_ATTR_STREAM_SIZES) {
                *static_cast<SecPkgContext_StreamSizes*>(result) = {2, 3, 9, 4, 1};
                return SEC_E_OK;
            }
            if (attribute != SECPKG_ATTR_REMOTE_CERT_CONTEXT || self->peer.empty()) {
                return SEC_E_UNSUPPORTED_FUNCTION;
            }
            *static_cast<PCCERT_CONTEXT*>(result) = ::CertCreateCertificateContext(
                X509_ASN_ENCODING, reinterpret_cast<BYTE*>(self->peer.data()), static_cast<DWORD>(self->peer.size()));
            return SEC_E_OK;
        };
        api.DecryptMessage = decryptMessage;
        configuration->setInternalKeyStoreName(keyStore().c_str());
        configuration->setHostname(HOST);
    }
    ~ScriptedSchannel() override {
        engine = nullptr;
        api = saved;
    }

    SECURITY_STATUS answer(ULONG flags, SecBufferDesc* input, CtxtHandle* context, SecBufferDesc* output) {
        const Answer next = answers.at(0);
        answers.pop_front();
        requestFlags = flags;
        given = input != nullptr ? std::string(static_cast<char*>(input->pBuffers->pvBuffer), input->pBuffers->cbBuffer)
                                 : "none";
        if (next.unread != 0) {
            input->pBuffers[1] = {next.unread, SECBUFFER_EXTRA, nullptr};
        }
        context->dwLower = 1;
        output->pBuffers->cbBuffer =
            static_cast<ULONG>(next.token.copy(static_cast<char*>(output->pBuffers->pvBuffer), next.token.size()));
        return next.status;
    }

    static SECURITY_STATUS WINAPI decryptMessage(CtxtHandle*, SecBufferDesc* message, ULONG, ULONG*) {
        SecBuffer* const buffers = message->pBuffers;
        char* const record = static_cast<char*>(buffers->pvBuffer);
        const ULONG size = static_cast<ULONG>(record[1] - '0');
        if (buffers->cbBuffer < 2 + size) {
            return SEC_E_INCOMPLETE_MESSAGE;
        }
        buffers[3] = {buffers->cbBuffer - 2 - size, SECBUFFER_EXTRA, record + 2 + size};
        buffers[1] = {size, SECBUFFER_DATA, record + 2};
        buffers[0] = {2, SECBUFFER_STREAM_HEADER, record};
        return *record == 'D' ? SEC_E_OK : *record == 'R' ? SEC_I_RENEGOTIATE : SEC_I_CONTEXT_EXPIRED;
    }

    /// The context is an internal one, whose switch asks for verification while the external one doesn't.
    void start(Engine::Type type) {
        zemtc::allocator& allocator = Crypto::getAllocator();
        engine =
            configuration->createContext(Crypto::SSL::ContextType::INTERNAL, allocator)->createEngine(type, allocator);
    }

    /// Returns the number of the result and the output, or the number of the error.
    std::string unwrap(const std::string& input) {
        std::string outcome;
        const std::string error = errorOf([&] {
            const void* output = nullptr;
            std::size_t length = 0;
            outcome = std::to_string(static_cast<int>(engine->unwrap(input.data(), input.size(), output, length)));
            outcome += Crypto::ReferenceBuffer(output, length).view();
        });
        return error == OPENED ? outcome : error.substr(0, 6);
    }

    static inline ScriptedSchannel* self = nullptr;
    MSCryptoAPI& api = MSCryptoAPI::getInstance();
    const MSCryptoAPI saved = api;
    const Crypto::ConfigurationHndl configuration = Crypto::Configuration::create(Crypto::getAllocator());
    Crypto::SSL::EngineHndl engine;
    std::deque<Answer> answers;
    std::string peer = derOf(issued(HOST));
    std::string given;
    ULONG requestFlags = 0;
};

TEST_F(ScriptedSchannel, KeepsWhatAHandshakeHasNotRead) {
    start(Engine::Type::Acceptor);
    answers = {{SEC_E_INCOMPLETE_MESSAGE, "junk"}, {SEC_I_CONTINUE_NEEDED, "hello", 2}, {SEC_E_OK, "done", 3}};
    EXPECT_EQ(unwrap("ab"), "8");
    EXPECT_EQ(unwrap("cdef"), "8hello");
    EXPECT_EQ(given, "abcdef");
    EXPECT_EQ(unwrap("gD1x"), "6done");
    EXPECT_EQ(given, "efgD1x");
    EXPECT_EQ(requestFlags, 0x10016U);
    EXPECT_EQ(unwrap("D0D9123456789D2yz"), "0x123456789yz");
    EXPECT_EQ(unwrap("D0"), "7");
    EXPECT_EQ(unwrap("D1!C0"), "2!");
    EXPECT_EQ(unwrap("D5cut"), "300013");
    EXPECT_EQ(unwrap("D1x"), "300014");
}

TEST_F(ScriptedSchannel, JudgesAClientAndWantsAName) {
    for (const std::string& shown :
         {""s, derOf(TestCertificate()), derOf(issued(HOST, {.extensions = {{NID_ext_key_usage, "serverAuth"}}}))}) {
        peer = shown;
        start(Engine::Type::Acceptor);
        answers = {{SEC_E_OK}};
        EXPECT_EQ(unwrap("hello"), "300015");
    }
    configuration->setHostname("");
    start(Engine::Type::Initiator);
    EXPECT_EQ(unwrap(""), "300015");
}

TEST_F(ScriptedSchannel, GoesOnWhenTheServerAsksForACertificateOfOtherIssuers) {
    start(Engine::Type::Initiator);
    answers = {{SEC_I_CONTINUE_NEEDED, "hello"},
               {SEC_I_INCOMPLETE_CREDENTIALS},
               {SEC_I_CONTINUE_NEEDED, "finished"},
               {SEC_I_INCOMPLETE_CREDENTIALS}};
    EXPECT_EQ(unwrap(""), "8hello");
    EXPECT_EQ(unwrap("request"), "8finished");
    EXPECT_EQ(given, "request");
    EXPECT_EQ(requestFlags, 0x8096U);
    EXPECT_EQ(unwrap("request"), "5");  // once is enough
}

TEST_F(ScriptedSchannel, RunsLaterHandshakesAndJudgesThePeerAgain) {
    start(Engine::Type::Initiator);
    answers = {{SEC_E_OK}, {SEC_E_OK}, {SEC_I_CONTINUE_NEEDED, "again"}, {SEC_E_OK, "done"}, {SEC_E_OK, "never"}};
    EXPECT_EQ(unwrap(""), "6");
    EXPECT_EQ(given, "none");
    EXPECT_EQ(requestFlags, 0x8016U);
    EXPECT_EQ(unwrap("R0ticket"), "7");
    EXPECT_EQ(given, "ticket");
    EXPECT_EQ(unwrap("R0"), "8again");
    EXPECT_EQ(given, "");
    EXPECT_EQ(engine->getHandshakeStatus(), Engine::Result::Finished);
    EXPECT_EQ(unwrap("D4fake"), "8done");
    EXPECT_EQ(unwrap("D4real"), "0real");
    peer = derOf(issued("db.evil.test"));
    EXPECT_EQ(unwrap("R0"), "300015");
}

}  // namespace
}  // namespace Corvane
