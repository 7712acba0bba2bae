#include "Crypto/Shared/Provider/Provider.hpp"

#include <gmock/gmock.h>

#include <cstring>
#include <thread>
#include <vector>

#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Provider/Internal/InternalProvider.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/skip.hpp"
#include "testing/threads.hpp"

namespace Crypto::Provider {
namespace {

using testing::messageOf;

TEST(ProviderTypes, HaveTexts) {
    EXPECT_EQ(Type_fromstring(testing::onWindows ? "MSCRYPTO" : "OPENSSL"), Type::OpenSSL);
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
        testing::Latch start(std::size(found));
        std::vector<std::jthread> threads;
        for (Provider*& own : found) {
            threads.emplace_back([&] {
                start.arrive_and_wait();
                own = Provider::getInstance();
            });
        }
    }
    EXPECT_THAT(found, testing::Each(Provider::getInstance(Type::OpenSSL)));
    const std::string lines = trace.take();
    for (const char* once : {"Using crypto lib ", "setFipsEnabled="}) {
        EXPECT_NE(lines.find(once), std::string::npos);
        EXPECT_EQ(lines.find(once), lines.rfind(once));
    }
}

TEST(ProviderInstances, WhatIsMissingRefuses) {
    testing::RecordedTopics trace{&TRACE_CRYPTO};
    EXPECT_EQ(Provider::getInstance(Type::None), nullptr);
    EXPECT_EQ(trace.take(), "Wrong Provider\n");

    EXPECT_THAT(messageOf<zemtc::exception>([] { Provider::getInstance(Type::Ferrocrypt)->X509FromPEM("", 0); }),
                testing::StartsWith("Orvik crypto lib is not available: "));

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

}  // namespace
}  // namespace Crypto::Provider
