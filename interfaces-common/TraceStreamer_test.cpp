// The streamer, the printers and the method-call trace.
#include "interfaces-common/TraceStreamer.hpp"

#include <gmock/gmock.h>

#include <map>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "interfaces-common/CallStackInfo.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/fake_micro_timer.hpp"
#include "testing/printed.hpp"
#include "zemt/stdexcept.hpp"

namespace InterfacesCommon {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Pair;
using testing::printed;

constexpr std::uint64_t METHOD_CALLS = 0xF0;
constexpr std::uint64_t TIMESTAMPS = std::uint64_t{1} << 63;
constexpr const char* TIME_PATTERN = "20[0-9]{2}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}\\.[0-9]{6}";

class RecordingWriter : public TraceStreamWriter {
public:
    std::vector<std::string> chunks;
    std::vector<std::pair<Trace::Type, Corvane_TraceLevel>> announced;
    bool outOfMemory = false;

    void write(const char* text, std::size_t length) override {
        if (outOfMemory) {
            zemtc::tThrow(zemtc::bad_alloc(__FILE__, __LINE__));
        }
        const std::lock_guard lock(m_mutex);
        chunks.emplace_back(text, length);
    }

    void setCurrentTypeAndLevel(Trace::Type type, Corvane_TraceLevel level) override {
        announced.emplace_back(type, level);
    }

private:
    std::mutex m_mutex;
};

struct Streamer : testing::Test {
    testing::FailingAllocator allocator;
    RecordingWriter writer;
    TraceStreamer streamer{&writer, allocator};
};

TEST_F(Streamer, HandsTextOverInFullChunksAndAtAFlush) {
    *streamer.getStream() << std::string(1023, 'a').c_str();
    EXPECT_THAT(writer.chunks, IsEmpty());
    *streamer.getStream() << "bcd" << zemtc::endl;
    streamer.getStream()->flush();
    EXPECT_THAT(writer.chunks, ElementsAre(std::string(1023, 'a') + 'b', "cd\n"));
}

TEST_F(Streamer, AnnouncesOnlyWhatTheLevelAdmits) {
    streamer.setFlags(0xF0003000);
    EXPECT_EQ(streamer.getStream(Trace::Type::SQL, CORVANE_TRACE_INFO), nullptr);
    EXPECT_EQ(streamer.getStream(Trace::Type::API, CORVANE_TRACE_FATAL), nullptr);
    EXPECT_EQ(streamer.getStream(Trace::Type::SQL, CORVANE_TRACE_WARNING), streamer.getStream());
    EXPECT_THAT(writer.announced, ElementsAre(Pair(Trace::Type::SQL, CORVANE_TRACE_WARNING)));
}

TEST_F(Streamer, FlushesAndFreesAtCleanUpAndAtItsEnd) {
    std::optional<TraceStreamer> other(std::in_place, &writer, allocator);
    *streamer.getStream() << "first";
    *other->getStream() << "second";
    TraceStreamer::cleanupThread();
    EXPECT_EQ(allocator.liveBlocks(), 0U);

    *other->getStream() << "third";
    other.emplace(&writer, allocator);  // at the same address: it must not get the stream of the old one
    *other->getStream() << "fourth";
    other.reset();
    TraceStreamer::cleanupThread();
    EXPECT_THAT(writer.chunks, ElementsAre("first", "second", "third", "fourth"));
}

TEST_F(Streamer, GivesNoStreamWithoutMemory) {
    EXPECT_GE(testing::failEachAllocation([&](testing::FailingAllocator& failing) {
                  TraceStreamer starved(nullptr, failing);
                  const zemtc::ostream* const stream = starved.getStream();
                  EXPECT_EQ(stream == nullptr, failing.hasMalfunctioned());
              }),
              3U);
}

TEST_F(Streamer, KeepsTheTextAndThrowsNothingWhenTheWriterHasNoMemory) {
    zemtc::ostream& stream = *streamer.getStream();
    writer.outOfMemory = true;
    EXPECT_TRUE((stream << "kept").flush().bad());
    stream.clear();
    EXPECT_TRUE((stream << std::string(2000, 'a').c_str()).bad());
    stream.clear();
    writer.outOfMemory = false;
    stream.flush();
    EXPECT_THAT(writer.chunks, ElementsAre("kept" + std::string(1019, 'a')));
}

TEST_F(Streamer, ConcurrentThreadsNeverMixTheirLines) {
    constexpr int THREADS = 6;
    constexpr int LINES = 300;
    std::vector<std::jthread> threads;
    for (int number = 0; number < THREADS; ++number) {
        threads.emplace_back([&, number] {
            for (int line = 0; line < LINES; ++line) {
                *streamer.getStream() << number << '-';
                TraceStreamer passing(nullptr, allocator);
                *passing.getStream() << line;
                *streamer.getStream() << number;
                line % 10 == 0 ? TraceStreamer::cleanupThread() : void(streamer.getStream()->flush());
            }
        });
    }
    threads.clear();

    std::map<std::string, int> counts;
    for (const std::string& chunk : writer.chunks) {
        ++counts[chunk];
    }
    for (int number = 0; number < THREADS; ++number) {
        EXPECT_EQ(counts[std::to_string(number) + '-' + std::to_string(number)], LINES);
    }
}

TEST(TracePrinters, DumpBytes) {
    EXPECT_EQ(printed(tracebuffer("Hello\x1F\x7F\x80 0123456~", 17, 2)),
              "        0|48 65 6C 6C 6F 1F 7F 80 20 30 31 32 33 34 35 36|Hello.\x7F. 0123456|\n"
              "       10|7E                                             |~               |\n");
    EXPECT_EQ(printed(tracebuffer(nullptr, 0)), "");
    EXPECT_EQ(printed(tracebuffer(nullptr, 3)), "*** NULL ***\n");
    EXPECT_EQ(printed(tracehex("\x0A\xFF", 2), tracehex("", 0), tracehex(nullptr, 0)), "0AFF*** NULL ***");
}

TEST(TracePrinters, WriteTimesOnlyWhenSetOrEnabled) {
    const trace_ts time{true, 0, 1234, {.year = 2024, .month = 3, .day = 5, .hour = 7, .minute = 8, .second = 9}};
    EXPECT_EQ(printed(time, trace_ts{}, currenttime_dont_trace), "2024-03-05 07:08:09.001234");
    EXPECT_THAT(printed(currenttime), MatchesRegex(TIME_PATTERN));
}

struct MethodCalls : Streamer {
    MethodCalls() {
        streamer.setFlags(METHOD_CALLS | TIMESTAMPS);
        Corvane::g_isAnyTracingEnabled = true;
    }

