// The client trace from a traced method to the file.
// Links: talvo_client
#include <cstdio>
#include <memory>
#include <vector>

#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/trace/GlobalTraceManager.hpp"
#include "Interfaces/Corvane/impl/trace/TracePacket.hpp"
#include "benchmarks/comparison.hpp"
#include "testing/temporary_directory.hpp"

namespace {

using namespace Communication::Protocol;
using Corvane::Tracer;

class Counter {
public:
    Counter(Tracer& tracer, Corvane::GlobalTraceManager& manager) : m_tracer(tracer), m_manager(manager) {}

    [[gnu::noinline]] long traced(long step) {
        m_manager.reloadIfChanged();
        const InterfacesCommon::TracedCall call(&m_tracer.getTraceStreamer(), "Counter::traced", this);
        return call.returns(add(step));
    }
    [[gnu::noinline]] long plain(long step) { return add(step); }

private:
    long add(long step) {
        bench::keep(m_count);
        return m_count += step;
    }

    Tracer& m_tracer;
    Corvane::GlobalTraceManager& m_manager;
    long m_count = 0;
};

RequestPacket requestIn(std::vector<unsigned char>& buffer, const std::vector<unsigned char>& data) {
    RequestPacket packet(reinterpret_cast<RawPacket*>(buffer.data()));
    packet.reset(buffer.size());
    RequestSegment segment = packet.addSegment(MessageTypeEnum::EXECUTE);
    Part part = segment.addParametersPart();
    part.AddData(data.data(), data.size());
    segment.ClosePart(part);
    return packet;
}

}  // namespace

void bench::run() {
    const testing::TemporaryDirectory directory;
    Corvane::Runtime& runtime = *GetClientRuntime(nullptr, 0);
    Tracer& global = *runtime.getTracer();
    Tracer tracer(runtime.global_allocator(), global, {1});
    global.setFileNameTemplate(directory.path("ours").c_str());

    // Both sides start their file anew before each round.
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> theirs(nullptr, std::fclose);
    const auto startFiles = [&] {
        global.setTraceOptions("", false);
        global.setTraceOptions("SQL,PACKET", false);
        theirs.reset(std::fopen(directory.path("theirs").c_str(), "w"));
    };

    constexpr long LINES = 100'000;
    const char* cursor = "CURSOR_17";
    keep(cursor);
    comparePrepared(
        {"100,000 lines into a buffered file", "fprintf", 0.7}, startFiles,
        [&] {
            for (long row = 0; row < LINES; ++row) {
                TRACE_LINE(tracer, SQL_INFO, "::FETCH NEXT " << cursor << " ROWS: " << row);
            }
        },
        [&] {
            for (long row = 0; row < LINES; ++row) {
                keep(std::fprintf(theirs.get(), "::FETCH NEXT %s ROWS: %ld\n", cursor, row));
            }
        });

    std::vector<unsigned char> data(1 << 20);
    for (std::size_t index = 0; index < data.size(); ++index) {
        data[index] = static_cast<unsigned char>(index * 131);
    }
    std::vector<unsigned char> buffer(data.size() + 1024);
    const RequestPacket packet = requestIn(buffer, data);
    comparePrepared(
        {"the dump of a part of 1 MB", "a loop of fprintf", 3}, startFiles,
        [&] { Corvane::tracePacket(&tracer, packet); },
        [&] {
            for (const unsigned char byte : data) {
                keep(std::fprintf(theirs.get(), "%02X ", byte));
            }
        });

    global.setTraceOptions("", false);
    Counter counter(tracer, *runtime.getTraceManager());
    compare(
        {"a traced method and the change check, trace off again (goal: within 2 ns)", "the bare method"},
        [&] { keep(counter.traced(1)); }, [&] { keep(counter.plain(1)); });
}
