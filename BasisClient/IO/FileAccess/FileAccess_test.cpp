// Paths, files and directories.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <map>
#include <string>

#include "BasisClient/IO/FileAccess/Directory.hpp"
#include "BasisClient/IO/FileAccess/DirectoryIterator.hpp"
#include "BasisClient/IO/FileAccess/Path.hpp"
#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "testing/expect_error.hpp"
#include "testing/printed.hpp"
#include "testing/process_end.hpp"
#include "testing/temporary_directory.hpp"
#include "testing/time_zone.hpp"
#include "zemt/ext/buffer_stream.hpp"

#ifndef _WIN32
#include <sys/resource.h>
#include <unistd.h>
#endif

namespace FileAccessClient {
namespace {

namespace fs = std::filesystem;
using testing::onWindows;
using testing::printed;

constexpr int FILE_EXISTS = onWindows ? 80 : EEXIST;
constexpr int INVALID_PARAMETER = onWindows ? 87 : EINVAL;
constexpr int NO_DIRECTORY = onWindows ? 267 : ENOTDIR;
constexpr int NAME_TOO_LONG = onWindows ? 206 : ENAMETOOLONG;

zemtc::string text(std::string_view value = "") {
    return {value, zemtc::allocator::global_allocator()};
}

const std::string LONG_NAME(600, 'n');

TEST(Path, Splits) {
    for (const auto& [path, expected] :
         std::initializer_list<std::pair<std::string, std::string>>{{"", "|"},
                                                                    {"/", "/|"},
                                                                    {"//", "/|"},
                                                                    {"/usr", "/|usr"},
                                                                    {"a/b//", "a|b"},
                                                                    {"a/b/c", "a/b|c"},
                                                                    {"file", "|file"},
                                                                    {LONG_NAME + "/b", LONG_NAME + "|b"}}) {
        zemtc::string directory = text(path);
        zemtc::string name = text("old");
        splitPath(directory.c_str(), directory, name);
        EXPECT_EQ(printed(directory, '|', name), expected);
    }
}

TEST(Path, Joins) {
    for (const auto& [directory, name, expected] :
         std::initializer_list<std::array<std::string, 3>>{{"dir", "file", "dir/file"},
                                                           {"dir/", "file", "dir/file"},
                                                           {"", "/file", "/file"},
                                                           {"dir", "", "dir"},
                                                           {"", "", ""},
                                                           {LONG_NAME, LONG_NAME, LONG_NAME + '/' + LONG_NAME}}) {
        zemtc::string result = text(name);
        joinPath(directory.c_str(), result.c_str(), result);
        EXPECT_EQ(result.view(), expected);
    }
}

TEST(Path, FailsAStreamRatherThanCuttingInSilence) {
    zemtc::buffer_stream<8> directory;
    zemtc::buffer_stream<8> name;
    splitPath("a/b", directory, name);
    joinPath("c", "d", name);
    EXPECT_EQ(printed(directory.view(), '|', name.view()), "a|bc/d");

    for (const auto& [head, tail] :
         std::initializer_list<std::pair<std::string, const char*>>{{"", ""}, {"1234", "567"}, {LONG_NAME, "a"}}) {
        zemtc::buffer_stream<8> joined;
        joinPath(head.c_str(), tail, joined);
        EXPECT_TRUE(joined.stream().fail()) << head;
    }
    splitPath(LONG_NAME.c_str(), directory, name);
    EXPECT_TRUE(directory.stream().fail() && name.stream().fail());
}

TEST(Path, IsTakenApartIntoFour) {
    for (const auto& [path, expected] :
         std::initializer_list<std::pair<const char*, const char*>>{{"a/b.c.txt", "a/|b.c.txt|b.c|txt"},
                                                                    {"a.b\\noext", "a.b\\|noext|noext|"},
                                                                    {".profile", "|.profile||profile"}}) {
        zemtc::string directory = text("old"), file = text("old"), base = text("old"), extension = text("old");
        parseFilePath(text(path), directory, file, base, extension);
        EXPECT_EQ(printed(directory, '|', file, '|', base, '|', extension), expected);
    }
}

TEST(Path, EqualsButForOneTrailingSeparator) {
    EXPECT_TRUE(equalPath(text("abc/"), text("abc")));
    EXPECT_TRUE(equalPath(text(""), text("/")));
    EXPECT_FALSE(equalPath(text("abc//"), text("abc")));
}

TEST(FileAccessTypes, ArePrintedAndAddedToErrors) {
    EXPECT_EQ(printed(static_cast<Flags>(0x3F), ' ', CREATE_EXCLUSIVE),
              "DIRECT|MUST_EXIST|TRUNCATE|APPEND|MULTI_WRITERS <none>");
    EXPECT_EQ(printed(AccessRights{0751}, ' ', INVALID_ACCESS_RIGHTS), "rwxr-x--x <INVALID>");
    EXPECT_EQ(testing::messageOf<zemtc::exception>([] {
                  zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, 1, "$flags$ $accessrights$")
                                << APPEND << AccessRights{0640});
              }),
              "APPEND rw-r-----");
}

