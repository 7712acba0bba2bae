#include "Crypto/Shared/Configuration/Configuration.hpp"

#include <gmock/gmock.h>

#include "BasisClient/System/Environment.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/DefaultConfiguration.hpp"
#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptTls.hpp"
#include "testing/expect_error.hpp"
#include "testing/recorded_topics.hpp"
#include "zemt/stdexcept.hpp"

namespace Crypto {
namespace {

using Provider::Type;
using SSL::ContextType;
using SSL::ProtocolVersion;
using testing::HasSubstr;
using testing::Not;

/// A Ferrocrypt library whose contexts do nothing, and that writes down what is asked of it.
struct FakeLibrary : Provider::FerrocryptTls {
    struct Context : SSL::Context {
        Context(Configuration& configuration, ContextType type, zemtc::allocator& allocator)
            : SSL::Context(configuration, type, allocator) {}
        void initialize() override {}
        SSL::EngineHndl createEngine(SSL::Engine::Type, zemtc::allocator&) override { return nullptr; }
        Type getProviderType() const override { return Type::Ferrocrypt; }
        X509::CertificateStoreHndl getKeyStore() const override { return nullptr; }
        void* getHandle() const override { return nullptr; }
    };

    struct Hosts : SSL::VHosts {
        Hosts(zemtc::allocator& allocator, std::string& events) : VHosts(allocator), log(events) {}
        void addContext(const SSL::ContextHndl&, const SSL::HostNames& names) override {
            log += std::string(names.front().view()) + " ";
        }
        void setDefaultContext(const SSL::ContextHndl&) override { log += "default"; }
        std::string& log;
    };

    FakeLibrary() { setInstance(this); }
    ~FakeLibrary() override { setInstance(nullptr); }

    SSL::ContextHndl createContext(Configuration& configuration, ContextType type, const X509::CertificateStoreHndl&,
                                   zemtc::allocator& allocator) override {
        log += std::string(configuration.getExternalKeyStoreName()) +
               (configuration.externalCertificateVerificationRequired() ? "! " : " ");
        return zemtc::make_handle<Context>(allocator, configuration, type, allocator);
    }
    zemtc::smartptr_handle<SSL::VHosts> createVHosts(zemtc::allocator& allocator) override {
        return zemtc::make_handle<Hosts>(allocator, allocator, log);
    }
    X509::OpenCertStoreResult tryPSE(const char*, const char*) override { return X509::OpenCertStoreResult::Ok; }
    X509::CertificateStoreHndl createFileBasedStore(const char*, const char*, zemtc::allocator&) override {
        return nullptr;
    }

