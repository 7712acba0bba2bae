// Diagnose statements. Most code needs only the macro:
//
//     DIAGNOSE_TRACE(TRACE_BASIS, Warning) << "Cannot open " << path;
#pragma once

#include <cstddef>
#include <cstdint>

#include "BasisClient/Diagnose/TraceTopic.hpp"
#include "zemt/ostream.hpp"

/// Starts a statement on `topic` at a level given by its bare name. Unless the topic admits that level, nothing is
/// built and the operands that follow are not evaluated. The line ends by itself.
#define DIAGNOSE_TRACE(topic, level)                       \
    !(topic).isActive(::DiagnoseClient::TraceLevel::level) \
        ? void()                                           \
        : ::DiagnoseClient::impl::StatementEnd() &         \
              ::DiagnoseClient::TraceStream((topic), ::DiagnoseClient::TraceLevel::level, __FILE__, __LINE__).stream()

namespace DiagnoseClient {
namespace impl {

/// Turns the stream at the end of a statement into `void`; "&" binds less tightly than "<<" and more than "?:".
struct StatementEnd {
    void operator&(const zemtc::ostream& /*stream*/) const noexcept {}
};

/// Collects text in an array and hands it on in terminated chunks.
class TraceBuffer : public zemtc::basic_streambuf<char> {
public:
    class Callback {
    public:
        virtual void flushTraceBuffer(const char* text) = 0;

    protected:
        ~Callback() = default;
    };

protected:
    /// Chunks have at most `size` - 1 characters. Without a callback they are dropped.
    void attach(char* area, std::size_t size, Callback* callback) noexcept;

    int sync() override;
    int overflow(int character) override;

private:
    Callback* m_callback = nullptr;
};

}  // namespace impl

/// The stream of one diagnose statement, private to its thread. Its text goes to the process-wide output handler when
/// 511 characters have collected, at a flush, and with a line end at destruction. A stream that its topic does not
/// admit is bad from the start and ignores everything.
class TraceStream : private impl::TraceBuffer, private impl::TraceBuffer::Callback, public zemtc::ostream {
public:
    /// `file` may be null, and must outlive the stream.
    TraceStream(const TraceTopic& topic, TraceLevel level, const char* file, int line);
    /// Whatever the handler throws at the last chunk is dropped with that chunk.
    ~TraceStream() override;

    /// This stream as an lvalue, for writing into a temporary.
    zemtc::ostream& stream() noexcept { return *this; }

    bool isTraceActive() const noexcept { return m_active; }
    /// Whether the text that the handler gets is the statement's last.
    bool isClosing() const noexcept { return m_closing; }

    const TraceTopic& getTopic() const noexcept { return *m_topic; }
    TraceLevel getLevel() const noexcept { return m_level; }
    const char* getFile() const noexcept { return m_file; }
    /// The file without its directory; empty for a stream that is not active.
    const char* getBaseName() const noexcept { return m_baseName; }
    int getLine() const noexcept { return m_line; }
    /// The number of chunks that the handler has accepted.
    std::uint32_t getOutputCount() const noexcept { return m_outputCount; }
    /// The micro timer at construction; 0 for a stream that is not active.
    std::uint64_t getStartTime() const noexcept { return m_startTime; }

    /// Hands `text` to the output handler, if there is one. Throws `std::bad_cast` if that is no `TraceOutputHandler`.
    void flushTraceBuffer(const char* text) override;

    /// Asks the output handler, if there is one, to write out what it holds.
    static void flushTrace();

private:
    char m_area[512];
    const TraceTopic* m_topic;
    TraceLevel m_level;
    bool m_active;
    bool m_closing = false;
    const char* m_file;
    const char* m_baseName = "";
    int m_line;
    std::uint32_t m_outputCount = 0;
    std::uint64_t m_startTime = 0;
};

/// For the owner of the trace.
class TraceStreamSPI {
public:
    static void shutdownTrace() { TraceStream::flushTrace(); }
};

}  // namespace DiagnoseClient
