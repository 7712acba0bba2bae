#include "Crypto/Shared/Provider/Provider.hpp"

#include <gmock/gmock.h>

#include <cstring>
#include <latch>
#include <thread>
#include <vector>

#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Provider/Internal/InternalProvider.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/recorded_topics.hpp"

namespace Crypto::Provider {
namespace {

using testing::messageOf;

TEST(ProviderTypes, HaveTexts) {
    EXPECT_EQ(Type_fromstring("OPENSSL"), Type::OpenSSL);
    EXPECT_EQ(Type_fromstring("Internal"), Type::Internal);
    EXPECT_EQ(Type_fromstring(""), Type::None);
    EXPECT_STREQ(Type_tostring(Type::None), "<none>");
    EXPECT_STREQ(Type_tostring(Type{-1}), "<unknown>");
    EXPECT_STREQ(HashType_tostring(HashType::SHA3_512), "sha3-512");
    EXPECT_STREQ(HashType_tostring(HashType{8}), "<unknown>");
    EXPECT_EQ(SignType_fromstring("EdDSA448"), SignType::EdDSA448);
    EXPECT_EQ(SignType_fromstring("other"), SignType::RSA);
}

TEST(ProviderInstances, ConcurrentRequestsMakeOne) {
    Provider::shutdown();
    testing::RecordedTopics trace{&TRACE_CRYPTO};
    Provider* found[4] = {};
    {
        std::latch start(std::size(found));
        std::vector<std::jthread> threads;
        for (Provider*& own : found) {
            threads.emplace_back([&] {
                start.arrive_and_wait();
                own = Provider::getInstance();
            });
        }
    }
    EXPECT_THAT(found, testing::Each(Provider::getInstance(Type::OpenSSL)));
    EXPECT_THAT(trace.take(), testing::MatchesRegex("Using crypto lib [^\n]*\n"));
}

TEST(ProviderInstances, WhatIsMissingRefuses) {
    testing::RecordedTopics trace{&TRACE_CRYPTO};
    EXPECT_EQ(Provider::getInstance(Type::None), nullptr);
    EXPECT_EQ(trace.take(), "Wrong Provider\n");

    for (int attempt = 0; attempt < 2; ++attempt) {  // the lock is free again, and no instance was kept
        EXPECT_THAT(messageOf<zemtc::exception>([] { Provider::getInstance(Type::Ferrocrypt); }),
                    testing::StartsWith("Orvik crypto lib is not available: "));
    }

    Provider& builtIn = *Provider::getInstance(Type::Internal);
    EXPECT_TRUE(builtIn.supports(Feature::PBKDF2));
    EXPECT_FALSE(builtIn.supports(Feature{-1}));
    EXPECT_STREQ(builtIn.featureRequirementsText(Feature{12}), "Unknown feature");
    EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { builtIn.createHashCalculator(HashType::MD5); }), "not implemented");
}

/// Its "digest" is the message, filled up with dots.
struct EchoCalculator : Hash::HashCalculator {
    explicit EchoCalculator(HashType type) : HashCalculator(type) {}

    void update(const std::uint8_t* data, std::size_t length) override { message.append(data, data + length); }
    std::size_t final(std::uint8_t* out, std::size_t room) override {
        message.resize(getLength(), '.');
        return message.copy(reinterpret_cast<char*>(out), room);
    }

    std::string message;
};

struct ScriptedProvider : InternalProvider {
    using InternalProvider::InternalProvider;

    zemtc::auto_ptr<Hash::HashCalculator> createHashCalculator(HashType type) override {
        return zemtc::make_auto<EchoCalculator>(m_allocator, type);
    }
    void getRandomBytes(std::uint8_t* out, std::size_t count) override { std::memcpy(out, &randomWord, count); }

    std::uint64_t randomWord = 0;
};

TEST(Provider, HashesThroughItsCalculator) {
    testing::FailingAllocator allocator;
    ScriptedProvider provider(allocator);
    DynamicBuffer out("old");
    provider.computeHash(HashType::MD5, "abc", 3, out);
    EXPECT_EQ(out.view(), "abc.............");
    EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { provider.computeHash(HashType{8}, "", 0, out); }),
              "Unsupported hash type: 8");

    const auto calculator = provider.createHashCalculator(HashType::SHA1);
    calculator->update(ReferenceBuffer("xyz"));
    out.resize(100, true);
    calculator->final(out);
    EXPECT_EQ(out.view(), "abc.............xyz.................");
}

TEST(Provider, RandomNumbersReachBothEnds) {
    ScriptedProvider provider(getAllocator());
    for (const auto& [word, expected] : {std::pair{0xFFF0000000000000, -2.0}, std::pair{0xA00FFFFFFFFFFFFF, 6.0}}) {
        provider.randomWord = word;
        double number = 0;
        provider.getRandomNumber(number, -2.0, 6.0);
        EXPECT_EQ(number, expected);
    }
}

struct Name : X509::Principal {
    Name(zemtc::allocator& allocator, char name) : Principal(allocator), letter(name) {}
    bool operator==(const Principal& other) const override { return letter == static_cast<const Name&>(other).letter; }
    char letter;
};

/// Made of two letters: subject and issuer.
struct Link : X509::Certificate {
    Link(zemtc::allocator& allocator, const char* letters) : Certificate(allocator), names(letters) {}
    zemtc::smartptr_handle<X509::Principal> getSubject() const override { return name(0); }
    zemtc::smartptr_handle<X509::Principal> getIssuer() const override { return name(1); }
    zemtc::smartptr_handle<Name> name(int i) const {
        return zemtc::make_handle<Name>(get_allocator(), get_allocator(), names[i]);
    }
    const char* names;
};

TEST(Provider, FindsTheLeafOfAChain) {
    testing::FailingAllocator allocator;
    const auto leafOf = [&](std::initializer_list<const char*> links) {
        zemtc::vector<Provider::CertificateHandle> chain(allocator);
        for (const char* link : links) {
            chain.push_back(zemtc::make_handle<Link>(allocator, allocator, link));
        }
        const auto leaf = Provider::getCertificateLeafFromChain(chain);
        return leaf ? static_cast<Link&>(*leaf).names : "none";
    };
    EXPECT_STREQ(leafOf({"RR", "LI", "IR"}), "LI");
    EXPECT_STREQ(leafOf({"IR", "RR", "LI"}), "LI");
    EXPECT_STREQ(leafOf({"RR"}), "RR");
    EXPECT_STREQ(leafOf({"RR", "RR"}), "none");
    EXPECT_STREQ(leafOf({}), "none");
}

}  // namespace
}  // namespace Crypto::Provider
