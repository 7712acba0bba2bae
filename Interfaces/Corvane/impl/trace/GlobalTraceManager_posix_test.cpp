// Where the trace options come from: the environment, the shared file and the user configuration.

#include "Interfaces/Corvane/impl/trace/GlobalTraceManager.hpp"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>

#include "Interfaces/Corvane/impl/trace/Configuration.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEnvironment.hpp"
#include "testing/trace_fixture.hpp"

namespace {

namespace fs = std::filesystem;
using namespace Corvane;
using testing::HasSubstr;

class Settings : public testing::TraceFixture {
protected:
    Settings() { TraceEnvironment::read(); }
    ~Settings() override {
        ::unsetenv("ZQB_CORVANE_TRACEFILE");
        ::unsetenv("ZQB_CORVANE_TRACEOPTS");
        ::unsetenv("ZQB_USE_IDENT");
    }

    void setEnvironment(const std::string& file, const char* options) {
        ::setenv("ZQB_CORVANE_TRACEFILE", files.path(file).c_str(), 1);
        ::setenv("ZQB_CORVANE_TRACEOPTS", options, 1);
    }

    /// Does what a tool would: writes this process's part of the shared file and advances the change counter.
    void announce(const std::string& options) {
        const std::int32_t process = ::getpid();
        ++m_changes;
        std::fstream file(store.path("CORVANE.shm"), std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(256).write(reinterpret_cast<const char*>(&process), 4);
        file.seekp(264).write(options.c_str(), std::ssize(options) + 1);
        file.seekp(0).write(reinterpret_cast<const char*>(&m_changes), 4);
    }

    std::uint64_t flagsAfterCheck() {
        runtime().getTraceManager()->reloadIfChanged();
        return global().getTraceStreamer().getFlags();
    }

    template <class Action>
    static int errorOf(Action action) {
        try {
            action();
        } catch (const zemtc::exception& error) {
            error.mark_processed();
            return error.error_no();
        }
        return 0;
    }

    /// Runs `work` in a child that then exits in the ordinary way, and returns that child's id.
    template <class Work>
    static pid_t inChild(Work work) {
        const pid_t child = ::fork();
        if (child == 0) {
            work();
            std::exit(0);
        }
        int status = -1;
        ::waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
        return child;
    }

    zemtc::string error{allocator};
    char text[1100] = "";

private:
    std::uint32_t m_changes = 0;
};

constexpr std::uint64_t SQL = 0x0F00F000;
constexpr std::uint64_t CSE = 0xF0000000;

// This one comes first: the rule holds for the first trace file of a process.
TEST_F(Settings, TheEnvironmentsFileIsLeftAloneIfItExists) {
    files.write(".trc", "precious");  // without a base name it gets no time stamp
    setEnvironment(".trc", "SQL,FLUSH");
    say(global(), "line");
    EXPECT_THAT(fileNames(), testing::ElementsAre(".trc"));
    EXPECT_EQ(files.read(".trc"), "precious");
}

TEST_F(Settings, AnotherProcessSwitchesTheTraceThroughTheSharedFile) {
    const std::string longName = std::string(200, 'd') + "/../";
    fs::create_directory(files.path(longName.substr(0, 200)));
    Configuration::setTraceFileName({}, files.path(longName + longName + longName + "j\xC3\xB6rg").c_str(), error);
    EXPECT_EQ(flagsAfterCheck(), 0U);

    announce("a");
    EXPECT_EQ(flagsAfterCheck(), SQL);
    EXPECT_EQ(store.read("CORVANE.shm")[260], 1) << "the read count";
    say(global(), "line");
    announce("R");
    EXPECT_EQ(flagsAfterCheck(), SQL) << "nothing is stored";
    announce("");
    EXPECT_EQ(flagsAfterCheck(), 0U);
    EXPECT_EQ(linesOf("j\xC3\xB6rg"), "line\n");

    Configuration::setTraceFlags({}, "C", error);
    EXPECT_EQ(flagsAfterCheck(), 0U) << "no change was announced";
    announce("R");
    EXPECT_EQ(flagsAfterCheck(), CSE);
    announce("a" + std::string(254, ':') + "C:C:C");
    EXPECT_EQ(flagsAfterCheck(), SQL) << "a text without a terminator ends with its part";
}

TEST_F(Settings, AChangeThatComesDuringALoadIsTakenNext) {
    Configuration::setTraceFlags({}, "a", error);
    bool isAnnounced = false;
    std::function<void()> onText = [&] {
        if (!std::exchange(isAnnounced, true)) {
            announce("C");
        }
    };
    global().setTraceCallback([](const char*, int, const char*, std::size_t,
                                 void* context) { (*static_cast<std::function<void()>*>(context))(); },
                              &onText);
    runtime().getTraceManager()->loadRuntimeTraceOptions(true);
    EXPECT_EQ(flagsAfterCheck(), CSE);
    global().setTraceCallback(nullptr, nullptr);
}

TEST_F(Settings, BothVariablesTogetherWinOverEverything) {
    Configuration::setTraceFileName({}, files.path("stored").c_str(), error);
    Configuration::setTraceFlags({}, "C", error);
    ::setenv("ZQB_CORVANE_TRACEOPTS", "SQL", 1);
    EXPECT_EQ(flagsAfterCheck(), CSE);

    setEnvironment(".trc", "SQL");
    runtime().getTraceManager()->loadRuntimeTraceOptions(true);
    announce("");
    EXPECT_EQ(flagsAfterCheck(), SQL);

    const std::size_t length = files.path(".trc").size();
    EXPECT_EQ(Configuration::getTraceFileName({}, {text, length}, error), Configuration::BUFFER_TOO_SMALL);
    EXPECT_STREQ(text, "");
    EXPECT_EQ(Configuration::getTraceFileName({}, {text, length + 1}, error), Configuration::OK);
    EXPECT_EQ(text, files.path(".trc"));
    EXPECT_EQ(Configuration::getTraceFlags({}, text, error), Configuration::OK);
    EXPECT_STREQ(text, "a15");
}

TEST_F(Settings, ARuntimeWorksWithoutAProfileDirectory) {
    ::setenv("ZQB_USE_STORE_PATH", store.path("missing").c_str(), 1);
    EXPECT_EQ(flagsAfterCheck(), 0U);
    EXPECT_EQ(Configuration::getTraceFlags({}, text, error), Configuration::FAILED);
    EXPECT_THAT(error.c_str(), testing::StartsWith("profile path error: "));
}

Tracer* lateWriter = nullptr;

/// Stands for a thread that still runs when the static objects have been destroyed.
[[gnu::destructor]] void writeLate() {
    if (lateWriter != nullptr) {
        lateWriter->write("late\n", 5);
    }
}

TEST_F(Settings, TheEndOfTheProcessWritesEveryFileAndCallsNoCallback) {
    inChild([&] {
        Tracer& parent = *GetClientRuntime(nullptr, 0)->getTracer();
        parent.setFileNameTemplate(files.path("%c").c_str());
        parent.setTraceOptions("SQL", false);
        static Tracer* const connections[] = {new Tracer(allocator, parent, {1}), new Tracer(allocator, parent, {2})};
        lateWriter = connections[0];
        say(*connections[0], "pending");

        static bool isEnding = false;
        connections[1]->setTraceCallback(
            [](const char*, int, const char*, std::size_t, void*) {
                if (isEnding) {
                    std::_Exit(1);
                }
            },
            nullptr);
        connections[1]->setTraceOptions("a:E10", true);
        say(*connections[1], "held back");
        connections[1]->markError(10);
        isEnding = true;
    });
    EXPECT_EQ(linesOf("ccid1"), "pending\nlate\n");
}

// ---- The user configuration

TEST_F(Settings, AreRecordsOfTheSecureStore) {
    std::uint64_t live = 9;
    std::uint64_t deleted = 9;
    EXPECT_EQ(Configuration::countEntries({}, error, live, deleted), Configuration::OK);
    EXPECT_EQ(live + deleted, 0U);
    EXPECT_EQ(Configuration::getTraceFlags({}, text, error), Configuration::NOT_FOUND);
    EXPECT_THAT(error.c_str(), testing::StartsWith("(QSEC_PLIMSEC_RC 1) "));
    EXPECT_EQ(Configuration::getTraceFileName({}, text, error), Configuration::OK);
    EXPECT_STREQ(text, "corvanetrace-%p.prt");
    EXPECT_TRUE(error.empty());

    EXPECT_EQ(Configuration::setTraceFileName({}, std::string(1024, 'x').c_str(), error), Configuration::FAILED);
    EXPECT_EQ(Configuration::setTraceFileName({}, std::string(1023, 'x').c_str(), error), Configuration::OK);
    EXPECT_EQ(Configuration::setTraceFlags({.section = "small"}, "a", error), Configuration::FAILED);
    EXPECT_EQ(Configuration::setTraceFlags({.userName = "bob"}, "a", error), Configuration::FAILED);
    EXPECT_EQ(Configuration::setTraceFlags({.section = ""}, "0123456789", error), Configuration::OK);
    EXPECT_EQ(Configuration::getTraceFlags({.section = "CORVANE"}, {text, 11}, error), Configuration::OK);
    EXPECT_EQ(Configuration::getTraceFlags({}, {text, 10}, error), Configuration::FAILED);
    EXPECT_STREQ(text, "012345678");
    EXPECT_THAT(error.c_str(), HasSubstr("truncated"));
    ::setenv("ZQB_USE_IDENT", "team", 1);
    EXPECT_EQ(Configuration::getTraceFlags({}, text, error), Configuration::OK) << "it counts for user keys only";

    Configuration::countEntries({}, error, live, deleted);
    EXPECT_EQ(std::pair(live, deleted), std::pair(std::uint64_t{2}, std::uint64_t{1}));
    EXPECT_EQ(Configuration::compactStore({}, error), Configuration::OK);
    Configuration::countEntries({}, error, live, deleted);
    EXPECT_EQ(deleted, 0U);
}

// ---- The shared file

TEST_F(Settings, TheSharedFileIsMadeAnewUnlessItHasItsSize) {
    store.write("T.shm", std::string(100, 'x'));
    TraceSharedMemory memory(allocator);
    memory.attach("T");

    std::string expected(26656, '\0');
    expected.replace(4, 13, "\x20\x68\0\0\1\0\0\0\1\0\0\0\1", 13);
    EXPECT_EQ(store.read("T.shm"), expected);
    EXPECT_EQ(fs::status(store.path("T.shm")).permissions(), fs::perms{0600});
    EXPECT_EQ(fs::status(store.path("T.loc")).permissions(), fs::perms{0600});
    EXPECT_EQ(errorOf([&] { memory.attach("T"); }), 200303);
}

TEST_F(Settings, TheSharedFileIsNeitherALinkNorShort) {
    TraceSharedMemory memory(allocator);
    fs::create_symlink(files.write("victim", "precious"), store.path("LINK.shm"));
    EXPECT_EQ(errorOf([&] { memory.attach("LINK"); }), 200302);
    EXPECT_EQ(files.read("victim"), "precious");

    inChild([&] {
        const rlimit full{5000, 5000};
        static_cast<void>(std::signal(SIGXFSZ, SIG_IGN));
        ::setrlimit(RLIMIT_FSIZE, &full);
        std::_Exit(errorOf([&] { memory.attach("FULL"); }) == 200302 ? 0 : 1);
    });
    EXPECT_FALSE(memory.isMyReadCountLower());
}

TEST_F(Settings, APartOfTheSharedFileLastsAsLongAsItsProcess) {
    const pid_t dead = inChild([] { std::_Exit(0); });
    TraceSharedMemory memory(allocator);
    zemtc::string flags(allocator);
    EXPECT_FALSE(memory.setFlags(dead, "a"));
    memory.attach("T");

    EXPECT_FALSE(memory.setFlags(dead, std::string(256, 'x').c_str()));
    EXPECT_TRUE(memory.setFlags(dead, std::string(255, 'x').c_str()));
    EXPECT_TRUE(memory.setFlags(::getpid(), "a"));
    EXPECT_FALSE(memory.getFlags(dead, flags)) << "its part was taken over";
    EXPECT_TRUE(memory.setFlags(dead, "C"));
    memory.clearDeadParts();
    EXPECT_FALSE(memory.getFlags(dead, flags));
    EXPECT_TRUE(memory.getMyFlags(flags));
    EXPECT_STREQ(flags.c_str(), "a");
}

}  // namespace
