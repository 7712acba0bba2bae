// What tracing costs when it is off, and a line when it is on.

#include <cstdio>

#include "benchmarks/comparison.hpp"
#include "interfaces-common/CallStackInfo.hpp"
#include "zemt/allocator.hpp"

namespace {

using namespace InterfacesCommon;

/// Does nothing with the text, so that the figures are those of the formatting alone.
class Sink : public TraceStreamWriter {
public:
    [[gnu::noinline]] void write(const char* text, std::size_t length) override {
        bench::keep(text);
        bench::keep(length);
    }

    [[gnu::noinline]] void setCurrentTypeAndLevel(Trace::Type type, Corvane_TraceLevel /*level*/) override {
        bench::keep(type);
    }
};

class Counter {
public:
    explicit Counter(TraceStreamer& streamer) : m_streamer(&streamer) {}

    [[gnu::noinline]] long traced(long step) {
        const TracedCall call(m_streamer, "Counter::traced", this);
        return call.returns(add(step));
    }

    [[gnu::noinline]] long plain(long step) { return add(step); }

private:
    long add(long step) {
        bench::keep(m_count);
        return m_count += step;
    }

    TraceStreamer* m_streamer;
    long m_count = 0;
};

/// Repeats the work and then gives up the thread's streams.
template <class Work>
bench::Repeater asWorker(Work work) {
    return [repeat = bench::repeated(work)](std::uint64_t times) {
        repeat(times);
        TraceStreamer::cleanupThread();
    };
}

}  // namespace

void bench::run() {
    Sink sink;
    TraceStreamer streamer(&sink, zemtc::allocator::global_allocator());
    Counter counter(streamer);
    compare(
        {"a traced method with tracing off (goal: within 1 ns)", "the method without the trace"},
        [&] { keep(counter.traced(1)); }, [&] { keep(counter.plain(1)); });

    streamer.setFlags(0xF000);
    const char* cursor = "CURSOR_17";
    long rows = 123456;
    keep(cursor);
    keep(rows);
    const auto streamed = [&] {
        if (zemtc::ostream* const stream = streamer.getStream(Trace::Type::SQL, CORVANE_TRACE_INFO)) {
            *stream << "::FETCH NEXT " << cursor << ' ' << tracepointer(&counter) << " ROWS: " << rows << zemtc::endl;
        }
    };
    const auto printed = [&] {
        thread_local char line[1024];
        const int length = std::snprintf(line, sizeof line, "::FETCH NEXT %s [%p] ROWS: %ld\n", cursor,
                                         static_cast<void*>(&counter), rows);
        sink.write(line, static_cast<std::size_t>(length));
    };
    compare({"a written trace line, 1 thread", "snprintf and the same sink", 0.5}, streamed, printed);
    compareRepeated({"a written trace line on each of 16 threads", "snprintf and the same sink"},
                    onThreads(16, asWorker(streamed)), onThreads(16, asWorker(printed)));
}
