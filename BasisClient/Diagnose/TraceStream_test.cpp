// Diagnose topics, their statements and the output handler.
#include "BasisClient/Diagnose/TraceStream.hpp"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <typeinfo>
#include <vector>

#include "BasisClient/Diagnose/PendingException.hpp"
#include "BasisClient/Diagnose/TraceEntryExit.hpp"
#include "BasisClient/Diagnose/TraceOutputHandler.hpp"
#include "testing/environment.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/fake_micro_timer.hpp"
#include "testing/printed.hpp"
#include "testing/process_end.hpp"
#include "testing/recording_hooks.hpp"
#include "testing/threads.hpp"

namespace DiagnoseClient {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::messageOf;
using enum TraceLevel;

constinit TraceTopic TRACE_TEST("Test", "The topic of these tests");
const TraceTopic::Registration registration(TRACE_TEST);

using Output = std::function<void(TraceStream&, const char*)>;

class Handler : public TraceBaseOutputHandler, public TraceOutputHandler {
public:
    Handler(zemtc::allocator& allocator, Output output)
        : TraceBaseOutputHandler(allocator), m_output(std::move(output)) {}

    bool doOutput(TraceStream& stream, TraceLevel /*level*/, const char* text) override {
        m_output(stream, text);
        return true;
    }

private:
    Output m_output;
};

struct Diagnose : testing::Test {
    Diagnose() {
        TRACE_TEST.setGlobalTraceLevel(Interface);
        install([this](TraceStream& stream, const char* text) {
            chunks.emplace_back(text);
            places.push_back(stream.getBaseName() + (':' + std::to_string(stream.getLine())));
        });
    }

    ~Diagnose() override {
        TRACE_BASIS.setGlobalTraceLevel(Fatal);
        TraceBaseOutputHandler::resetOutputHandler();
    }

    TraceBaseOutputHandler::Handle install(Output output) {
        TraceBaseOutputHandler::Handle handler =
            zemtc::make_handle<Handler, zemtc::refcounted_handle>(allocator, allocator, std::move(output));
        return TraceBaseOutputHandler::setOutputHandler(handler);
    }

