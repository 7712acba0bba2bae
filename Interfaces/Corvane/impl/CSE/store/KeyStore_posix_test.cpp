#include <fnmatch.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <random>

#include "Interfaces/Corvane/impl/CSE/store/StoreFixture.hpp"
#include "Interfaces/Corvane/impl/CSE/store/Wildcard.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "testing/temporary_directory.hpp"

namespace Corvane {
namespace {

class StoreFileTest : public testing::Test {
protected:
    StoreFileTest() {
        ::setenv("SECUDIR", "", 1);
        ::setenv("ZQB_USE_STORE_PATH", directory.path().c_str(), 1);
    }
    unsigned rights() const {
        struct stat status {};
        return ::stat(directory.path("zqbkeystore.dat").c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
    }

    testing::TemporaryDirectory directory;
    KeyStoreImpl keys;
};

TEST_F(StoreFileTest, EightProcessesCreateAndFillOneStore) {
    for (std::uint8_t process = 0; process < 8; ++process) {
        if (::fork() == 0) {
            bool isStored = !failed(keys.Open("Secret123", true));
            for (std::uint8_t key = 0; key < 40; ++key) {
                const std::string value(100 + key, static_cast<char>('a' + process));
                isStored = isStored && !failed(keys.StoreKey({process, key}, testing::keyPairFields("k", value)));
            }
            ::_exit(isStored ? 0 : 1);
        }
    }
    for (int status = 0; ::wait(&status) > 0;) {
        EXPECT_EQ(status, 0);
    }

    ASSERT_EQ(keys.Open("Secret123", false), StoreStatus::Ok);
    zemtc::vector<KeyStore::KeyID> ids(clientlib_allocator());
    ASSERT_EQ(keys.FindKeys(ids, "k", nullptr), StoreStatus::Ok);
    EXPECT_EQ(ids.size(), 320U);
    for (const KeyStore::KeyID& id : ids) {
        zemtc::smart_ptr<KeyStore::Key> key;
        ASSERT_EQ(keys.GetKey(id, key, clientlib_allocator()), StoreStatus::Ok);
        EXPECT_EQ(key->fields().privateValue, std::string(100 + id[1], static_cast<char>('a' + id[0])));
    }
}

TEST_F(StoreFileTest, TakesTheRightsOfAStoreOnly) {
    ::chmod(directory.write("zqbkeystore.dat", "foreign").c_str(), 0644);
    EXPECT_EQ(keys.Open("Secret123", true), StoreStatus::InvalidStore);
    EXPECT_EQ(rights(), 0644U);
    directory.write("zqbkeystore.dat", "ZQBObj");
    EXPECT_EQ(keys.Open("Secret123", true), StoreStatus::Ok);
    EXPECT_EQ(rights(), 0600U);

    keys.Close();
    keys.SetFilename(directory.path("missing/file").c_str());
    EXPECT_EQ(keys.Open("Secret123", true), StoreStatus::KeyStoreOpenFailed);
    EXPECT_STREQ(keys.GetSystemErrorMessage(), "No such file or directory");
    ::unsetenv("SECUDIR");
    EXPECT_EQ(keys.Open("Secret123", true), StoreStatus::NoCryptoProvider);
}

TEST(Wildcards, MatchAsThoseOfTheCLibrary) {
    const std::vector<std::string> pieces = {
        "a",    "b",      "1",    "*",    "?",     "\\*",   "\\a",          "]",           "-", "[ab]",
        "[!a]", "[^a-b]", "[]a]", "[a-]", "[--1]", "[\\]]", "[[:digit:]b]", "[![:punct:]]"};
    std::mt19937 random(40);
    for (int round = 0; round < 20000; ++round) {
        std::string pattern;
        std::string text;
        for (auto left = random() % 5; left > 0; --left) {
            pattern += pieces[random() % pieces.size()];
        }
        pattern += round % 10 == 0 ? "[a" : round % 10 == 1 ? "\\" : "";
        for (auto left = random() % 5; left > 0; --left) {
            text += "aab1*]-[\\"[random() % 9];
        }
        ASSERT_EQ(matchesWildcard(pattern, text), ::fnmatch(pattern.c_str(), text.c_str(), 0) == 0)
            << pattern << " and " << text;
    }
}

}  // namespace
}  // namespace Corvane