struct Files : testing::Test {
    /// Valid until the end of the test.
    const char* path(const std::string& name) {
        return paths.emplace(name, directory.path(name)).first->second.c_str();
    }

    int open(const char* name, Mode mode, int flags) { return fileOpen(path(name), mode, 0600, flags, lockFailed); }

    testing::TemporaryDirectory directory;
    std::map<std::string, std::string> paths;
    bool lockFailed = false;
};

#ifndef _WIN32
/// The exit code of a child process, to which the locks of this one are foreign.
int inOtherProcess(const std::function<int()>& action) {
    const testing::ProcessEnd end = testing::runInChildProcess([&] { ::_exit(action()); });
    return end.signal != 0 ? -end.signal : end.exitCode;
}
#endif

TEST_F(Files, AreOpenedAsTheFlagsSay) {
    EXPECT_EQ(open("file", Mode::ReadWrite, MUST_EXIST), INVALID_FILE_DESCRIPTOR);
    EXPECT_EQ(DiagnoseClient::getSystemError(), ENOENT);
    struct Step {
        int flags;
        const char* written;
        const char* content;
    };
    for (const Step& step : std::initializer_list<Step>{{CREATE_EXCLUSIVE, "abc", "abc"},
                                                        {NO_FLAGS, "d", "dbc"},
                                                        {APPEND, "e", "dbce"},
                                                        {TRUNCATE | MULTI_WRITERS, "fg", "fg"},
                                                        {TRUNCATE, "h", "h"}}) {
        const int fd = open("file", Mode::WriteOnly, step.flags);
        fileWrite(fd, step.written, std::strlen(step.written));
        EXPECT_EQ(forceFileSync(fd), 0);
        EXPECT_EQ(fileClose(fd), SYSRC_OK);
        EXPECT_EQ(directory.read("file"), step.content);
    }
    EXPECT_EQ(open("file", Mode::WriteOnly, CREATE_EXCLUSIVE), INVALID_FILE_DESCRIPTOR);
    EXPECT_EQ(DiagnoseClient::getSystemError(), FILE_EXISTS);
    EXPECT_FALSE(lockFailed);
    EXPECT_EQ(getPermissions(path("file")), onWindows ? 0666 : 0600);
    EXPECT_EQ(forceFileSync(-1), 500);
}

#ifndef _WIN32
TEST_F(Files, ASecondWriterIsRefusedAndDestroysNothing) {
    directory.write("file", "precious");
    directory.write("other", "other");
    const int fd = open("file", Mode::ReadWrite, NO_FLAGS);
    EXPECT_TRUE(fileExists(path("file")) && fileSize(path("file")) == 8) << "and neither drops the lock";

    const auto openError = [&](Mode mode, int flags) {
        return inOtherProcess([&] { return open("file", mode, flags) >= 0 ? 0 : lockFailed ? errno : 255; });
    };
    EXPECT_EQ(openError(Mode::WriteOnly, TRUNCATE), EAGAIN);
    EXPECT_EQ(inOtherProcess([&] { return fileCopy(path("other"), path("file"), false, false, false); }), EAGAIN);
    EXPECT_EQ(openError(Mode::WriteOnly, MULTI_WRITERS), 0);
    EXPECT_EQ(openError(Mode::ReadOnly, NO_FLAGS), 0);
    EXPECT_EQ(fileUnlock(fd), SYSRC_OK);
    EXPECT_EQ(openError(Mode::WriteOnly, NO_FLAGS), 0);
    fileClose(fd);
    EXPECT_EQ(directory.read("file"), "precious");
}