    std::string log;
};

TEST(Configuration, AClientVerifiesAndIgnoresAProviderWithoutTls) {
    SystemClient::Environment::setenv("SECUDIR", "somewhere", true);
    const ConfigurationHndl client = Configuration::create(getAllocator());
    EXPECT_EQ(client->getProviderType(), Type::OpenSSL);
    EXPECT_EQ(Configuration::getConfiguration()->getProviderType(), Type::OpenSSL);
    EXPECT_TRUE(client->externalCertificateVerificationRequired());
    EXPECT_FALSE(client->getExternalStoreDetails().isKeyStoreNamed());
    EXPECT_EQ(testing::messageOf<zemtc::runtime_error>([] { Configuration::create(Type::Internal, getAllocator()); }),
              "wrong provider");

    const ConfigurationHndl named = Configuration::create(Type::Ferrocrypt, getAllocator());
    EXPECT_STREQ(named->getExternalTrustStoreName(), "somewhere/orvikcli.pse");
    EXPECT_THAT(testing::reportOf([&] { named->getExternalSSLContext(); }), HasSubstr(" 300005 "));
}

TEST(Configuration, CopiesItsSettingsAndShowsNoSecret) {
    const char* const key = "-----BEGIN PRIVATE KEY-----Sesame-----END PRIVATE KEY-----";
    testing::RecordedTopics trace{&TRACE_CRYPTO};
    ConfigurationHndl original = Configuration::create(getAllocator());
    original->setNewExternalConfiguration("FERROCRYPT", key, "trust.pem", "Sesame");
    original->setNewInternalConfiguration(nullptr, "two\nlines Sesame", key);
    original->setSSLVersions(ProtocolVersion::TLS12, ProtocolVersion::TLS12);
    original->setSSLVersions(ProtocolVersion::TLS13, ProtocolVersion::TLS12);
    original->removeEllipticCurvesOptimizationFromCipherSuites(true);
    original->setHostname("db");
    original->setHostname(nullptr);
    original->addSNIEntry(SNIEntry(getAllocator()));
    EXPECT_THAT(trace.take(), testing::AllOf(HasSubstr("keyStore=***, hasKeyStorePwd=true, trustStore=trust.pem\n"),
                                             HasSubstr("is not valid (tls13 - tls12)"), Not(HasSubstr("Sesame"))));

    const ConfigurationHndl copy = original->copy(getAllocator());
    original.reset();
    ProtocolVersion minimum{};
    ProtocolVersion maximum{};
    copy->getSSLVersions(minimum, maximum);
    copy->setExternalSSLCipherSuites("A:+EC_OPT:B:+EC_OPT");
    EXPECT_EQ(minimum, ProtocolVersion::TLS12);
    EXPECT_EQ(copy->getProviderType(), Type::OpenSSL);
    EXPECT_STREQ(copy->getExternalKeyStoreName(), key);
    EXPECT_STREQ(copy->getExternalKeyStorePassword(), "Sesame");
    EXPECT_STREQ(copy->getExternalSSLCipherSuites(), "A:B:+EC_OPT");
    EXPECT_EQ(copy->getHostname().view(), "db");
    EXPECT_TRUE(copy->getExternalStoreDetails().isKeyStoreNamed());
    EXPECT_TRUE(copy->getSNIEntryList().empty());
}

TEST(DefaultConfiguration, CachesItsContextWithTheVirtualHosts) {
    FakeLibrary library;
    const ConfigurationHndl configuration = zemtc::make_handle<DefaultConfiguration>(getAllocator(), getAllocator());
    EXPECT_FALSE(configuration->getExternalSSLContext());
    configuration->setNewExternalConfiguration("ferrocrypt", "main", nullptr, nullptr);
    for (const char* name : {"a", "b"}) {
        SNIEntry entry(getAllocator());
        entry.hostNames.push_back(zemtc::string(name, getAllocator()).append(".test"));
        entry.keyStoreName.assign(name);
        entry.verifyCertificate = *name == 'b';
        configuration->addSNIEntry(entry);
    }
    const SSL::ContextHndl first = configuration->getExternalSSLContext();
    EXPECT_TRUE(configuration->getExternalSSLContext() == first);
    EXPECT_EQ(std::exchange(library.log, ""), "main a a.test b! b.test default");
    configuration->getHttpsSSLContext();
    EXPECT_EQ(library.log, "main ");
    configuration->reconfigure();
    EXPECT_FALSE(configuration->getExternalSSLContextHandle());
    EXPECT_FALSE(configuration->getExternalSSLContext() == first);
}

TEST(HostNames, MatchByTheRulesOfWildcards) {
    const std::pair<const char*, bool> names[] = {
        {"DB1.Q.R", true},   {"*.q.r", true},      {"db*.q.r", true},  {"db1*.q.r", true}, {"x*.q.r", false},
        {"*.r", false},      {"*", false},         {"d*1.q.r", false}, {"db1.*.r", false}, {"*.*.r", false},
        {"db1.q.r.", false}, {"*.db1.q.r", false}, {"", false},
    };
    for (const auto& [name, matches] : names) {
        EXPECT_EQ(SSL::Engine::hostnameMatchesDNSName("db1.q.r", name), matches) << name;
    }
}

}  // namespace
}  // namespace Crypto
