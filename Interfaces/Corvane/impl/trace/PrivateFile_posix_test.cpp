#include "Interfaces/Corvane/impl/trace/PrivateFile.hpp"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "testing/temporary_directory.hpp"

namespace {

namespace fs = std::filesystem;
using enum Corvane::PrivateFile::Existing;

class PrivateFile : public testing::Test {
protected:
    bool write(const std::string& name, Corvane::PrivateFile::Existing existing) {
        Corvane::PrivateFile file;
        return file.open(directory.path(name).c_str(), existing) && file.write("new") == 3 && file.close();
    }

    testing::TemporaryDirectory directory;
};

TEST_F(PrivateFile, TreatsAnExistingFileAsAskedAndLeavesItToItsOwner) {
    const std::tuple<Corvane::PrivateFile::Existing, const char*, const char*> cases[] = {
        {Remove, "new", ""}, {Empty, "new", ""}, {Append, "formernew", ""}, {Archive, "new", "former"}};
    for (const auto& [existing, content, archive] : cases) {
        fs::permissions(directory.write("file", "former"), fs::perms::all);

        EXPECT_TRUE(write("file", existing));

        EXPECT_EQ(directory.read("file"), content);
        EXPECT_EQ(directory.read("file.archive"), archive);
        EXPECT_EQ(fs::status(directory.path("file")).permissions(), fs::perms{0600});
    }
}

TEST_F(PrivateFile, NeverWritesThroughAPlantedLink) {
    const std::string victim = directory.write("victim", "precious");
    for (const auto existing : {Archive, Remove, Empty, Append}) {
        fs::create_symlink(victim, directory.path("soft"));
        fs::create_hard_link(victim, directory.path("hard"));

        EXPECT_EQ(write("soft", existing), existing == Archive || existing == Remove);
        EXPECT_EQ(write("hard", existing), existing == Archive || existing == Remove);

        EXPECT_EQ(directory.read("victim"), "precious");
        fs::remove(directory.path("soft"));
        fs::remove(directory.path("hard"));
    }
}

TEST_F(PrivateFile, NeitherMovesNorWaitsForWhatIsNoFile) {
    fs::create_directory(directory.path("folder"));
    ASSERT_EQ(::mkfifo(directory.path("fifo").c_str(), 0666), 0);
    for (const std::string name : {"folder", "fifo"}) {
        EXPECT_FALSE(write(name, Archive));
        EXPECT_FALSE(fs::exists(directory.path(name + ".archive")));
    }

    Corvane::PrivateFile device;
    ASSERT_TRUE(device.open("/dev/full", Archive));
    EXPECT_EQ(device.write("text"), 0U);
    EXPECT_TRUE(fs::is_character_file("/dev/full"));
}

TEST_F(PrivateFile, RefusesTheFileOfAnotherUser) {
    if (::chown(directory.write("file", "theirs").c_str(), ::geteuid() + 1, ::getegid()) != 0) {
        GTEST_SKIP() << "only root can make such a file";
    }
    EXPECT_FALSE(write("file", Empty));
    EXPECT_EQ(directory.read("file"), "theirs");
}

}  // namespace
