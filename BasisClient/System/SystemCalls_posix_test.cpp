#include "BasisClient/System/SystemCalls.hpp"

#include <gmock/gmock.h>
#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstring>
#include <string>
#include <thread>

#include "BasisClient/System/FileDescriptor.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "BasisClient/System/UniqueId.hpp"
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
        m_thread = std::jthread([target = ::pthread_self()](const std::stop_token& stop) {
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
    const Pipe pipe;
    std::string sent(300'000, '\0');
    for (std::size_t index = 0; index < sent.size(); ++index) {
        sent[index] = static_cast<char>(index % 251);
    }
    const Interrupter interrupter;
    const std::jthread writer([&] {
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
    const Pipe pipe;
    pollfd silent{pipe.ends[0], POLLIN, 0};
    const Interrupter interrupter;
    const auto start = std::chrono::steady_clock::now();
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
    const Pipe pipe;
    ::fcntl(pipe.ends[0], F_SETFL, O_NONBLOCK);
    char byte = 0;
    EXPECT_EQ(UX::read(pipe.ends[0], &byte, 1), -1);
    EXPECT_EQ(errno, EAGAIN);
}

TEST(SystemCalls, StopAFullReadAtTheEndOfTheFile) {
    const testing::TemporaryDirectory directory;
    const FileDescriptor file(UX::open(directory.write("file", "abcdef").c_str(), O_RDWR, 0));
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

TEST(UniqueId, IsNotThatOfAForkedProcess) {
    std::pair<std::uint64_t, std::uint64_t> ids[2] = {};
    BasisClient::generateGuid(ids[0].first, ids[0].second);
    const Pipe pipe;
    const pid_t child = ::fork();
    BasisClient::generateGuid(ids[0].first, ids[0].second);
    if (child == 0) {
        const bool isWritten = ::write(pipe.ends[1], &ids[0], sizeof ids[0]) == sizeof ids[0];
        ::_exit(isWritten ? 0 : 1);
    }
    ASSERT_EQ(::read(pipe.ends[0], &ids[1], sizeof ids[1]), sizeof ids[1]);
    ::waitpid(child, nullptr, 0);
    EXPECT_NE(ids[0].second, ids[1].second);
}

}  // namespace
}  // namespace SystemClient
