#include <dirent.h>
#include <dlfcn.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>

#include <cstring>
#include <set>

#include "BasisClient/IO/FileAccess/Directory.hpp"
#include "kernel/thr/thr.h"
#include "testing/temporary_directory.hpp"
#include "testing/threads.hpp"

/// Stands in for the password database: the entry of user N needs N bytes, and user 0 has none.
extern "C" int getpwuid_r(uid_t id, passwd* entry, char* buffer, size_t size, passwd** found) {
    *found = nullptr;
    if (size < id) {
        return ERANGE;
    }
    if (id != 0) {
        buffer[id - 1] = '\0';
        entry->pw_dir = static_cast<char*>(std::memset(buffer, 'x', id - 1));
        *found = entry;
    }
    return 0;
}

/// Likewise: the name of terminal N needs N bytes.
extern "C" int ttyname_r(int descriptor, char* buffer, size_t size) noexcept {
    buffer[0] = '\0';
    return size < static_cast<size_t>(descriptor) ? ERANGE : 0;
}

namespace {

TEST(Replacements, AreNotSeenOutsideTheBinary) {
    EXPECT_NE(dlsym(RTLD_DEFAULT, "getpwuid"), reinterpret_cast<void*>(&getpwuid));
}

TEST(Replacements, ConcurrentThreadsHaveTheirOwnResults) {
    ThrProcExit();
    const int firstRandom = [seed = 1u]() mutable { return rand_r(&seed); }();
    testing::onThreads(4, [&](int own) {
        EXPECT_EQ(rand(), firstRandom);
        for (int i = 0; i < 200; ++i) {
            const time_t time = own * 86400;
            const passwd* const user = getpwuid(10 + own);
            const char* const text = asctime(gmtime(&time));
            std::this_thread::yield();
            EXPECT_EQ(std::strlen(user->pw_dir), 9u + own);
            EXPECT_EQ(std::string(text + 4), "Jan  " + std::to_string(own + 1) + " 00:00:00 1970\n");
        }
    });
}

TEST(Replacements, BuffersGrowUpToTheirLimit) {
    errno = EIO;
    const passwd* const large = getpwuid(5000);
    EXPECT_EQ(errno, 0);
    ASSERT_NE(large, nullptr);
    EXPECT_EQ(std::strlen(large->pw_dir), 4999u);

    EXPECT_EQ(getpwuid(0), nullptr);
    EXPECT_EQ(errno, 0);
    EXPECT_NE(ttyname(1024), nullptr);
    EXPECT_EQ(ttyname(2000), nullptr);
    EXPECT_EQ(errno, ERANGE);

    const group* const byId = getgrgid(0);
    ASSERT_NE(byId, nullptr);
    EXPECT_EQ(getgrnam(byId->gr_name)->gr_gid, 0u);
}

TEST(Replacements, ADirectoryEndsWithoutAnError) {
    const testing::TemporaryDirectory directory;
    directory.write("file", "");
    DIR* const stream = opendir(directory.path().c_str());
    std::set<std::string> names;
    errno = 0;
    while (const dirent* const entry = readdir(stream)) {
        names.insert(entry->d_name);
    }
    EXPECT_EQ(errno, 0);
    closedir(stream);
    EXPECT_EQ(names, (std::set<std::string>{".", "..", "file"}));
}

TEST(Replacements, RemovingATreeGetsByWithOneDirectoryEntry) {
    const testing::TemporaryDirectory directory;
    directory.write("tree/branch/twig/leaf", "");
    FileAccessClient::directoryRemoveRecursively(directory.path("tree").c_str());
    EXPECT_TRUE(std::filesystem::is_empty(directory.path()));
}

}  // namespace
