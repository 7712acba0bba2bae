// The key store in a real file.
#include <gmock/gmock.h>

#include <thread>

#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "Interfaces/Corvane/impl/CSE/store/StoreFixture.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "testing/environment.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"

namespace Corvane {
namespace {

constexpr std::uint8_t KEYS_OF_A_WRITER = 20;

std::string valueOf(const KeyStore::KeyID& id) {
    return std::string(100 + id[0], static_cast<char>(id[1]));
}

/// What each of the eight processes runs.
TEST(Writer, DISABLED_StoresKeys) {
    KeyStoreImpl keys;
    ASSERT_EQ(keys.Open("Secret123", true), StoreStatus::Ok);
    const std::int32_t process = SystemClient::ProcessInformation::getProcessID();
    for (KeyStore::KeyID id{}; id[0] < KEYS_OF_A_WRITER; ++id[0]) {
        std::memcpy(&id[1], &process, sizeof process);
        EXPECT_EQ(keys.StoreKey(id, testing::keyPairFields("k", valueOf(id))), StoreStatus::Ok);
    }
}

class StoreFileTest : public testing::Test {
protected:
    StoreFileTest() {
        testing::setVariable("SECUDIR", ".");
        testing::setVariable("ZQB_USE_STORE_PATH", directory.path().c_str());
    }

    testing::TemporaryDirectory directory;
    KeyStoreImpl keys;
};

TEST_F(StoreFileTest, EightProcessesCreateAndFillOneStore) {
    const std::string writer = '"' + std::string(SystemClient::Environment::getExecutable(false)) +
                               "\" --gtest_also_run_disabled_tests --gtest_filter=Writer.*";
    std::vector<std::jthread> processes(8);
    for (std::jthread& process : processes) {
        process = std::jthread([&] { EXPECT_THAT(testing::runCommand(writer), testing::StartsWith("0\n")); });
    }
    processes.clear();

    ASSERT_EQ(keys.Open("Secret123", false), StoreStatus::Ok);
    zemtc::vector<KeyStore::KeyID> ids(clientlib_allocator());
    ASSERT_EQ(keys.FindKeys(ids, "k", nullptr), StoreStatus::Ok);
    EXPECT_EQ(ids.size(), 8U * KEYS_OF_A_WRITER);
    for (const KeyStore::KeyID& id : ids) {
        zemtc::smart_ptr<KeyStore::Key> key;
        ASSERT_EQ(keys.GetKey(id, key, clientlib_allocator()), StoreStatus::Ok);
        EXPECT_EQ(key->fields().privateValue, valueOf(id));
    }
}

TEST_F(StoreFileTest, LeavesAForeignFileAloneAndTellsWhyItCannotOpen) {
    directory.write("zqbkeystore.dat", "foreign");
    EXPECT_EQ(keys.Open("Secret123", true), StoreStatus::InvalidStore);
    EXPECT_EQ(directory.read("zqbkeystore.dat"), "foreign");

    keys.SetFilename(directory.path("missing/file").c_str());
    EXPECT_EQ(keys.Open("Secret123", true), StoreStatus::KeyStoreOpenFailed);
    EXPECT_THAT(keys.GetSystemErrorMessage(), testing::ContainsRegex("[Pp]ath"));
}

}  // namespace
}  // namespace Corvane
