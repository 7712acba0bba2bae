// The tracer with its writers, from a traced line to the file or the application's function.

#include "Interfaces/Corvane/impl/trace/Tracer.hpp"

#include <sys/resource.h>

#include <csignal>

#include "BasisClient/Diagnose/TraceStream.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/process_resources.hpp"
#include "testing/threads.hpp"
#include "testing/trace_fixture.hpp"
#include "zemt/stdexcept.hpp"

namespace {

using namespace Corvane;
using InterfacesCommon::Trace::Type;
using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testing::UnorderedElementsAre;

using Trace = testing::TraceFixture;

/// Collects "category level text" in a string.
void collect(const char* category, int level, const char* text, std::size_t length, void* context) {
    *static_cast<std::string*>(context) += category + (" " + std::to_string(level) + " ") + std::string(text, length);
}

// ---- Files

TEST_F(Trace, StartsAFileWithTheHeaderAndKeepsTheFormerOne) {
    files.write("t", "former");
    trace("t", "CSE,SQL");
    say(global(), "buffered");
    EXPECT_EQ(linesOf("t"), "");

    global().setTraceOptions("", false);

    EXPECT_THAT(files.read("t"),
                MatchesRegex("libCorvane [.0-9]+\nSYSTEM: Linux / [A-Z0-9_]+\nBUILD AT: [-0-9]{10} [:0-9]{8}\n"
                             "BRANCH: unknown\nBUILD MODE: [a-z]+\nAPPLICATION: [^\n]*\nHOST: [^\n]+\nOS USER: [^\n]+\n"
                             "CURRENT DIRECTORY: /[^\n]*\nTRACE FILE NAME: /[^\n]+/t\nPROCESS ID: [0-9]+\n"
                             "TRACE FILE WRAP COUNT: 0\n\n---\nEnabled Traces:\n.*CSE Trace\n\n---\nbuffered\n"));
    EXPECT_EQ(files.read("t.archive"), "former");
    EXPECT_FALSE(g_isAnyTracingEnabled);
}

TEST_F(Trace, MakesNoFileWhileItIsOff) {
    trace("t", "");
    const std::string large(5000, 'x');
    global().write(large.data(), large.size());
    global().flushTrace();
    EXPECT_THAT(fileNames(), testing::IsEmpty());
}

TEST_F(Trace, WrapsAtTheSizeLimitWithoutSplittingAChunk) {
    trace("t", "SQL,FLUSH,SIZE=8192");
    for (int line = 0; line < 20; ++line) {
        say(global(), std::string(999, static_cast<char>('a' + line)));
    }
    EXPECT_THAT(files.read("t"), HasSubstr("WRAP COUNT: 2\n"));
    EXPECT_THAT(files.read("t.archive"), HasSubstr("WRAP COUNT: 1\n"));
    EXPECT_LE(files.read("t.archive").size(), 8192U);
    EXPECT_EQ(linesOf("t.archive").size(), 7000U);
    EXPECT_EQ(linesOf("t").size(), 6000U);
}

TEST_F(Trace, StampsChunksAndMarksTheChangeOfThread) {
    trace("t", "SQL,TIMESTAMPS");
    say(global(), "first");
    testing::onAnotherThread([&] { say(global(), "second"); });
    const std::string large(5000, 'x');
    global().write(large.data(), large.size());

    const std::string time = "[-0-9]{10} [:.0-9]{15} ";
    const std::string marker = time + "--- THREAD [1-9A-F][0-9A-F]* ---\n";
    EXPECT_THAT(files.read("t"),
                ContainsRegex("---\n" + time + "first\n" + marker + time + "second\n" + marker + time + "x+$"));
}

TEST_F(Trace, GivesEachConnectionItsFileAlsoForAShortSession) {
    trace("%c_%a", "SQL");
    {
        Tracer connection(allocator, global(), {3, 0, "ANNA"});
        say(connection, "before");
        connection.refreshTraceFilename({3, 77, "ANNA"});
        say(connection, "after");
    }
    EXPECT_EQ(linesOf("ccid3_ANNA"), "before\n");
    EXPECT_EQ(linesOf("ccid3-scid77_ANNA"), "after\n");
}

TEST_F(Trace, GivesEachApplicationUserAFileButNoLastingDescriptor) {
    trace("%a", "SQL");
    Tracer first(allocator, global(), {1, 0, "a/b"});
    Tracer second(allocator, global(), {2, 0, "a:b"});
    say(first, "one");
    say(second, "two");
    second.refreshConnTracingStatus({2, 0, "stdout"});
    say(second, "three");

    const std::ptrdiff_t descriptors = testing::countDescriptors();
    for (int user = 0; user < 20; ++user) {
        first.refreshConnTracingStatus({1, 0, "user" + std::to_string(user)});
    }
    EXPECT_EQ(testing::countDescriptors(), descriptors);

    first.refreshConnTracingStatus({1, 0, "a/b"});
    say(first, "four");
    trace("new_%a", "SQL");
    say(first, "five");
    first.flushTrace();
    EXPECT_EQ(linesOf("a_b"), "one\ntwo\nfour\n");
    EXPECT_EQ(linesOf("stdout"), "three\n");
    EXPECT_EQ(linesOf("new_a_b"), "five\n");
    EXPECT_THAT(fileNames(), Not(testing::Contains(EndsWith(".archive"))));
}

TEST_F(Trace, GoesOnWhenDirectoryAndRoomAreBack) {
    trace("later/t", "SQL,FLUSH");
    errno = EDOM;
    say(global(), "no directory");
    EXPECT_EQ(errno, EDOM);
    std::filesystem::create_directory(files.path("later"));
    say(global(), "one");

    rlimit limit{};
    ::getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full{0, limit.rlim_max};
    ASSERT_NE(std::signal(SIGXFSZ, SIG_IGN), SIG_ERR);
    ::setrlimit(RLIMIT_FSIZE, &full);
    say(global(), "no room");
    ::setrlimit(RLIMIT_FSIZE, &limit);
    say(global(), "two");

    EXPECT_EQ(linesOf("later/t"), "one\ntwo\n");
}

// ---- Filters and errors

TEST_F(Trace, LetsOnlyTheConnectionsPassThatMatchEveryFilter) {
    const std::pair<const char*, bool> cases[] = {
        {"FilterAppUser=anna", true},
        {"FilterAppUser=bob", false},
        {"FilterSqlUser=system,FilterConnID=77", true},
        {"FilterSqlUser=system,FilterConnID=3", false},
        {"FilterSqlUser=other", false},
        {"FilterStatementHash=ABC,FilterConnID=77", true},
        {"FilterStatementHash=abd", false},
    };
    Tracer connection(allocator, global(), {3, 77, "ANNA", "SYSTEM", "abc"});
    for (const auto& [filters, passes] : cases) {
        trace("t", (std::string("SQL,FLUSH,") + filters).c_str());
        say(connection, "line");
        say(global(), "no connection");
        EXPECT_EQ(linesOf("t"), passes ? "line\n" : "") << filters;
        EXPECT_EQ(connection.isStatementHashFiltering(), std::strstr(filters, "Hash") != nullptr);
    }
    connection.refreshConnTracingStatus({3, 77, "ANNA", "SYSTEM", "abd"});
    say(connection, "now");
    EXPECT_EQ(linesOf("t"), "now\n");
}

TEST_F(Trace, StopsOnErrorForAllWhoShareTheWriter) {
    for (const char* fileNameTemplate : {"shared", "%c"}) {
        trace(fileNameTemplate, "a:e123/2", true);
        Tracer failing(allocator, global(), {1});
        Tracer other(allocator, global(), {2});
        EXPECT_FALSE(failing.incrementErrorCounter(123));
        EXPECT_FALSE(failing.incrementErrorCounter(124));
        EXPECT_FALSE(other.incrementErrorCounter(123));
        EXPECT_TRUE(failing.incrementErrorCounter(123));

        failing.stopTraceWriting();

        EXPECT_EQ(failing.getTraceStreamer().getFlags(), 0U);
        EXPECT_EQ(other.getTraceStreamer().getFlags() != 0, *fileNameTemplate == '%');
    }
}

TEST_F(Trace, WritesAnErrorSectionEvenWhenNoLineFollowsTheError) {
    trace("%c", "a:E10", true);
    {
        Tracer connection(allocator, global(), {3});
        connection.refreshTraceFilename({3, 77});
        connection.markError(11);
        say(connection, "cause");
        connection.flushTrace();
        EXPECT_EQ(files.read("ccid3-scid77"), "");
        connection.markError(10);
        global().flushTrace();  // another writer leaves the mark alone
    }
    EXPECT_THAT(files.read("ccid3-scid77"),
                ContainsRegex("START DUMPING[^\n]+\ncause\n\n<--- ERROR OCC.*END OF ERROR"));
}

// ---- Other destinations

TEST_F(Trace, ACallbackGetsEachChunkWithItsCategoryAndKeepsItsOwnLimit) {
    trace("t", "SQL,PACKET=0,FLUSH");
    Tracer connection(allocator, global(), {1});
    std::string text;
    connection.setTraceCallback(collect, &text);
    connection.setTraceOptions("SQL=INFO,API", false);
    say(connection, "one");
    TRACE_LINE(connection, API_DEBUG, "two");

    EXPECT_THAT(text, testing::StartsWith(" 0 libCorvane "));
    EXPECT_THAT(text, EndsWith(" 0 Enabled Traces: SQL Trace: Level INFO, Distribution Trace: Level INFO, "
                               "API Trace: Level DEBUG\nSQL 4 one\nODBC 15 two\n"));
    EXPECT_EQ(connection.getPacketSizeLimit(), -1);
    EXPECT_EQ(global().getPacketSizeLimit(), 0);

    connection.setTraceCallback(nullptr, nullptr);
    say(connection, "three");
    EXPECT_EQ(linesOf("t"), "three\n");
    EXPECT_EQ(connection.getPacketSizeLimit(), 0);
}

TEST_F(Trace, SurvivesACallbackThatThrowsOrTraces) {
    struct Rogue {
        Tracer tracer;
        int calls = 0;
    } rogue{Tracer(allocator, global(), {1})};
    rogue.tracer.setTraceCallback(
        [](const char*, int, const char*, std::size_t, void* context) {
            auto* const self = static_cast<Rogue*>(context);
            ++self->calls;
            self->tracer.write("again", 5);
            throw std::runtime_error("rogue");
        },
        &rogue);
    rogue.tracer.setTraceOptions("SQL", false);
    rogue.calls = 0;
    say(rogue.tracer, "one");
    say(rogue.tracer, "two");
    EXPECT_EQ(rogue.calls, 2);
    EXPECT_TRUE(g_isAnyTracingEnabled);

    rogue.tracer.endConnectionTrace();
    rogue.tracer.write("late", 4);
    EXPECT_EQ(rogue.calls, 2);
    EXPECT_FALSE(g_isAnyTracingEnabled);
}

TEST_F(Trace, CanBeReadBackFromABuffer) {
    Tracer connection(allocator, global(), {1});
    connection.setOutputBufferSize(4096);
    connection.setTraceOptions("SQL", false);
    char text[4096];
    EXPECT_GT(connection.readBufferedTrace(text, sizeof text, true), 0U);
    EXPECT_THAT(text, EndsWith("Flush Trace\n\n---\n"));

    say(connection, "one");
    say(connection, "two");
    EXPECT_EQ(connection.readBufferedTraceLine(text, sizeof text), 4U);
    EXPECT_STREQ(text, "one\n");
    EXPECT_EQ(connection.getBufferedTraceBytesAvailable(), 4U);

    connection.setOutputBufferSize(0);
    EXPECT_EQ(connection.getBufferedTraceBytesAvailable(), 0U);
    EXPECT_FALSE(g_isAnyTracingEnabled);
}

TEST_F(Trace, PrefixesChunksOnAStandardStream) {
    Tracer connection(allocator, global(), {5});
    testing::internal::CaptureStderr();
    connection.setFileNameTemplate("STDERR");
    connection.setTraceOptions("SQL", false);
    say(connection, "line");
    connection.endConnectionTrace();

    const std::string text = testing::internal::GetCapturedStderr();
    EXPECT_THAT(text, testing::StartsWith("[CORVANE][conn:5] libCorvane"));
    EXPECT_THAT(text, EndsWith("[CORVANE][conn:5] ---\n[CORVANE][conn:5] line\n"));
}

TEST_F(Trace, AnExternalWriterTakesTheTraceOfAllFollowers) {
    static std::string text;
    const auto writer = [](const char* piece, std::size_t length) { text.append(piece, length); };
    Tracer connection(allocator, global(), {1});
    ::setenv("ZQBSQL_EXTERNALWRITER_OFF", "", 1);
    runtime().setExternalTracewriter(writer);
    EXPECT_FALSE(runtime().existsExternalTracewriter());
    ::unsetenv("ZQBSQL_EXTERNALWRITER_OFF");

    runtime().setExternalTracewriter(writer);
    TRACE_FORCED(connection, SQL_DEBUG, "forced");
    trace("%c", "SQL");
    say(connection, "line");

    EXPECT_THAT(text, MatchesRegex("libCorvane [^\n]+\nSYSTEM: [^\n]+\nBUILD AT: [^\n]+\nBRANCH: unknown\n"
                                   "APPLICATION: [^\n]*\n\n\n---\nforced\n\n---\nEnabled Traces:.*---\nline\n"));
    EXPECT_THAT(fileNames(), testing::IsEmpty());

    runtime().setExternalTracewriter(nullptr);
    EXPECT_EQ(connection.getForceStream(Type::SQL, CORVANE_TRACE_FATAL), nullptr) << "it would go into a file";
}

// ---- Options

TEST_F(Trace, OptionsFromAPropertyMapHoldUntilAnEmptyOne) {
    ConnectProperties properties(allocator);
    for (const auto& [key, value] : {std::pair{"SQL", "yes"}, {"LONG", "1"}, {"PACKET", "on"}, {"FLUSH", "True"}}) {
        properties.put(key, value);
    }
    properties.put("FILENAME", files.path("t").c_str());
    global().setTraceOptions(properties);
    trace("ignored", "PACKET");

    EXPECT_EQ(global().getTraceStreamer().getFlags(), 0x0400F0F0U);
    properties.clear();
    global().getTraceOptions(properties);
    std::string values;
    for (const char* key : {"DEBUG", "PACKET", "SQL", "API", "DISTRIBUTION", "CSE", "FLUSH", "TIMING", "FILENAME"}) {
        values += properties.get(key, "-");
    }
    EXPECT_EQ(values, "10101010" + files.path("t"));

    properties.clear();
    global().setTraceOptions(properties);
    EXPECT_EQ(global().getTraceStreamer().getFlags(), 0U);
    EXPECT_STREQ(global().getTraceFileNameTemplate().c_str(), "corvanetrace-%p.prt");
    EXPECT_THAT(fileNames(), UnorderedElementsAre("t"));
}

TEST_F(Trace, RoutesDiagnoseLinesAtTheLevelOfTheCallingConnection) {
    trace("t", "DEBUG=WARNING,FLUSH");
    Tracer connection(allocator, global(), {1});
    std::string text;
    connection.setTraceCallback(collect, &text);
    connection.setTraceOptions("DEBUG=INFO", false);

    for (Tracer* const tracer : {&global(), &connection}) {
        const InterfacesCommon::TracedCall call(&tracer->getTraceStreamer(), "call");
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "warning";
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "info";
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "debug";
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "outside of a call";

    EXPECT_THAT(linesOf("t"),
                MatchesRegex(" 2[-0-9]{9} [:.0-9]{15} w \\[Crypto\\|Tracer_posix_test.cpp:[0-9]+\\] warning\n"));
    EXPECT_THAT(text, ContainsRegex("warning\nDebug 4 [^\n]+ i [^\n]+info\n$"));
}

// ---- Memory and threads

TEST_F(Trace, AConnectionsTracerIsSmallAndLeaksNothingWithoutMemory) {
    testing::FailingAllocator memory;
    {
        const Tracer idle(memory, global(), {1, 2, "ANNA", "SYSTEM"});
        EXPECT_LE(sizeof idle, 1024U);
        EXPECT_EQ(memory.liveBlocks(), 0U);
    }
    for (const char* fileNameTemplate : {"%c", "%a"}) {
        trace(fileNameTemplate, "a:E10", true);
        for (unsigned int failing = 1; failing < 20; ++failing) {
            memory.failFrom(failing);
            try {
                Tracer connection(memory, global(), {1, 2, std::string(100, 'u')});
                say(connection, "line");
            } catch (const zemtc::bad_alloc& error) {
                error.ignore_on_purpose();
            }
            EXPECT_EQ(memory.liveBlocks(), 0U);
        }
    }
}

TEST_F(Trace, ConcurrentWorkersAndChangesLetNoFilteredLineThrough) {
    constexpr int WORKERS = 8;
    std::atomic<int> working = WORKERS;
    std::atomic<int> changes = 0;
    ConnectProperties none(allocator);
    Tracer& parent = global();
    testing::onThreads(WORKERS + 1, [&](int index) {
        const char* const templates[] = {"shared", "%a", "%c"};
        const char* const options[] = {"SQL,FilterSqlUser=seen", "SQL,FLUSH,SIZE=8192,FilterSqlUser=seen", "",
                                       "SQL,DEBUG,TIMESTAMPS,FilterSqlUser=seen"};
        for (; index == WORKERS && working > 0; ++changes) {
            trace(templates[changes % 3], options[changes % 4]);
            if (changes % 16 == 15) {
                parent.setTraceOptions("", false);
                parent.setTraceOptions(none);
            }
        }
        for (int round = 0; index < WORKERS && (round < 20 || changes < 50); ++round) {
            const char* const user = index % 2 == 0 ? "seen" : "hidden";
            Tracer connection(allocator, parent, {index + 1, 0, "app", user});
            for (int line = 0; line < 20; ++line) {
                const InterfacesCommon::TracedCall call(&connection.getTraceStreamer(), "work");
                runtime().getTraceManager()->reloadIfChanged();
                connection.refreshConnTracingStatus({index + 1, 0,
                                                     line < 10        ? "app"
                                                     : user[0] == 's' ? "a"
                                                                      : "b",
                                                     user});
                say(connection, user);
                connection.markError(1);
            }
            connection.flushTrace();
        }
        working -= index < WORKERS ? 1 : 0;
    });
    for (const std::string& name : fileNames()) {
        EXPECT_THAT(files.read(name), Not(HasSubstr("hidden"))) << name;
    }
}

}  // namespace
