// One output of the client trace.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/impl/trace/ErrorRing.hpp"
#include "Interfaces/Corvane/impl/trace/ReadBackBuffer.hpp"
#include "Interfaces/Corvane/impl/trace/TraceFile.hpp"
#include "Interfaces/Corvane/impl/trace/Tracer.hpp"

namespace Corvane {

/// The error that this thread has traced since it last wrote to a writer in trace-only-on-error mode.
extern constinit thread_local bool ErrorEncountered;
extern constinit thread_local std::int32_t TraceOnlyErrorCode;

/// Takes the chunks of text of all threads, and sends them to the first of these that it has: an external trace writer,
/// a read-back buffer, a callback, a file or standard stream. It writes the header and the settings, stamps and
/// prefixes the chunks, marks where the thread changes, and wraps the file at its size limit.
///
/// Any thread may call it. A trace never fails the call that it describes: what is `noexcept` here drops the text that
/// it can't write, and leaves `errno` alone. The application's functions are called under the writer's mutex.
class TraceWriter final : private TraceSink {
public:
    using Options = zemtc::shared_ptr<const InterfacesCommon::TraceFlags>;

    /// The runtime, which may be null, tells the operating-system user. `name` is in front of each chunk on a
    /// standard stream.
    TraceWriter(Runtime* runtime, std::string_view name, zemtc::allocator& allocator);
    TraceWriter(const TraceWriter&) = delete;
    TraceWriter& operator=(const TraceWriter&) = delete;
    ~TraceWriter();

    /// Returns the options that an empty pointer stands for: everything off.
    static const InterfacesCommon::TraceFlags& optionsOf(const Options& options) noexcept;

    /// Tells a callback what the calling thread writes next.
    static void setCurrentTypeAndLevel(InterfacesCommon::Trace::Type type, Corvane_TraceLevel level) noexcept;

    void write(std::string_view chunk) noexcept;

    /// In trace-only-on-error mode, notes that the calling thread has traced this error. Its section starts with the
    /// thread's next `write` or `flushFinal`.
    void markError(std::int32_t errorCode) noexcept;

    /// Writes the buffered text, or ends an open error section.
    void flushFinal() noexcept;
    /// For the end of the process: flushes a file or a standard stream, and buffers nothing for it from now on. Does
    /// nothing in a forked child that has not traced: what is buffered is its parent's to write.
    void flushAtExit() noexcept;
    /// Flushes and closes the file, which the next write continues. Returns whether there is such a file.
    bool suspend() noexcept;

    /// Writes the settings section, and opens the file for that. Options that switch everything off close it. The
    /// pointer that is in force already changes nothing.
    void setTraceOptions(const Options& options) noexcept;

    /// Another name closes the file, and the next write opens the new one. An empty name changes nothing.
    void setFileName(const zemtc::string& name, TraceFile::Kind kind);
    /// Nobody may set the name meanwhile.
    const zemtc::string& getFileName() const noexcept { return m_file.name(); }

    // Each of these closes the file. Null, or the size 0, ends that destination.
    void setExternalTraceWriter(Tracer::ExternalTraceWriter writer) noexcept;
    /// Ends the read-back buffer.
    void setTraceCallback(Tracer::TraceCallback callback, void* context) noexcept;
    /// Ends the callback, and discards an earlier buffer.
    void startOutputBuffering(std::size_t size);

    void callExternalTraceWriter(std::string_view text) noexcept;

    /// See `ReadBackBuffer`. They return 0 without one.
    std::size_t readBufferedTraceLine(char* buffer, std::size_t size) noexcept;
    std::size_t readBufferedTrace(char* buffer, std::size_t size, bool byLines) noexcept;
    std::size_t getBufferedTraceBytesAvailable() noexcept;

private:
    class Scope;
    class HeaderSink;

    template <class Operation>
    void guarded(Operation operation) noexcept;

    void startInChild() noexcept;

    // All of these need the mutex.
    const InterfacesCommon::TraceFlags& options() const noexcept { return optionsOf(m_options); }
    bool isTracing() const noexcept { return options().getFlagWord() != 0; }
    bool usesFile() const noexcept { return !m_readBack && m_callback == nullptr; }
    bool hasDestination() const noexcept { return !usesFile() || m_file.isOpen(); }
    bool exceedsMaximumSize(std::size_t length) const noexcept;

    void writePrefix(TraceText& text) const noexcept;
    std::string_view addLinePrefix(std::string_view chunk);
    void checkThreadChange();
    void detectError();
    void addToBuffer(std::string_view text);
    void writeBuffer();
    void flush();
    void closeFile();

    void open();
    void put(std::string_view text) override;
    void rawWrite(std::string_view text, bool isHeader = false);
    void writeHeader();
    void writeSettings(TraceText& text) const;
    void announceOptions();

    Runtime* const m_runtime;
    zemtc::allocator& m_allocator;
    SynchronizationClient::SystemMutex m_mutex;
    bool m_isBusy = false;  ///< The thread that holds the mutex is inside the writer.
    /// Of the process that has used the writer last.
    std::atomic<std::uint32_t> m_forkCount = SynchronizationClient::getForkCount();

    Options m_options;
    bool m_flushEachLine = false;
    bool m_processIsEnding = false;
    bool m_headerPending = true;
    std::uint64_t m_lastThread = 0;
    zemtc::string m_linePrefix;
    zemtc::string m_line;  ///< The chunk with its prefixes; kept for its memory.

    Tracer::ExternalTraceWriter m_externalWriter = nullptr;
    std::optional<ReadBackBuffer> m_readBack;
    Tracer::TraceCallback m_callback = nullptr;
    void* m_callbackContext = nullptr;
    TraceFile m_file;

    ErrorRing m_ring;
    std::size_t m_fill = 0;
    std::array<char, 4096> m_buffer{};
};

}  // namespace Corvane