TEST_F(Files, APipeIsOpenedWithoutBeingTruncated) {
    ASSERT_EQ(::mkfifo(path("pipe"), 0600), 0);
    EXPECT_EQ(fileClose(open("pipe", Mode::ReadWrite, TRUNCATE)), SYSRC_OK);
}
#endif

TEST_F(Files, ACopyEqualsItsSource) {
    std::string content;
    while (content.size() < 300'000) {
        content += std::to_string(content.size());
    }
    directory.write("source", content);
    directory.write("longer", content + "old tail");

    EXPECT_EQ(fileCopy(path("source"), path("new"), true, false, true), SYSRC_OK);
    EXPECT_EQ(getPermissions(path("new")), (onWindows ? 0666 : 0664) & getAllowedOpenFileAccessRights());
    EXPECT_EQ(fileCopy(path("source"), path("new"), true, false, false), FILE_EXISTS);
    EXPECT_EQ(fileCopy(path("source"), path("new"), false, true, false), SYSRC_OK);
    EXPECT_EQ(fileCopy(path("source"), path("longer"), false, false, false), SYSRC_OK);
    EXPECT_EQ(fileCopy(path("source"), path("source"), false, false, false), SYSRC_OK);
    EXPECT_EQ(fileCopy(path("source"), path("source"), false, true, false), INVALID_PARAMETER);
    EXPECT_EQ(fileCopy(path("missing"), path("source"), false, false, false), ENOENT);

    EXPECT_TRUE(directory.read("new") == content + content);
    EXPECT_TRUE(directory.read("longer") == content);
    EXPECT_TRUE(directory.read("source") == content);
}

