#pragma once

#include <atomic>
#include <cstdint>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "interfaces-common/TraceStreamWriter.hpp"
#include "zemt/iosfwd.hpp"
#include "zemt/map.hpp"
#include "zemt/smart_ptr.hpp"

namespace InterfacesCommon {

class TraceStream;

/// Gives every thread its own stream into one tracer, so that lines never mix and formatting needs no lock, and holds
/// the flag word that says what is traced:
///
///     if (zemtc::ostream* stream = streamer.getStream(Trace::Type::SQL, CORVANE_TRACE_INFO)) {
///         *stream << "SQL COMMAND: " << text << zemtc::endl;
///     }
///
/// Safe from any thread; nobody may use it any more when it is destroyed. A null text makes a thread's stream bad, and
/// so silent, until its state is cleared: guard texts that may be null.
///
/// Lock order: the process-wide list of streamers, a streamer's streams, then whatever the writer takes.
class TraceStreamer {
public:
    /// The writer may be null, and must outlive the streamer: destruction hands it the text that is still pending.
    TraceStreamer(TraceStreamWriter* writer, zemtc::allocator& allocator);
    ~TraceStreamer();

    TraceStreamer(const TraceStreamer&) = delete;
    TraceStreamer& operator=(const TraceStreamer&) = delete;

    TraceStreamWriter* getWriter() const noexcept { return m_writer; }
    zemtc::allocator& getAllocator() const noexcept { return *m_allocator; }

    /// The flag word (see Trace.hpp), 0 at first. Its owner lets one thread at a time change it; reading needs no lock.
    std::uint64_t getFlags() const noexcept { return m_flags.load(std::memory_order_relaxed); }
    void setFlags(std::uint64_t flags) noexcept { m_flags.store(flags, std::memory_order_relaxed); }
    SynchronizationClient::SystemMutex& getFlagsLock() noexcept { return m_flagsLock; }  ///< Nothing takes it yet.

    /// Whether the category is traced at `level` or above.
    bool isEnabled(Trace::Type type, Corvane_TraceLevel level) const noexcept {
        return Trace::levelOf(getFlags(), type) >= level;
    }

    /// Whether the writer stamps every line with the time, so that statements leave their own time stamps out.
    bool writerAddsTimestamps() const noexcept { return Trace::isSet(getFlags(), Trace::Flag::Timestamps); }

    /// The calling thread's stream, whatever the levels; null when there is no memory for it. It stays valid until the
    /// thread cleans up or the streamer goes.
    zemtc::ostream* getStream();

    /// Null unless the category is traced at `level`; else as `announce`.
    zemtc::ostream* getStream(Trace::Type type, Corvane_TraceLevel level) {
        if (isEnabled(type, level)) [[unlikely]] {
            return announce(type, level);
        }
        return nullptr;
    }

    /// Tells the writer the category and level of what follows and returns `getStream()`. Tests no level.
    zemtc::ostream* announce(Trace::Type type, Corvane_TraceLevel level);

    /// Flushes and frees the calling thread's stream.
    void cleanupCurrentThread();

    /// `cleanupCurrentThread` of every streamer: the last trace action of a thread. The streams of a thread that ends
    /// without it stay until their streamers go.
    static void cleanupThread();

private:
    zemtc::ostream* findOrCreateStream();
    bool ensureRegistered();

    TraceStreamWriter* m_writer;
    zemtc::allocator* m_allocator;
    std::atomic<std::uint64_t> m_flags = 0;
    zemtc::map<std::uint64_t, zemtc::smart_ptr<TraceStream>> m_streams;  ///< By thread id, under `m_streamsLock`.
    SynchronizationClient::SystemMutex m_streamsLock;
    SynchronizationClient::SystemMutex m_flagsLock;
    std::atomic<bool> m_registered = false;  ///< In the process-wide list; set under that list's lock.
    const std::uint64_t m_serialNumber;      ///< Unlike the address, never that of an earlier streamer; not 0.
};

}  // namespace InterfacesCommon
