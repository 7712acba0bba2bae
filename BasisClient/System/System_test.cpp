// The system-call wrappers, the environment, unique ids and file mapping.

#include <gmock/gmock.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstring>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/FileDescriptor.hpp"
#include "BasisClient/System/MemoryMapping.hpp"
#include "BasisClient/System/UniqueId.hpp"
#include "BasisClient/System/impl/HardwareAddress.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/process_end.hpp"
#include "testing/temporary_directory.hpp"

namespace SystemClient {
namespace {

using namespace std::chrono_literals;

struct Pipe {
    Pipe() { EXPECT_EQ(UX::pipe(ends), 0); }
    ~Pipe() {
        ::close(ends[0]);
        ::close(ends[1]);
    }

    int ends[2];
};

/// Interrupts the system calls of the thread that creates it, again and again, as a profiler does.
class Interrupter {
public:
    Interrupter() {
        struct sigaction action {};
        action.sa_handler = [](int) { ++delivered; };
        ::sigaction(SIGUSR1, &action, nullptr);
        delivered = 0;
        m_thread = std::jthread([target = ::pthread_self()](std::stop_token const& stop) {
            while (!stop.stop_requested()) {
                ::pthread_kill(target, SIGUSR1);
                std::this_thread::sleep_for(1ms);
            }
        });
    }

    static inline std::atomic<int> delivered = 0;

private:
    std::jthread m_thread;
};

TEST(SystemCalls, FinishTransfersThatSignalsInterrupt) {
    Pipe const pipe;
    std::string sent(300'000, '\0');
    for (std::size_t index = 0; index < sent.size(); ++index) {
        sent[index] = static_cast<char>(index % 251);
    }
    Interrupter const interrupter;
    std::jthread const writer([&] {
        while (Interrupter::delivered < 5) {
            std::this_thread::yield();
        }
        EXPECT_EQ(UX::writeFull(pipe.ends[1], sent.data(), sent.size()), std::ssize(sent));
    });
    std::string received(sent.size(), '\0');
    EXPECT_EQ(UX::readFull(pipe.ends[0], received.data(), received.size()), std::ssize(sent));
    EXPECT_TRUE(received == sent);
}

TEST(SystemCalls, WaitTheirTimeOnceUnderSignals) {
    Pipe const pipe;
    pollfd silent{pipe.ends[0], POLLIN, 0};
    Interrupter const interrupter;
    auto const start = std::chrono::steady_clock::now();
    EXPECT_EQ(UX::poll(&silent, 1, 40), 0);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 40ms);
    EXPECT_EQ(UX::sleep(10), 0);
}

TEST(SystemCalls, KeepTheErrorNumberOnSuccessAndReportTheirOwn) {
    errno = EINTR;
    EXPECT_EQ(UX::access("/", F_OK), 0);
    EXPECT_EQ(errno, EINTR);
    EXPECT_EQ(UX::close(-1), -1);
    EXPECT_EQ(errno, EBADF);
}

TEST(SystemCalls, GiveUpOnALastingShortage) {
    Pipe const pipe;
    ::fcntl(pipe.ends[0], F_SETFL, O_NONBLOCK);
    char byte = 0;
    EXPECT_EQ(UX::read(pipe.ends[0], &byte, 1), -1);
    EXPECT_EQ(errno, EAGAIN);
}

TEST(SystemCalls, StopAFullReadAtTheEndOfTheFile) {
    testing::TemporaryDirectory const directory;
    FileDescriptor const file(UX::open(directory.write("file", "abcdef").c_str(), O_RDWR, 0));
    char text[10] = "";
    EXPECT_EQ(UX::pwriteFull(file.get(), "XY", 2, 3), 2);
    EXPECT_EQ(UX::preadFull(file.get(), text, 9, 2), 4);
    EXPECT_STREQ(text, "cXYf");
}

TEST(SystemCalls, HandOutWholePages) {
    std::size_t length = getSystemPageSize() + 1;
    void* const pages = UX::allocSystemPagesUncached(length, false);
    ASSERT_EQ(length, 2 * getSystemPageSize());
    std::memset(pages, 1, length);
    EXPECT_TRUE(UX::freeSystemPagesUncached(pages, length - 1));
    length = SIZE_MAX;
    EXPECT_EQ(UX::allocSystemPagesUncached(length, true), nullptr);
}

TEST(SystemCalls, ExplainErrorNumbers) {
    char buffer[100];
    EXPECT_STREQ(UX::translate_errno(ENOSPC, 1, buffer, sizeof buffer), "ENOSPC: system imposed limit exceeded");
    EXPECT_STREQ(UX::translate_errno(ENOSPC, 0, buffer, sizeof buffer), std::strerror(ENOSPC));
}

TEST(Environment, TellsEmptyFromUnset) {
    ::unsetenv("DIR_GLOBAL");
    ::unsetenv("ORVIK_DIR_GLOBAL");
    EXPECT_STREQ(Environment::getenv("DIR_GLOBAL", "default"), "default");
    EXPECT_EQ(Environment::getGlobalDir(), nullptr);

    EXPECT_TRUE(Environment::setenv("DIR_GLOBAL", "", true));
    EXPECT_TRUE(Environment::setenv("ORVIK_DIR_GLOBAL", "second", true));
    EXPECT_STREQ(Environment::getenv("DIR_GLOBAL", "default"), "");
    EXPECT_STREQ(Environment::getGlobalDir(), "second");
    EXPECT_TRUE(Environment::setenv("DIR_GLOBAL", "first", true));
    EXPECT_STREQ(Environment::getGlobalDir(), "first");
}

TEST(Environment, NamesTheProgramWithoutItsArguments) {
    EXPECT_STREQ(Environment::getExecutable(true), program_invocation_short_name);
    EXPECT_STREQ(Environment::getExecutable(false), program_invocation_name);
}

/// One raw CRC-32C step, bit by bit.
std::uint64_t crc32c(std::uint32_t crc, std::uint32_t word) {
    crc ^= word;
    for (int bit = 0; bit < 32; ++bit) {
        crc = (crc >> 1) ^ ((crc & 1) != 0 ? 0x82F63B78 : 0);
    }
    return crc;
}

TEST(UniqueId, MixesAddressProcessAndTimeIntoTheNodeWord) {
    std::uint64_t const time = 0x18D5F000000;
    EXPECT_EQ(impl::makeNodeWord(impl::HardwareAddress{0xF1, 2, 3, 4, 0x85, 0xE6}, 4711, time),
              crc32c(4711, 0x85040302) << 32 | 0xF1E60018);
    EXPECT_EQ(impl::makeNodeWord(std::nullopt, 4711, time), crc32c(4711, 0x5FFF05A1) << 32 | 0x00800018);
}

TEST(UniqueId, ConcurrentCallersGetConsecutiveIdsOfOneNode) {
    std::vector<std::pair<std::uint64_t, std::uint64_t>> ids(4000);
    std::vector<std::jthread> threads;
    for (std::size_t first = 0; first < 4; ++first) {
        threads.emplace_back([&ids, first] {
            for (std::size_t index = first; index < ids.size(); index += 4) {
                BasisClient::generateGuid(ids[index].second, ids[index].first);
            }
        });
    }
    threads.clear();
    std::set const distinct(ids.begin(), ids.end());
    EXPECT_EQ(distinct.size(), ids.size());
    EXPECT_EQ(distinct.begin()->first, distinct.rbegin()->first);
    EXPECT_EQ(distinct.rbegin()->second - distinct.begin()->second, ids.size() - 1);
}

struct Mapping : testing::Test {
    static constexpr std::uint64_t ALL = MemoryMapping::TO_END_OF_FILE;

