#include "zemt/iostream.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "testing/temporary_directory.hpp"
#include "testing/threads.hpp"
#include "zemt/import.hpp"
#include "zemt/std_streambuf.hpp"

namespace zemtc {
namespace {

using Writes = std::vector<std::string>;

/// Puts `replacement`, which it closes, in the place of a standard descriptor for a scope.
class Redirection {
public:
    Redirection(int descriptor, int replacement) : descriptor_(descriptor), saved_(dup(descriptor)) {
        std::fflush(nullptr);
        dup2(replacement, descriptor);
        close(replacement);
    }
    ~Redirection() {
        dup2(saved_, descriptor_);
        close(saved_);
    }

private:
    int descriptor_;
    int saved_;
};

/// The single writes that `work` causes on a console stream of its own.
template <class Work>
Writes writesOf(std_streambuf::StreamName name, Work work) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends), 0);
    {
        const Redirection redirection(name, ends[0]);
        std_streambuf buffer(name);
        ostream stream(&buffer);
        work(stream);
    }
    Writes writes;
    char block[2048];
    for (ssize_t count = 0; (count = read(ends[1], block, sizeof block)) > 0;) {
        writes.emplace_back(block, count);
    }
    close(ends[1]);
    return writes;
}

class Console : public testing::Test {
protected:
    ~Console() override { zemtc_extern::import::set_standard_prefix(nullptr); }

    static void prefixLinesWithP() {
        zemtc_extern::import::set_standard_prefix([](char*, std::size_t) { return "P"; });
    }

    static Writes flushed(std::string_view text) {
        return writesOf(std_streambuf::StandardOutput, [&](ostream& stream) { (stream << text).flush().flush(); });
    }
};

// Stands first, so that the threads are the ones that make the streams.
TEST_F(Console, IsMadeOnceUnderConcurrentFirstUse) {
    const ostream* ties[4] = {};
    testing::onThreads(4, [&](int index) {
        getStandardError();
        ties[index] = getStandardInput().tie();
    });
    for (const ostream* const tie : ties) {
        EXPECT_EQ(tie, &getStandardOutput());
    }
}

TEST_F(Console, WritesLineByLine) {
    EXPECT_EQ(flushed("a\nb"), (Writes{"a\n", "b"}));
    EXPECT_EQ(flushed({"ab\0cd\n", 6}), (Writes{"cd\n"}));
    const std::string line = std::string(999, 'a') + '\n';
    EXPECT_EQ(flushed(line + line), (Writes{line, line}));
}

TEST_F(Console, PutsThePrefixBeforeEachLineOnce) {
    prefixLinesWithP();
    EXPECT_EQ(flushed("a\nb\n"), (Writes{"P\t", "a\n", "P\t", "b\n"}));
    EXPECT_EQ(flushed(std::string(1500, 'a')), (Writes{"P\t", std::string(1024, 'a'), std::string(476, 'a')}));

    zemtc_extern::import::set_standard_prefix([](char*, std::size_t) {
        static const std::string tooLong(200, 'p');
        return tooLong.c_str();
    });
    EXPECT_EQ(flushed("a"), (Writes{std::string(127, 'p') + '\t', "a"}));
}

TEST_F(Console, HoldsBackTwoCharactersOfErrors) {
    EXPECT_EQ(writesOf(std_streambuf::StandardError, [](ostream& stream) { stream << "abcdef"; }),
              (Writes{"ab", "cd"}));
}

TEST_F(Console, WaitsForAFullNonBlockingDescriptor) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    std::string expected;
    while (write(ends[1], ".", 1) == 1) {
        expected += '.';
    }
    std::string text;
    for (int i = 0; i < 20000; ++i) {
        text += std::to_string(i) + (i % 100 == 0 ? '\n' : ' ');
    }
    std::string received;
    std::jthread reader([&] {
        char block[100];
        for (ssize_t count = 0; (count = read(ends[0], block, sizeof block)) > 0;) {
            received.append(block, static_cast<std::size_t>(count));
        }
    });
    {
        const Redirection redirection(STDOUT_FILENO, ends[1]);
        std_streambuf buffer(std_streambuf::StandardOutput);
        ostream stream(&buffer);
        (stream << text.c_str()).flush();
    }
    reader.join();
    close(ends[0]);
    EXPECT_TRUE(received == expected + text);
}

TEST_F(Console, NeitherLosesNorRepeatsTextAfterAFailedWrite) {
    prefixLinesWithP();
    const testing::TemporaryDirectory directory;
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
    const std::string expected = "P\tone\nP\ttwo\nP\tthree";
    for (rlim_t accepted = 0; accepted < expected.size(); ++accepted) {
        SCOPED_TRACE(accepted);
        const rlimit cutting{accepted, usual.rlim_max};
        int firstResult = 0;
        int secondResult = -1;
        {
            const Redirection redirection(STDOUT_FILENO, creat(directory.path("output").c_str(), 0600));
            std_streambuf buffer(std_streambuf::StandardOutput);
            buffer.sputn("one\ntwo\nthree", 13);
            setrlimit(RLIMIT_FSIZE, &cutting);
            firstResult = buffer.pubsync();
            setrlimit(RLIMIT_FSIZE, &usual);
            secondResult = buffer.pubsync();
        }
        EXPECT_EQ(firstResult, -1);
        EXPECT_EQ(secondResult, 0);
        EXPECT_EQ(directory.read("output"), expected);
    }
}

TEST_F(Console, FlushesOutputBeforeItReads) {
    const testing::TemporaryDirectory directory;
    const std::string input = directory.write("input", std::string(1022, ' ') + "12345");
    int number = 0;
    {
        const Redirection in(STDIN_FILENO, open(input.c_str(), O_RDONLY));
        const Redirection out(STDOUT_FILENO, creat(directory.path("output").c_str(), 0600));
        getStandardOutput() << "number? ";
        getStandardInput() >> number;
    }
    EXPECT_EQ(directory.read("output"), "number? ");
    EXPECT_EQ(number, 12345);
    EXPECT_EQ(getStandardInput().rdstate(), ios::eofbit);
}

TEST_F(Console, RefusesTheWrongDirection) {
    EXPECT_EQ(getStandardInput().rdbuf()->sputc('a'), -1);
    EXPECT_EQ(getStandardError().rdbuf()->sgetc(), -1);
    EXPECT_EQ(getStandardError().rdbuf()->in_avail(), -1);
}

}  // namespace
}  // namespace zemtc