    ~MethodCalls() override {
        Corvane::g_isAnyTracingEnabled = false;
        Corvane::g_globalBasisTracingLevel = 0;
    }

    /// The last line of a call that takes so long and returns `value`.
    template <class T>
    std::string returnLine(T value, std::int64_t microseconds = 3) {
        {
            const TracedCall call(&streamer, "f");
            clock.now += microseconds;
            EXPECT_EQ(call.returns(value), value);
        }
        return writer.chunks.back();
    }

    testing::FakeMicroTimer clock;
};

TEST_F(MethodCalls, WriteEntryAndExitLines) {
    streamer.setFlags(METHOD_CALLS);
    try {
        const TracedCall call(&streamer, "Connection::commit", this);
        *call.getStream() << "argument" << zemtc::endl;
        clock.now += 153;
        throw std::runtime_error("leaves");
    } catch (const std::runtime_error&) {
    }
    const std::string address = printed(static_cast<const void*>(this));
    EXPECT_THAT(writer.chunks,
                ElementsAre(MatchesRegex(">Connection::commit \\[" + address + "] \\(" + TIME_PATTERN + "\\)\n"),
                            "argument\n", "<Connection::commit (153 us)\n"));
    EXPECT_EQ(writer.announced.size(), 3U);
    EXPECT_THAT(writer.announced, testing::Each(Pair(Trace::Type::Debug, CORVANE_TRACE_DEBUG)));
}

TEST_F(MethodCalls, WriteTheReturnedValueInPlaceOfTheExitLine) {
    enum class Mode : char { Out = 65 };
    const char* const text = "not shown";
    EXPECT_EQ(returnLine(true), "<=true f (3 us)\n");
    EXPECT_THAT(writer.chunks, ElementsAre(">f\n", "<=true f (3 us)\n"));
    EXPECT_EQ(returnLine(CORVANE_INVALID_OBJECT), "<=CORVANE_INVALID_OBJECT f (3 us)\n");
    EXPECT_EQ(returnLine(static_cast<Corvane_Retcode>(7)), "<=INVALID(7) f (3 us)\n");
    EXPECT_EQ(returnLine(-5L), "<=-5 f (3 us)\n");
    EXPECT_EQ(returnLine(Mode::Out), "<=65 f (3 us)\n");
    EXPECT_EQ(returnLine(text), "<=" + printed(static_cast<const void*>(text)) + " f (3 us)\n");
}

TEST_F(MethodCalls, ChooseTheUnitOfTheTime) {
    EXPECT_EQ(returnLine(1, 0), "<=1 f (0 us)\n");
    EXPECT_EQ(returnLine(1, 10000), "<=1 f (10000 us)\n");
    EXPECT_EQ(returnLine(1, 10001), "<=1 f (10 ms)\n");
    EXPECT_EQ(returnLine(1, -500), "<=1 f (0 us)\n") << "the clock was set back";
}

TEST_F(MethodCalls, CostNothingWhileTracingIsOff) {
    EXPECT_EQ(TracedCall(nullptr, "no streamer").frame(), nullptr);
    Corvane::g_isAnyTracingEnabled = false;
    EXPECT_EQ(TracedCall(&streamer, "switched off").frame(), nullptr);
    Corvane::g_isAnyTracingEnabled = true;
    streamer.setFlags(0xE0);
    EXPECT_EQ(TracedCall(&streamer, "level too low").frame(), nullptr);
    EXPECT_EQ(clock.readings, 0);
    EXPECT_EQ(allocator.allocations(), 0U);
}

TEST_F(MethodCalls, WriteNoClosingLineWithoutAnEntryLine) {
    allocator.failAt(1);
    TracedCall(&streamer, "f").returns(1);
    EXPECT_THAT(writer.chunks, IsEmpty());
}

TEST_F(MethodCalls, StackTheCurrentStreamerForBasisTracing) {
    Corvane::g_globalBasisTracingLevel = CORVANE_TRACE_ERROR;
    TraceStreamer silent(&writer, allocator);
    {
        const TracedCall outer(&streamer, "outer");
        {
            const TracedCall inner(&silent, "inner");
            { const TracedCall again(&silent, "again"); }
            EXPECT_EQ(CurrentTraceStreamer, &silent);
        }
        EXPECT_EQ(CurrentTraceStreamer, &streamer);
    }
    EXPECT_EQ(CurrentTraceStreamer, nullptr);
    EXPECT_THAT(writer.chunks, ElementsAre(">outer\n", "<outer (0 us)\n"));
}

}  // namespace
}  // namespace InterfacesCommon
