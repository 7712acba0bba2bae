#include "Interfaces/Corvane/impl/CSE/keys/ClientEncryptionKeyCache.hpp"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/KeyGenerator.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "testing/crypto_stand_in.hpp"
#include "testing/temporary_directory.hpp"

namespace Corvane::ClientEncryption {
namespace {

TEST(KeyCache, ConcurrentThreadsLoseNoKeyOfTheirFiles) {
    constexpr std::size_t THREADS = 4;
    constexpr std::size_t KEYS = 5;
    SystemClient::Environment::setenv("SECUDIR", ".", true);
    testing::useCryptoStandIn();
    const testing::TemporaryDirectory directory;
    zemtc::allocator& allocator = ClientEncryptionKeyCache::getAllocator();
    const auto textOf = [&](const std::string& text) {
        return EncodedString(text.c_str(), Corvane_StringEncodingType::UTF8, allocator);
    };
    const EncodedString files[] = {textOf(directory.path("even")), textOf(directory.path("odd"))};
    const EncodedString password = textOf("StoreSecret9");
    ConnectionItem maker(allocator, nullptr, false, false);
    const ClientKeypairInfo pair{CipherEnum::RSAOAEP2048,
                                 KeyGenerator::generateAsymmetricKeypair(CipherEnum::RSAOAEP2048, allocator, maker)};
    ASSERT_TRUE(pair.keyPair);

    ClientEncryptionKeyCache cache;
    std::atomic<std::size_t> found = 0;
    std::vector<std::thread> threads;
    for (std::size_t number = 0; number < THREADS; ++number) {
        threads.emplace_back([&, number] {
            ConnectionItem item(allocator, nullptr, false, false);
            const KeyStoreUser user{files[number % 2], password, item};
            for (std::size_t key = 0; key < KEYS; ++key) {
                const UUID id = UUIDGenerator::generateUUID();
                const bool isStored = cache.storeClientKeypairInfo(id, "K", "DB", pair, user);
                cache.clearCacheKeyInfo();
                found += isStored && cache.getClientKeypairInfo(id, user) ? 1 : 0;
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(found, THREADS * KEYS);
    for (const EncodedString& file : files) {
        zemtc::vector<UUID> ids(allocator);
        EXPECT_TRUE(cache.getClientKeyPairIDs(ids, {file, password, maker}));
        EXPECT_EQ(ids.size(), THREADS * KEYS / 2);
    }
}

}  // namespace
}  // namespace Corvane::ClientEncryption
