#include "Interfaces/Corvane/impl/trace/DiagnoseBridge.hpp"

#include "Authentication/Shared/Manager/Trace.hpp"
#include "BasisClient/Diagnose/TraceOutputHandler.hpp"
#include "BasisClient/Diagnose/TraceStream.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "interfaces-common/CallStackInfo.hpp"

namespace Corvane::DiagnoseBridge {
namespace {

using DiagnoseClient::TraceBaseOutputHandler;
using DiagnoseClient::TraceLevel;

struct LevelPair {
    Corvane_TraceLevel client;
    TraceLevel diagnose;
};

constexpr LevelPair LEVELS[] = {
    {CORVANE_TRACE_FATAL, TraceLevel::Fatal},     {CORVANE_TRACE_ERROR, TraceLevel::Error},
    {CORVANE_TRACE_WARNING, TraceLevel::Warning}, {CORVANE_TRACE_INFO, TraceLevel::Info},
    {CORVANE_TRACE_DEBUG, TraceLevel::DebugFull},
};

Corvane_TraceLevel levelNeededFor(TraceLevel level) noexcept {
    for (const LevelPair& pair : LEVELS) {
        if (pair.diagnose == level) {
            return pair.client;
        }
    }
    return CORVANE_TRACE_DEBUG;
}

class TraceOutputHandlerCorvane final : public TraceBaseOutputHandler, public DiagnoseClient::TraceOutputHandler {
public:
    using TraceBaseOutputHandler::TraceBaseOutputHandler;

    bool doOutput(DiagnoseClient::TraceStream& line, TraceLevel /*level*/, const char* text) override {
        InterfacesCommon::TraceStreamer* const streamer = InterfacesCommon::CurrentTraceStreamer;
        if (streamer == nullptr || g_globalBasisTracingLevel.load(std::memory_order_relaxed) == 0) {
            return true;
        }
        zemtc::ostream* const stream =
            streamer->getStream(InterfacesCommon::Trace::Type::Debug, levelNeededFor(line.getLevel()));
        if (stream == nullptr) {
            return true;
        }
        if (!streamer->writerAddsTimestamps()) {
            InterfacesCommon::trace_ts time;
            time.setTo(line.getStartTime());
            *stream << ' ' << time << ' ';
        }
        *stream << DiagnoseClient::TraceTopic::levelToChar(line.getLevel()) << " [" << line.getTopic().getKey() << "|"
                << line.getBaseName() << ":" << line.getLine() << "] " << (text != nullptr ? text : "\n");
        stream->flush();
        return true;
    }
};

}  // namespace

void install() {
    zemtc::allocator& allocator = clientlib_allocator();
    TraceBaseOutputHandler::Handle handler =
        zemtc::make_handle<TraceOutputHandlerCorvane, zemtc::refcounted_handle>(allocator, allocator);
    TraceBaseOutputHandler::setOutputHandler(handler);
}

void remove() {
    // The reference must be gone before the reset, which waits for all of them.
    const bool isInstalled =
        dynamic_cast<TraceOutputHandlerCorvane*>(TraceBaseOutputHandler::getOutputHandler().get()) != nullptr;
    if (isInstalled) {
        TraceBaseOutputHandler::resetOutputHandler();
    }
}

void setTraceLevel(Corvane_TraceLevel level) {
    TraceLevel topicLevel = TraceLevel::None;
    for (const LevelPair& pair : LEVELS) {
        if (pair.client == level) {
            topicLevel = pair.diagnose;
        }
    }
    for (auto* const topic : {&TRACE_CRYPTO, &TRACE_AUTHENTICATION, &TRACE_FCX, &TRACE_CRYPTO_SSL_PACKET}) {
        topic->setGlobalTraceLevel(topicLevel);
    }
}

}  // namespace Corvane::DiagnoseBridge
