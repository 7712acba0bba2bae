// Files and system calls on a system that misbehaves. This program defines some functions of the C library itself;
// they pass each call on unless the running test has ordered a fault.

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <deque>
#include <filesystem>
#include <map>
#include <string>
#include <string_view>

#include "BasisClient/IO/FileAccess/Directory.hpp"
#include "BasisClient/IO/FileAccess/DirectoryIterator.hpp"
#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "BasisClient/System/FileDescriptor.hpp"
#include "BasisClient/System/MemoryMapping.hpp"
#include "BasisClient/System/impl/HardwareAddress.hpp"
#include "testing/process_end.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/temporary_directory.hpp"
#include "zemt/allocator.hpp"

namespace {

struct Faults {
    /// By function: the error numbers with which its next calls fail; 0 fails without one.
    std::map<std::string_view, std::deque<int>> errors;
    std::map<std::string_view, int> calls;
    std::size_t longestWrite = SIZE_MAX;
    std::size_t diskSpace = SIZE_MAX;
    bool recordsHaveTypes = true;
};

/// Null outside the tests.
constinit Faults* faults = nullptr;
/// The bits that every creation mask set by this process has had in common.
constinit mode_t commonMaskBits = 0777;

/// Counts the call; sets `errno` when it is to fail.
bool fails(std::string_view function) {
    if (faults == nullptr) {
        return false;
    }
    ++faults->calls[function];
    std::deque<int>& errors = faults->errors[function];
    if (errors.empty()) {
        return false;
    }
    const int error = errors.front();
    errors.pop_front();
    errno = error;
    return true;
}

#define REAL(function) reinterpret_cast<decltype(&function)>(::dlsym(RTLD_NEXT, #function))

}  // namespace

extern "C" {

ssize_t write(int fd, const void* data, size_t length) {
    if (fails("write")) {
        return -1;
    }
    if (faults != nullptr) {
        if (faults->diskSpace == 0) {
            errno = ENOSPC;
            return -1;
        }
        length = std::min({length, faults->longestWrite, faults->diskSpace});
        faults->diskSpace -= length;
    }
    return REAL(write)(fd, data, length);
}

/// As between two file systems, so that all data goes through `write`.
ssize_t copy_file_range(int, off64_t*, int, off64_t*, size_t, unsigned) {
    errno = EXDEV;
    return -1;
}

int fsync(int) {
    return fails("fsync") ? -1 : 0;
}

/// Pauses take no time.
int select(int, fd_set*, fd_set*, fd_set*, timeval*) {
    return fails("select") ? -1 : 0;
}

/// These three do their work and then report the error.
int close(int fd) {
    const int result = REAL(close)(fd);
    return fails("close") ? -1 : result;
}

int closedir(DIR* directory) {
    const int result = REAL(closedir)(directory);
    return fails("closedir") ? -1 : result;
}

int mkdir(const char* path, mode_t mode) noexcept {
    const int result = REAL(mkdir)(path, mode);
    return fails("mkdir") ? -1 : result;
}

dirent* readdir(DIR* directory) {
    dirent* const record = REAL(readdir)(directory);
    if (record != nullptr && faults != nullptr && !faults->recordsHaveTypes) {
        record->d_type = DT_UNKNOWN;
    }
    return record;
}

/// The status of the process is never to be had.
int open(const char* path, int flags, ...) {
    if (std::string_view(path) == "/proc/self/status") {
        errno = ENOENT;
        return -1;
    }
    std::va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = (flags & O_CREAT) != 0 ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    return fails("open") ? -1 : REAL(open)(path, flags, mode);
}

mode_t umask(mode_t mask) noexcept {
    commonMaskBits &= mask;
    return REAL(umask)(mask);
}

int msync(void*, size_t, int) {
    return fails("msync") ? -1 : 0;
}

int munmap(void* address, size_t length) noexcept {
    return fails("munmap") ? -1 : REAL(munmap)(address, length);
}

int socket(int family, int type, int protocol) noexcept {
    return fails("socket") ? -1 : REAL(socket)(family, type, protocol);
}

}  // extern "C"

namespace FileAccessClient {
namespace {

namespace UX = SystemClient::UX;
using SystemClient::FileDescriptor;
using SystemClient::MemoryMapping;

struct FaultySystem : testing::Test, Faults {
    FaultySystem() { faults = this; }
    ~FaultySystem() override { faults = nullptr; }

    int openTarget() const {
        bool lockFailed = false;
        return fileOpen(target.c_str(), Mode::WriteOnly, 0600, APPEND, lockFailed);
    }

    int copy(bool append) const { return fileCopy(source.c_str(), target.c_str(), false, append, true); }