    testing::FailingAllocator allocator;
    std::vector<std::string> chunks;
    std::vector<std::string> places;
};

TEST_F(Diagnose, LevelsHaveNamesAndLetters) {
    std::string names;
    std::string letters;
    for (int number = -3; number <= 7; ++number) {
        const auto level = static_cast<TraceLevel>(number);
        const std::string name = testing::printed(level);
        names += name + ' ';
        letters += TraceTopic::levelToChar(level);
        EXPECT_EQ(TraceTopic::charToLevel(letters.back()), level);
        EXPECT_EQ(TraceTopic::stringToLevel(name.c_str(), name.size()), level);
    }
    EXPECT_EQ(names, "Default None Undefined Fatal Error Warning Info Interface Debug InterfaceFull DebugFull ");
    EXPECT_EQ(letters, ".n?fewiadAD");
    EXPECT_EQ(TraceTopic::stringToLevel("in", 2), Info);
    EXPECT_EQ(TraceTopic::stringToLevel("debugfull", 5), Debug);
    EXPECT_EQ(TraceTopic::stringToLevelAdjustDebug("debug", 5), DebugFull);
}

TEST_F(Diagnose, UnknownLevelsAndTopicsAreReported) {
    TRACE_BASIS.setGlobalTraceLevel(Error);
    EXPECT_STREQ(TraceTopic::levelToString(static_cast<TraceLevel>(8)), "Invalid Level");
    EXPECT_EQ(messageOf<zemtc::exception>([] { TraceTopic::levelToChar(static_cast<TraceLevel>(8)); }),
              "Unknown TraceLevel: 8");
    EXPECT_EQ(messageOf<zemtc::exception>([] { TraceTopic::charToLevel('x'); }), "Unknown TraceLevel String: x");
    EXPECT_EQ(messageOf<zemtc::exception>([] { TraceTopic::getTraceTopicByName("y"); }), "Unknown TraceTopic: y");
    EXPECT_EQ(TraceTopic::stringToLevel("verbose", 7), Undefined);
    EXPECT_THAT(chunks, ElementsAre("unknown trace level character: x\n", "unknown trace topic: y\n",
                                    "unknown trace level string: verbose\n"));
}

TEST_F(Diagnose, TheStartUpLevelComesFromTheEnvironment) {
    for (const auto& [value, level] : std::initializer_list<std::pair<const char*, TraceLevel>>{
             {"info", Info}, {"", Default}, {"verbose", Error}, {"Undefined", Error}}) {
        testing::setVariable("ZQB_BOOT_TRACE_LEVEL", value);
        EXPECT_EQ(impl::getStartUpTraceLevelFromEnv(Error), level) << value;
    }
    testing::setVariable("ZQB_BOOT_TRACE_LEVEL", nullptr);
    EXPECT_EQ(DiagTopic::getDefaultTraceLevel(), Error);
}

TEST_F(Diagnose, TopicsAreFoundNewestFirst) {
    TraceTopic twin("TEST", "");
    DiagTopic otherKind(static_cast<DiagTopic::Kind>(1), "Other", "");
    EXPECT_EQ(twin.setGlobalTraceLevel(Debug), Fatal);  // registers it
    otherKind.init();
    otherKind.init();

    EXPECT_EQ(&*DiagTopic::begin(), &otherKind);
    EXPECT_EQ(DiagTopic::findByKey("Test"), &TRACE_TEST);
    EXPECT_EQ(&TraceTopic::getTraceTopicByName("Test"), &twin);
    EXPECT_TRUE(TraceTopic::hasTraceTopic("other"));
    EXPECT_EQ(messageOf<zemtc::exception>([] { TraceTopic::getTraceTopicByName("Other"); }),
              "Unknown TraceTopic: Other");

    twin.destroy();
    otherKind.destroy();
    otherKind.destroy();
    EXPECT_EQ(DiagTopic::findByKeyNoCase("TEST"), &TRACE_TEST);
    EXPECT_EQ(DiagTopic::findByKeyNoCase("basisclient"), &TRACE_BASIS);
    DIAGNOSE_TRACE(twin, Error) << "a topic without a key is silent";
    EXPECT_THAT(chunks, IsEmpty());
}

TEST_F(Diagnose, ConcurrentLookUpsSurviveTopicsThatComeAndGo) {
    const std::jthread reader([](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            ASSERT_EQ(DiagTopic::findByKeyNoCase("test"), &TRACE_TEST);
        }
    });
    const auto churn = [] {
        for (int round = 0; round < 1000; ++round) {
            const auto topic = std::make_unique<TraceTopic>("Passing", "");
            const TraceTopic::Registration passing(*topic);
        }
    };
    const std::jthread writer(churn);
    churn();
}

TEST_F(Diagnose, StatementsAboveTheLevelOfTheirTopicDoNothing) {
    int evaluated = 0;
    DIAGNOSE_TRACE(TRACE_TEST, Debug) << ++evaluated;
    TraceStream(TRACE_TEST, Debug, "x.cpp", 1).stream() << "built by hand" << zemtc::endl;
    DIAGNOSE_TRACE(TRACE_TEST, Interface) << "written " << evaluated;
    TRACE_TEST.setGlobalTraceLevel(None);
    DIAGNOSE_TRACE(TRACE_TEST, Fatal) << "not even this";
    EXPECT_THAT(chunks, ElementsAre("written 0\n"));
}

TEST_F(Diagnose, LongLinesArriveInChunks) {
    {
        TraceStream stream(TRACE_TEST, Info, "x.cpp", 1);
        stream.stream() << std::string(600, 'a').c_str();
        EXPECT_EQ(stream.getOutputCount(), 1U);
    }
    EXPECT_THAT(chunks, ElementsAre(std::string(511, 'a'), std::string(89, 'a') + '\n'));
}

TEST_F(Diagnose, TheHandlerSeesTheBaseNameOfTheFile) {
    for (const char* const file : {"a/b\\c.cpp", "a\\b\\d.cpp", "e.cpp", static_cast<const char*>(nullptr)}) {
        const TraceStream stream(TRACE_TEST, Info, file, 7);
    }
    EXPECT_THAT(places, ElementsAre("b\\c.cpp:7", "d.cpp:7", "e.cpp:7", ":7"));
}