#ifndef _WIN32
TEST_F(Files, ACopyThatFallsShortIsAnError) {
    directory.write("source", std::string(10'000, 'a'));
    for (const bool append : {false, true}) {
        EXPECT_EQ(inOtherProcess([&] {
                      const rlimit limit{1808, 1808};
                      ::setrlimit(RLIMIT_FSIZE, &limit);
                      std::signal(SIGXFSZ, SIG_IGN);
                      return fileCopy(path("source"), path(append ? "appended" : "copy"), false, append, false);
                  }),
                  EFBIG);
    }
    ASSERT_EQ(::mkfifo(path("pipe"), 0600), 0);
    const int reader = ::open(path("pipe"), O_RDWR);
    EXPECT_EQ(fileCopy(directory.write("small", "a").c_str(), path("pipe"), false, false, true), EINVAL)
        << "a pipe cannot be synchronised";
    ::close(reader);
}

TEST_F(Files, TellTheirSizeAndTime) {
    const testing::TimeZone zone("XXX-2");
    directory.write("file", "abc");
    const timespec times[] = {{}, {1706659200, 999'000'000}};
    ASSERT_EQ(::utimensat(AT_FDCWD, path("file"), times, 0), 0);

    errno = EINTR;
    EXPECT_EQ(fileSize(path("file")), 3);
    EXPECT_EQ(errno, 0);
    EXPECT_EQ(fileModificationTimeUTC(path("file")), 1706659200'000U);
    EXPECT_EQ(fileModificationTime(path("file")), 1706666400'000U);
    EXPECT_EQ(fileSize(path("missing")), -1);
    EXPECT_EQ(fileModificationTime(path("missing")), 0U);
    EXPECT_FALSE(fileExists(path("")));
    EXPECT_FALSE(directoryExists(path("file")));
}

TEST_F(Files, LoseAndRegainTheOwnersRightToWrite) {
    struct Case {
        int (*change)(const char*, bool&);
        const char* name;
        int before;
        int after;
        bool flag;
    };
    directory.write("folder/file", "");
    for (const Case& expected : std::initializer_list<Case>{{makeReadOnly, "folder/file", 0222, 0422, true},
                                                            {makeReadOnly, "folder/file", 0020, 0020, false},
                                                            {makeWritable, "folder/file", 0040, 0640, true},
                                                            {makeWritable, "folder/file", 0200, 0200, false},
                                                            {makeWritable, "folder", 0200, 0700, false}}) {
        bool flag = !expected.flag;
        setPermissions(path(expected.name), expected.before);
        EXPECT_EQ(expected.change(path(expected.name), flag), SYSRC_OK);
        EXPECT_EQ(getPermissions(path(expected.name)), expected.after);
        EXPECT_EQ(flag, expected.flag);
    }
}

TEST_F(Files, TheCreationMaskIsKnown) {
    const mode_t mask = ::umask(0);
    ::umask(mask);
    EXPECT_EQ(UMASK, static_cast<int>(mask));
}
#endif

TEST_F(Files, APathIsCreatedWholeOrTheObstacleIsNamed) {
    directory.write("file", "");
    EXPECT_EQ(pathCreate(path("a//b/c")), SYSRC_OK);
    EXPECT_EQ(getPermissions(path("a/b/c")), onWindows ? 0777 : 0771 & ~UMASK);
    EXPECT_EQ(pathCreate(path("a/b/c/")), SYSRC_ALREADY_EXISTS);
    EXPECT_EQ(pathCreate(path("file")), NO_DIRECTORY);
    EXPECT_EQ(pathCreate(path("file/a")), NO_DIRECTORY);
    EXPECT_EQ(pathCreate(path("d" + std::string(512, '/') + "e")), NAME_TOO_LONG);
    EXPECT_FALSE(directoryExists(path("d")));
}

#ifndef _WIN32
TEST_F(Files, RemovingATreeStaysInsideIt) {
    const std::string name(200, 'n');
    directory.write("outside/file", "kept");
    directory.write("tree/" + name + '/' + name + '/' + name + "/file", "");
    fs::create_directory_symlink(path("outside"), path("tree/link"));

    EXPECT_EQ(directoryRemoveRecursively(path("tree/link")), SYSRC_PATH_NOT_FOUND);
    EXPECT_EQ(directoryRemoveRecursively(path("tree/link//")), SYSRC_PATH_NOT_FOUND);
    EXPECT_EQ(directoryRemoveRecursively(path("outside/file")), SYSRC_PATH_NOT_FOUND);
    EXPECT_EQ(directoryRemoveRecursively(path("tree/")), SYSRC_OK);
    EXPECT_FALSE(fs::exists(path("tree")));
    EXPECT_EQ(directory.read("outside/file"), "kept");
}

TEST_F(Files, AnIteratorVisitsEveryEntry) {
    directory.write("folder/inner", "");
    directory.write(".file", "");
    fs::create_directory_symlink(path("folder"), path("link"));

    std::map<std::string, std::string> kinds;
    for (DirectoryIterator entry(directory.path().c_str()); entry != DirectoryIterator::end(); ++entry) {
        EXPECT_STREQ(entry->getFullName(), path(entry->getName()));
        kinds[entry->getName()] = entry->isLink() ? "link" : entry->isDirectory() ? "directory" : "";
        EXPECT_EQ(entry->isRegularFile(), kinds[entry->getName()].empty());
    }
    EXPECT_EQ(kinds, (decltype(kinds){{".file", ""}, {"folder", "directory"}, {"link", "link"}}));

    directoryCreate(path("empty"));
    EXPECT_TRUE(DirectoryIterator(path("empty")) == DirectoryIterator::end());
    EXPECT_TRUE(DirectoryIterator(path("missing")) == DirectoryIterator::end());
}
#endif

TEST_F(Files, ACopyOfAnIteratorTakesOver) {
    directory.write("file", "");
    const DirectoryIterator first(path(""));
    const DirectoryIterator second = first;
    DirectoryIterator third(path(""));
    third = second;
    third = *&third;
    EXPECT_FALSE(first->isValid() || second->isValid());
    EXPECT_STREQ(third->getFullName(), path("file"));
    EXPECT_TRUE(++third == DirectoryIterator::end());
}

TEST(FileAccess, MisuseEndsTheProcess) {
    zemtc::string result = text();
    testing::expectProcessEnds({
        {"absolute name", "Invalid subpath", [&] { joinPath("dir", "/abs", result); }},
        {"step at the end", "Invalid file descriptor", [] { ++DirectoryIterator(); }},
        {"name at the end", "Invalid directory handle!", [] { DirectoryIterator()->getName(); }},
    });
}

}  // namespace
}  // namespace FileAccessClient