    testing::TemporaryDirectory directory;
    const std::string source = directory.write("source", "0123456789");
    const std::string target = directory.write("target", "old ");
};

TEST_F(FaultySystem, AFullDiskShowsAsAShortWriteAndThenByName) {
    const FileDescriptor file(openTarget());
    diskSpace = 3;
    EXPECT_EQ(fileWrite(file.get(), "abcde", 5), 3);
    EXPECT_EQ(fileWrite(file.get(), "de", 2), -1);
    EXPECT_EQ(errno, ENOSPC);

    diskSpace = 1;
    EXPECT_EQ(UX::writeFull(file.get(), "de", 2), -1);
    EXPECT_EQ(errno, ENOSPC);
    EXPECT_EQ(directory.read("target"), "old abcd");
}

TEST_F(FaultySystem, ACopyOntoAFullDiskFailsAndKeepsWhatWasThere) {
    diskSpace = 0;
    EXPECT_EQ(copy(false), ENOSPC);
    diskSpace = 4;
    EXPECT_EQ(copy(true), ENOSPC);
    EXPECT_EQ(directory.read("target"), "old 0123");
}

TEST_F(FaultySystem, ACopyOutlastsInterruptionsShortagesAndShortWrites) {
    errors = {{"open", {EINTR, 0}}, {"write", {EINTR, EAGAIN, ENOMEM}}, {"fsync", {EINTR}}};
    longestWrite = 3;
    EXPECT_EQ(copy(true), SYSRC_OK);
    EXPECT_EQ(directory.read("target"), "old 0123456789");
}

TEST_F(FaultySystem, ACopyReportsWhatOnlyItsLastStepsShow) {
    errors["fsync"] = {ENOSPC};
    EXPECT_EQ(copy(false), ENOSPC);
    errors["close"] = {EDQUOT};
    EXPECT_EQ(copy(false), EDQUOT);
    longestWrite = 0;
    EXPECT_EQ(copy(false), EIO) << "a write that moves nothing has no error number";
}

TEST_F(FaultySystem, AForcedSyncTriesAgainOnlyWhereNoDataIsLost) {
    struct Case {
        std::deque<int> errors;
        int result;
        int tries;
    };
    for (const Case& expected : std::initializer_list<Case>{
             {{EIO}, 500, 1},
             {{ENOSPC}, 500, 1},
             {{EAGAIN, EIO}, 500, 2},
             {{EAGAIN, EAGAIN, EAGAIN}, 0, 4},
             {{EAGAIN, EAGAIN, EAGAIN, EAGAIN}, 500, 4},
         }) {
        errors["fsync"] = expected.errors;
        calls.clear();
        EXPECT_EQ(forceFileSync(0), expected.result);
        EXPECT_EQ(calls["fsync"], expected.tries);
        EXPECT_EQ(calls["select"], expected.tries - 1);
    }
}

TEST_F(FaultySystem, AnInterruptedCloseIsNotRepeated) {
    errors = {{"close", {EINTR}}, {"closedir", {EINTR}}};
    calls.clear();
    EXPECT_EQ(fileClose(openTarget()), SYSRC_OK);
    EXPECT_EQ(UX::closedir(UX::opendir(directory.path().c_str())), 0);
    EXPECT_EQ(calls["close"], 1);
    EXPECT_EQ(calls["closedir"], 1);
}

TEST_F(FaultySystem, APathIsFinishedWhenAnotherProcessWasFaster) {
    errors["mkdir"] = {EEXIST};
    EXPECT_EQ(pathCreate(directory.path("a/b").c_str()), SYSRC_OK);
    EXPECT_TRUE(directoryExists(directory.path("a/b").c_str()));
}

TEST_F(FaultySystem, WithoutRecordTypesALinkIsStillNotFollowed) {
    directory.write("outside/file", "kept");
    directory.write("tree/folder/file", "");
    std::filesystem::create_directory_symlink(directory.path("outside"), directory.path("tree/link"));
    recordsHaveTypes = false;

    for (DirectoryIterator entry(directory.path("tree").c_str()); entry != DirectoryIterator::end(); ++entry) {
        EXPECT_TRUE(entry->isDirectory());
        EXPECT_EQ(entry->isLink(), std::string_view(entry->getName()) == "link");
    }
    EXPECT_EQ(directoryRemoveRecursively(directory.path("tree").c_str()), SYSRC_OK);
    EXPECT_EQ(directory.read("outside/file"), "kept");
}

TEST_F(FaultySystem, TheCreationMaskIsReadWithoutEverWideningIt) {
    const mode_t common = commonMaskBits;
    const mode_t mask = ::umask(0);
    ::umask(mask);
    EXPECT_EQ(UMASK, static_cast<int>(mask));
    EXPECT_EQ(common, mask & 077);
}

TEST_F(FaultySystem, AMappingThatCannotBeWrittenBackEndsTheProcess) {
    const auto mapping =
        MemoryMapping::open(zemtc::allocator::global_allocator(), source.c_str(), 4, 0, MemoryMapping::WRITABLE);
    errors["msync"] = {EIO};
    testing::expectProcessEnds({{"flush", "rc=5", [&] { mapping->flushMapping(); }}});
}

TEST_F(FaultySystem, FailuresThatNoCallerHearsOfAreTraced) {
    testing::RecordedTopics trace{&DiagnoseClient::TRACE_BASIS};
    auto mapping = MemoryMapping::open(zemtc::allocator::global_allocator(), source.c_str(), 4, 2, 0);

    errors = {{"munmap", {EINVAL}}, {"socket", {EMFILE}}};
    mapping.reset();
    EXPECT_FALSE(SystemClient::impl::getFirstMACAddress());
    EXPECT_THAT(trace.take(),
                testing::MatchesRegex("Unmap failed \\(~MemoryMapping\\(\\)\\): RC=22, length=6, base=0x.*\n"
                                      "Cannot open socket: 24-Too many open files\n"));
}

}  // namespace
}  // namespace FileAccessClient
