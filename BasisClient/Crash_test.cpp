// Assertions, crash reports and break points.
#include "BasisClient/Crash.hpp"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "BasisClient/DebugBreak.hpp"
#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/ErrorCodes.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "testing/environment.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/process_end.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/recording_hooks.hpp"
#include "testing/scripted_streambuf.hpp"
#include "testing/skip.hpp"
#include "testing/threads.hpp"
#include "zemt/sstream.hpp"

#ifndef _WIN32
#include <sys/wait.h>
#endif

namespace BasisClient {
namespace {

using DiagnoseClient::AssertError;
using testing::HasSubstr;
using testing::Not;
using testing::runInChildProcess;

[[noreturn]] void crash() {
    crashImpl("Source", 7, "out of luck");
}

zemtc::exception errorWith(const char* message) {
    zemtc::exception error("Origin", 3, 77, message);
    error.mark_processed();
    return error;
}

TEST(CrashDeathTest, ReportsToTheTraceAndToStandardErrorAndPrintsTheStackToStandardOutput) {
    const std::string report = "Crash at Source:7\nReason:\n[^\n]*2100002[^\n]*\n *out of luck\n";
    const testing::ProcessEnd withoutStack = runInChildProcess([] {
        testing::RecordedTopics trace{&DiagnoseClient::TRACE_BASIS};
        trace.onOutput = [](const char* text) { std::fputs(text, stderr); };
        ::close(STDOUT_FILENO);
        crash();
    });
    EXPECT_THAT(withoutStack.output, testing::ContainsRegex("^" + report + "\n+" + report + "Crash callstack:\n"));
    EXPECT_THAT(withoutStack.output, Not(HasSubstr("[0x")));
    EXPECT_THAT(runInChildProcess(crash).output, testing::ContainsRegex("Crash callstack:\n[^\n]*\\[0x"));
}

TEST(CrashDeathTest, EveryFormEndsTheProcessAlsoConcurrently) {
    testing::expectProcessEnds({
        {"with a text", "Reason: a text\n", [] { crashImpl("Source", 7, "a text", errorWith("broken")); }},
        {"a standard exception with a detail", "broken (a detail)\n",
         [] { crashImpl("Source", 7, "a detail", std::runtime_error("broken")); }},
        {"an assertion", "Assertion failed: 1 + 1 == 3\n", [] { DIAGNOSE_ASSERT(1 + 1 == 3); }},
        {"an assertion error that is thrown", "Not yet implemented",
         [] { zemtc::tThrow(AssertError("Source", 7, zemt__ERR_ZEMT_NOT_IMPLEMENTED())); }},
        {"an assertion handler that returns", "handled\n\nCrash at Source:7\n",
         [] {
             AssertError::setAssertErrorHandler([](const AssertError&) { std::fputs("handled\n", stderr); });
             AssertError::triggerAssertNotImplemented("Source", 7);
         }},
        {"several threads at once", "out of luck\nCrash callstack:\n",
         [] { testing::onThreads(4, [](int) { crash(); }); }},
    });
}

TEST(CrashDeathTest, EndsTheProcessWhenTheReportFailsOrTheSignalsAreCaught) {
    const auto tracingTo = [](void (*output)(const char*)) {
        return [output] {
            testing::RecordedTopics trace{&DiagnoseClient::TRACE_BASIS};
            trace.onOutput = output;
            crash();
        };
    };
    const auto handling = [](void (*onAbort)(int), void (*onFault)(int)) {
        return [=] {
            std::signal(SIGABRT, onAbort);
            std::signal(SIGSEGV, onFault);
            crash();
        };
    };
    const auto returns = [](int) {};
    const std::string whole = "out of luck\nCrash callstack:\n";
    testing::expectProcessEnds({
        {"the trace fails an assertion",
         "Crash at Writer:9 (Assertion failed: writable) while reporting the crash at Source:7 (out of luck)\n",
         tracingTo([](const char*) { AssertError::triggerAssert("writable", "Writer", 9); })},
        {"the trace throws", whole, tracingTo([](const char*) { throw 42; })},
        {"the trace lacks memory", whole, tracingTo([](const char*) { throw zemtc::bad_alloc(__FILE__, __LINE__); })},
#ifndef _WIN32
        {"the abort handler returns", whole, handling(returns, SIG_DFL), SIGSEGV},
#endif
        {"both handlers return", whole, handling(returns, returns)},
        {"both signals are ignored", whole, handling(SIG_IGN, SIG_IGN)},
#ifndef _WIN32
        {"both signals are blocked", whole,
         [] {
             sigset_t blocked;
             ::sigemptyset(&blocked);
             ::sigaddset(&blocked, SIGABRT);
             ::sigaddset(&blocked, SIGSEGV);
             ::pthread_sigmask(SIG_BLOCK, &blocked, nullptr);
             crash();
         }},
#endif
    });
}

std::string reportOf(const zemtc::exception& error, const char* text = nullptr) {
    testing::Sink sink;
    zemtc::ostream stream(&sink);
    crashMsg(stream, "Source", 7, text, error);
    return sink.text;
}

TEST(CrashReport, NamesWhatMayHaveCausedIt) {
    const zemtc::exception unhandled("Origin", 3, zemt__ERR_ZEMT_UNHANDLED_EXC());
    EXPECT_EQ(reportOf(unhandled, "a text"), "Crash at unknown position\nDetail: a text\n");

    const zemtc::exception error = errorWith("the effect");
    struct ReportsWhileUnwinding {
        ~ReportsWhileUnwinding() { report = reportOf(error); }
        const zemtc::exception& error;
        std::string& report;
    };
    std::string report;
    EXPECT_THROW((void(ReportsWhileUnwinding{error, report}), throw 42), int);
    EXPECT_THAT(report, HasSubstr("Uncaught exception detected (possibly root cause):\nUnknown pending exception\n"));

    const testing::RecordingHooks hooks;
    const zemtc::exception cause = errorWith("the cause");
    cause.register_on_thread();
    error.register_on_thread();
    EXPECT_THAT(reportOf(error), testing::MatchesRegex("[^P]*the effect\nPossible root cause: \n[^P]*the cause\n"));
    error.unregister_on_thread();
    cause.unregister_on_thread();
}

TEST(AssertError, AHandlerThatThrowsGetsOutAndSeesTheConditionAndErrno) {
    struct Seen {
        int number;
        std::string condition;
        int systemError;
    };
    AssertError::setAssertErrorHandler([](const AssertError& error) {
        const int systemError = DiagnoseClient::getSystemError();
        throw Seen{error.error_no(), error.get_msgarg_by_name("condition"), systemError};
    });
    const auto expectSeen = [](int number, const char* condition, auto raise) {
        try {
            errno = ENOSPC;
            raise();
        } catch (const Seen& seen) {
            EXPECT_EQ(seen.number, number);
            EXPECT_EQ(seen.condition, condition);
#ifndef _WIN32
            EXPECT_EQ(seen.systemError, ENOSPC);
#endif
        }
    };
    expectSeen(1000000, "p != 0", [] { AssertError::triggerAssert("p != 0", "Source", 7); });
    expectSeen(1000000, "", [] { AssertError::triggerAssert("0", "Source", 7); });
    expectSeen(1000000, "", [] { DiagnoseClient::failAssertion("false", "a message"); });
    expectSeen(1000090, "", [] { AssertError::triggerAssertUnreachable("Source", 7); });
    expectSeen(2010004, "!rc", [] {
        DiagnoseClient::failAssertion("!rc", Synchronization__ERR_SYS_MTX_UNLOCK(), zemtc::msgarg_sysrc(99999));
    });
    AssertError::setAssertErrorHandler(nullptr);
}

TEST(AssertError, IsRebuiltFromItsRecord) {
    testing::FailingAllocator allocator;
    testing::Sink sink;
    zemtc::ostream out(&sink);
    AssertError().store_type(out);
    EXPECT_EQ(sink.text, std::string("\xFA\xCE\x00\x64\xFA\xCA\xDE\x01", 8));

    const auto rebuild = [&](const char* marker) {
        zemtc::stringstream in(allocator);
        in << marker;
        return zemtc::exception_by_type(100)(in, allocator);
    };
    EXPECT_NE(dynamic_cast<AssertError*>(rebuild("\xFA\xCA\xDE\x01").get()), nullptr);
    EXPECT_THROW(rebuild("\xFA\xCA\xDE\x02"), zemtc::runtime_error);
}

TEST(SystemErrorText, FitsItsBuffer) {
    struct {
        int error;
        std::size_t size;
        const char* expected;
    } const cases[] = {
        {0, 5, "[no "},
        {0, 1, ""},
        {0, 0, "untouched"},
        {ENOENT, 64, testing::onWindows ? "File not found" : "No such file or directory"},
        {99999, 64, "[unknown error code 99999]"},
    };
    for (const auto& [error, size, expected] : cases) {
        char buffer[64] = "untouched";
        DiagnoseClient::getSystemErrorMessage(error, buffer, size);
        EXPECT_STREQ(buffer, expected);
    }
}

TEST(DebugBreak, TheFirstVariableThatIsSetDecidesByItsFirstCharacter) {
    using enum DebugBreakOption;
    struct {
        const char* values[3];
        DebugBreakOption before;
        DebugBreakOption expected;
    } const cases[] = {
        {{"abort", "1", "1"}, Disabled, Abort},
        {{"no"}, Disabled, NoDialog},
        {{"False"}, Stop, Disabled},
        {{"off", "1"}, Disabled, Disabled},
        {{""}, Abort, Abort},
        {{nullptr, "yes", "a"}, Disabled, Stop},
        {{nullptr, nullptr, "Enabled"}, Disabled, Stop},
        {{}, Disabled, Disabled},
    };
    for (const auto& [values, before, expected] : cases) {
        const char* const* value = values;
        for (const char* const name : {"ZQB_DEBUG_BREAK", "ZNVQ_DEBUG_BREAK", "QUVO_DEBUG_BREAK"}) {
            testing::setVariable(name, *value);
            ++value;
        }
        DebugConfiguration::setDebugBreakOption(before);
        EXPECT_EQ(DebugConfiguration::init(), expected) << testing::PrintToString(values);
    }
}

TEST(DebugBreakDeathTest, DoesWhatTheOptionSays) {
    const auto breakWith = [](DebugBreakOption option, bool active, void (*breakPoint)()) {
        return runInChildProcess([=] {
            DebugConfiguration::setDebugBreakOption(option);
            setDebugBreakActive(active);
            breakPoint();
        });
    };
    const testing::ProcessEnd off = breakWith(DebugBreakOption::Abort, false, dbgBreak);
    EXPECT_EQ(off.signal, 0);
    EXPECT_EQ(off.output, "");

    const std::string start = "^DEBUGBREAK: Process .+ with PID [0-9]+ stopped on breakpoint";
    const testing::ProcessEnd aborted = breakWith(DebugBreakOption::Abort, true, dbgBreak);
    EXPECT_EQ(aborted.signal, SIGABRT);
    EXPECT_THAT(aborted.output, testing::ContainsRegex(start + ". Aborting \\(ZQB_DEBUG_BREAK set to abort\\).\n"));

#ifndef _WIN32
    const testing::ProcessEnd stopped = breakWith(DebugBreakOption::NoDialog, true, [] {
        const pid_t child = ::fork();
        if (child == 0) {
            dbgBreak();
            ::_exit(0);
        }
        int status = 0;
        ::waitpid(child, &status, WUNTRACED);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        ::_exit(WIFSTOPPED(status) ? WSTOPSIG(status) : 0);
    });
    EXPECT_EQ(stopped.exitCode, SIGSTOP);
    EXPECT_THAT(stopped.output, testing::ContainsRegex(start + ", you can attach debugger now.\n"));
#endif
}

}  // namespace
}  // namespace BasisClient
