// Children of a program with threads, forked at any moment. The address sanitizer and the emulators of other processors
// have locks of their own that a child can't get.
#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__)
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <random>
#include <thread>

#include "testing/api_fixture.hpp"
#include "testing/temporary_directory.hpp"

namespace {

using namespace testing;

/// Global, as in many programs: a child that calls `exit` destroys it.
std::optional<Corvane::Corvane_Environment> environment;

/// Returns how the child ended: an exit code, or the negative number of a signal.
template <class Action>
int endOfChild(Action action) {
    std::fflush(nullptr);
    const pid_t child = ::fork();
    if (child == 0) {
        ::alarm(60);
        action();
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

/// Makes the environment, whose trace goes into the file.
void startTracing(const std::string& file) {
    environment.emplace(GetClientRuntime(nullptr, 0));
    Corvane::Corvane_ConnectProperties options;
    options.setProperty("SQL", "1");
    options.setProperty("FILENAME", file.c_str());
    environment->setTraceOptions(options);
}

// Comes first, so that nothing is loaded yet.
TEST(Fork, AChildLogsOnThoughItsParentWasSettingUpItsCryptography) {
    testserver::CheckedServer server(quickServer());
    const auto logOn = [&] {
        Corvane::Corvane_Connection* const connection = environment->createConnection();
        return connection->connect(server.address().c_str(), "", "DEMO", "Secret1") == CORVANE_OK;
    };
    std::mt19937 random(1);
    for (int round = 0; round < 20 && !HasFailure(); ++round) {
        const std::chrono::microseconds delay(random() % 8000);
        EXPECT_EQ(endOfChild([&] {
                      environment.emplace(GetClientRuntime(nullptr, 0));
                      std::jthread other(logOn);
                      std::this_thread::sleep_for(delay);
                      ::_exit(endOfChild([&] { ::_exit(logOn() ? 0 : 2); }));
                  }),
                  0);
    }
}

TEST(Fork, AWorkersTraceIsWrittenToItsEndAndItsParentsOnlyOnce) {
    const TemporaryDirectory directory;
    testserver::CheckedServer server(quickServer());
    startTracing(directory.path("trace"));
    const auto run = [&](const char* sql) {
        Corvane::Corvane_Connection* const connection = environment->createConnection();
        EXPECT_EQ(connection->connect(server.address().c_str(), "", "DEMO", "Secret1"), CORVANE_OK);
        EXPECT_EQ(connection->createStatement()->execute(sql), CORVANE_OK);
    };
    run("SELECT 'parent' FROM DUMMY");
    EXPECT_EQ(endOfChild([&] {
                  run("SELECT 'worker' FROM DUMMY");
                  std::exit(HasFailure() ? 1 : 0);
              }),
              0);
    environment.reset();

    const std::string trace = directory.read("trace");
    const auto count = [&trace](const std::string& text) {
        int found = 0;
        for (std::size_t at = trace.find(text); at != std::string::npos; at = trace.find(text, at + 1)) {
            ++found;
        }
        return found;
    };
    EXPECT_GT(count("'worker'"), 0);
    EXPECT_EQ(count("'parent'"), count("'worker'"));
}

TEST(Fork, AChildEndsWhateverTheThreadsOfItsParentWereDoing) {
    const TemporaryDirectory directory;
    testserver::Settings settings = quickServer();
    settings.recordsRequests = settings.checksRequests = false;
    testserver::CheckedServer server(settings);
    startTracing(directory.path("trace"));

    const auto connect = [&] {
        Corvane::Corvane_Connection* const connection = environment->createConnection();
        EXPECT_EQ(connection->connect(server.address().c_str(), "", "DEMO", "Secret1"), CORVANE_OK);
        return connection;
    };
    Corvane::Corvane_Connection* const idle = connect();
    std::atomic<bool> isOver = false;
    std::vector<std::jthread> threads;
    for (int count = 0; count < 3; ++count) {
        threads.emplace_back([&isOver, connection = connect()] {
            Corvane::Corvane_Statement* const statement = connection->createStatement();
            while (!isOver) {
                EXPECT_EQ(statement->execute("SELECT 1 FROM DUMMY"), CORVANE_OK);
            }
        });
    }

    const auto releaseAndFailToExecute = [&] {
        environment->releaseConnection(idle);
        ::execl("/no/such/program", "program", nullptr);
        std::exit(127);
    };
    std::mt19937 random(1);
    for (int round = 0; round < 60 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 2000));
        EXPECT_EQ(endOfChild([] { std::exit(0); }), 0);
        EXPECT_EQ(endOfChild(releaseAndFailToExecute), 127);
    }
    isOver = true;
    threads.clear();
    environment.reset();
    EXPECT_NE(directory.read("trace"), "");
}

}  // namespace
#endif