    auto open(std::uint64_t size, std::uint64_t offset, int flags) {
        return MemoryMapping::open(allocator, path.c_str(), size, offset, flags);
    }

    bool isMapped() const {
        std::ostringstream maps;
        maps << std::ifstream("/proc/self/maps").rdbuf();
        return maps.str().find(path) != std::string::npos;
    }

    testing::FailingAllocator allocator;
    testing::TemporaryDirectory directory;
    std::uint64_t const offset = getSystemPageSize() + 904;
    std::string const path = directory.write("file", std::string(offset, '.') + "tail");
};

TEST_F(Mapping, StartsAtAnyOffsetAndLastsUntilTheLastRelease) {
    auto mapping = open(ALL, offset, 0);
    EXPECT_EQ(mapping->getOffsetInPage(), 904U);
    EXPECT_EQ(std::string(static_cast<char*>(mapping->getData()), mapping->getSize()), "tail");
    mapping->addReference();
    mapping->release();
    EXPECT_TRUE(isMapped());
    mapping.reset();
    EXPECT_FALSE(isMapped());
}

TEST_F(Mapping, ChangesTheFileUnlessPrivate) {
    auto const shared = open(4, offset, MemoryMapping::WRITABLE);
    auto const isolated = open(4, offset, MemoryMapping::WRITABLE | MemoryMapping::PRIVATE);
    static_cast<char*>(isolated->getData())[1] = 'o';
    static_cast<char*>(shared->getData())[0] = 'm';
    shared->flushMapping();
    EXPECT_EQ(directory.read("file").substr(offset), "mail");
}

TEST_F(Mapping, LeavesNothingBehindWhenItFails) {
    auto const failure = [&](std::uint64_t size, std::uint64_t from) {
        return testing::messageOf<zemtc::exception>([&] { open(size, from, 0); });
    };
    auto const openError = [&](int error) {
        return testing::StartsWith("Error open memory mapping " + path + ", rc=" + std::to_string(error));
    };
    int const freeDescriptor = FileDescriptor(::dup(0)).get();

    EXPECT_THAT(failure(ALL, offset + 14), openError(EINVAL));
    EXPECT_THAT(failure(ALL - 10, offset), openError(EOVERFLOW));
    EXPECT_THAT(failure(0, 0), openError(EINVAL));
    allocator.failAt(1);
    EXPECT_THROW(open(ALL, 0, 0), std::bad_alloc);
    EXPECT_FALSE(isMapped());
    ::unlink(path.c_str());
    EXPECT_THAT(failure(1, 0), openError(ENOENT));
    EXPECT_EQ(FileDescriptor(::dup(0)).get(), freeDescriptor);
}

TEST_F(Mapping, EndsTheProcessWhenItCannotBeFlushed) {
    testing::expectProcessEnds({
        {"read-only", "2050033", [&] { open(4, 0, 0)->flushMapping(); }},
        {"private", "2050033", [&] { open(4, 0, MemoryMapping::WRITABLE | MemoryMapping::PRIVATE)->flushMapping(); }},
    });
}

}  // namespace
}  // namespace SystemClient