TEST_F(Diagnose, EntryAndExitLinesTellTheTimeAndThePendingException) {
    testing::FakeMicroTimer clock;
    {
        TraceEntryExit call(TRACE_TEST, Interface, "f()", "x.cpp", 1);
        clock.now += 125;
        call.traceExit("y.cpp", 2, true);
    }
    EXPECT_THAT(chunks, ElementsAre("Enter f()\n", "\n", "Exit f()(125usec)\n"));
    EXPECT_THAT(places, ElementsAre("x.cpp:1", "x.cpp:1", "y.cpp:2"));

    chunks.clear();
    try {
        const TraceEntryExit call(TRACE_TEST, Interface, "g()", "z.cpp", 3);
        throw std::runtime_error("leaves");
    } catch (const std::runtime_error&) {
    }
    EXPECT_THAT(chunks, ElementsAre("Enter g()\n", "\n", "ExcExit g()(0usec)\n", "Unknown pending exception\n",
                                    "Throw location of the exception unknown\n", "\n"));
    EXPECT_EQ(places.back(), "z.cpp:3");
}

TEST_F(Diagnose, ARegisteredExceptionIsDumpedAfterThePrefix) {
    testing::Sink sink;
    zemtc::ostream stream(&sink);
    EXPECT_FALSE(PendingException::dumpPendingException(stream, "nothing is pending"));
    EXPECT_EQ(sink.text, "");

    const testing::RecordingHooks hooks;
    const zemtc::exception error("Source", 7, 1, "out of luck");
    error.register_on_thread();
    EXPECT_TRUE(PendingException::dumpPendingException(stream, "Pending:"));
    EXPECT_THAT(sink.text, testing::MatchesRegex("Pending:\n.*out of luck.*Unknown pending exception\n.*"));
    error.unregister_on_thread();
}

TEST_F(Diagnose, AHandlerThatFailsIsReleasedAllTheSame) {
    TraceStream stream(TRACE_TEST, Info, "x.cpp", 1);
    install([](TraceStream&, const char*) { throw std::runtime_error("disk full"); });
    EXPECT_THROW(stream.flushTraceBuffer("text"), std::runtime_error);

    auto unusable = zemtc::make_handle<TraceBaseOutputHandler, zemtc::refcounted_handle>(allocator, allocator);
    EXPECT_TRUE(TraceBaseOutputHandler::setOutputHandler(unusable));
    EXPECT_FALSE(unusable);
    EXPECT_THROW(stream.flushTraceBuffer("text"), std::bad_cast);

    EXPECT_TRUE(TraceBaseOutputHandler::resetOutputHandler());
    EXPECT_FALSE(TraceBaseOutputHandler::resetOutputHandler());
}

TEST_F(Diagnose, AConcurrentResetWaitsForTheRunningOutput) {
    testing::Latch entered(1);
    bool finished = false;
    install([&](TraceStream&, const char*) {
        entered.count_down();
        while (TraceBaseOutputHandler::getOutputHandler()) {  // until the reset has begun
            std::this_thread::yield();
        }
        finished = true;
    });
    const std::jthread tracer([] { DIAGNOSE_TRACE(TRACE_TEST, Info) << "slow"; });
    entered.wait();
    TraceBaseOutputHandler::resetOutputHandler();
    EXPECT_TRUE(finished);
}

TEST_F(Diagnose, ConcurrentStatementsNeverMeetAHandlerThatIsGone) {
    TraceBaseOutputHandler::resetOutputHandler();
    const auto trace = [](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            DIAGNOSE_TRACE(TRACE_TEST, Info) << "line";
        }
    };
    std::jthread tracers[8];  // fewer are seldom counted just while a reset finds no handler
    std::generate(std::begin(tracers), std::end(tracers), [&] { return std::jthread(trace); });
    for (int round = 0; round < 2000; ++round) {
        install([expected = std::string("line\n")](TraceStream&, const char* text) { ASSERT_EQ(text, expected); });
        TraceBaseOutputHandler::resetOutputHandler();
        TraceBaseOutputHandler::resetOutputHandler();
    }
}

TEST_F(Diagnose, MisuseEndsTheProcess) {
    testing::expectProcessEnds({
        {"empty handler", "handler",
         [] {
             TraceBaseOutputHandler::Handle empty;
             TraceBaseOutputHandler::setOutputHandler(empty);
         }},
        {"unknown topic", "not found in registry",
         [] {
             TraceTopic stranger("Stranger", "");
             DiagTopic::unregisterDiagTopic(stranger);
         }},
    });
}

}  // namespace
}  // namespace DiagnoseClient
