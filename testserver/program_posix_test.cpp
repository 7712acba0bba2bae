// The server as a process of its own, with its database file.
#include "testserver/program.hpp"

#include <gmock/gmock.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"
#include "testserver/libcrypto.hpp"
#include "testserver/test_client.hpp"

// It needs the sqlite3 program.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) && defined(__x86_64__)

namespace testserver {
namespace {

using testing::HasSubstr;
using testing::Not;

Bytes sha256(ByteView data) {
    Bytes digest(32, '\0');
    SHA256(bytesOf(data), data.size(), roomOf(digest));
    return digest;
}

Bytes hmac(ByteView key, ByteView data) {
    Bytes digest(32, '\0');
    HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), bytesOf(data), data.size(), roomOf(digest), nullptr);
    return digest;
}

/// The proof of Secret1 by SCRAM-SHA-256, for a salt and a server's challenge.
Bytes proveSecret(const Parameters& fields) {
    Bytes ownChallenge = counting(0, 64);
    std::ranges::reverse(ownChallenge);
    const Bytes key = sha256(hmac("Secret1", fields.at(0)));
    Bytes proof = hmac(sha256(key), fields.at(0) + fields.at(1) + ownChallenge);
    std::ranges::transform(proof, key, proof.begin(), std::bit_xor<char>());
    return proof;
}

/// The program in a child process, on the file "shop.db".
class Program {
public:
    explicit Program(const testing::TemporaryDirectory& directory) {
        const std::string database = directory.path("shop.db");
        const std::string password = directory.write("password", "Secret1\r\n");
        int ends[2] = {};
        std::fflush(stdout);
        if (::pipe(ends) != 0 || (m_process = ::fork()) < 0) {
            throw std::runtime_error("no child process");
        }
        if (m_process == 0) {
            ::alarm(120);  // should the test itself be killed
            ::dup2(ends[1], STDOUT_FILENO);
            ::_exit(runProgram(
                {"--database", database, "--password-file", password, "--method", kScramSha256, "--verbose"}));
        }
        ::close(ends[1]);
        m_output.reset(::fdopen(ends[0], "r"));
        const std::string address = readUpTo('\n');
        m_port = static_cast<std::uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)));
    }

    ~Program() {
        if (m_process > 0) {
            end(SIGKILL);
        }
    }

    RawClient connect() const { return {m_port, proveSecret}; }

    /// Returns the exit status, or -1 when the signal has killed it.
    int end(int signal) {
        int status = 0;
        ::kill(m_process, signal);
        ::waitpid(std::exchange(m_process, 0), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    std::string readUpTo(int last) {
        std::string text;
        for (int next = 0; (next = std::fgetc(m_output.get())) != last && next != EOF;) {
            text += static_cast<char>(next);
        }
        return text;
    }

private:
    pid_t m_process = 0;
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> m_output{nullptr, std::fclose};
    std::uint16_t m_port = 0;
};

TEST(TheProgram, LeavesInItsFileWhatWasCommittedAndNothingElse) {
    const testing::TemporaryDirectory directory;
    const auto namesInFile = [&] {
        return testing::runCommand("sqlite3 -init /dev/null -batch " + directory.path("shop.db") +
                                   " 'PRAGMA integrity_check; SELECT NAME FROM T ORDER BY ID'");
    };

    Program killed(directory);
    RawClient writer = killed.connect();
    writer.direct("CREATE TABLE T (ID INTEGER PRIMARY KEY, NAME NVARCHAR(12))");
    writer.direct("INSERT INTO T VALUES (1, 'kept')");
    EXPECT_NE(writer.direct("INSERT OR FAIL INTO T VALUES (2, 'failed'), (1, 'failed')").error(), 0);
    writer.ask(MessageType::Commit);
    // This is more than SQLite's cache holds, and so reaches the disk.
    EXPECT_EQ(writer.direct("INSERT INTO T VALUES (3, 'open'), (4, zeroblob(5000000))").error(), 0);
    EXPECT_EQ(killed.connect().direct("SELECT NAME FROM T").rows(), toHex("\4kept"));
    killed.end(SIGKILL);
    EXPECT_EQ(namesInFile(), "0\nok\nkept\n");

    Program stopped(directory);
    writer = stopped.connect();
    writer.commits = true;
    writer.direct("INSERT INTO T VALUES (5, 'more')");
    writer.commits = false;
    writer.direct("DELETE FROM T");
    EXPECT_EQ(stopped.end(SIGTERM), 0);
    EXPECT_EQ(namesInFile(), "0\nok\nkept\nmore\n");
    EXPECT_THAT(stopped.readUpTo(EOF), testing::AllOf(HasSubstr("message type 2,"), Not(HasSubstr("INSERT"))));
}

}  // namespace
}  // namespace testserver

#endif
