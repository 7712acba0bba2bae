#include "interfaces-common/TraceStreamer.hpp"

#include <algorithm>

#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "interfaces-common/TraceStream.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/vector.hpp"

namespace InterfacesCommon {
namespace {

using SynchronizationClient::LockedScope;

/// Every streamer that has handed out a stream, oldest first.
struct StreamerList {
    SynchronizationClient::SystemMutex m_traceStreamersLock;
    zemtc::vector<TraceStreamer*> m_traceStreamers{zemtc::allocator::global_allocator()};
};

StreamerList& streamerList() {
    static zemtc::impl::never_destroyed<StreamerList> list;
    return list.value;
}

constinit std::atomic<std::uint64_t> lastSerialNumber = 0;

/// The operating system's id of this thread; 0 until its first stream.
constinit thread_local std::uint64_t currentThread = 0;

/// The stream that this thread asked for last, which spares the usual request the lock and the search. Only the thread
/// itself removes its stream from a living streamer, and no later streamer has the number of one that is gone.
struct RecentStream {
    std::uint64_t serialNumber = 0;
    zemtc::ostream* stream = nullptr;
};
constinit thread_local RecentStream recentStream;

}  // namespace

TraceStreamer::TraceStreamer(TraceStreamWriter* writer, zemtc::allocator& allocator)
    : m_writer(writer), m_allocator(&allocator), m_streams(allocator), m_serialNumber(++lastSerialNumber) {}

TraceStreamer::~TraceStreamer() {
    StreamerList& list = streamerList();
    const LockedScope scope(list.m_traceStreamersLock);
    if (const auto entry = std::ranges::find(list.m_traceStreamers, this); entry != list.m_traceStreamers.end()) {
        list.m_traceStreamers.erase(entry);
    }
}

zemtc::ostream* TraceStreamer::getStream() {
    if (recentStream.serialNumber == m_serialNumber) [[likely]] {
        return recentStream.stream;
    }
    zemtc::ostream* const stream = findOrCreateStream();
    if (stream != nullptr && ensureRegistered()) {
        recentStream = {m_serialNumber, stream};
    }
    return stream;
}

zemtc::ostream* TraceStreamer::announce(Trace::Type type, Corvane_TraceLevel level) {
    if (m_writer != nullptr) {
        m_writer->setCurrentTypeAndLevel(type, level);
    }
    return getStream();
}

zemtc::ostream* TraceStreamer::findOrCreateStream() {
    if (currentThread == 0) {
        currentThread = ExecutionClient::Thread::getCurrentThreadID();
    }
    const LockedScope scope(m_streamsLock);
    if (const auto entry = m_streams.find(currentThread); entry != m_streams.end()) {
        return &entry->second->stream();
    }
    try {
        const auto stream = zemtc::make_smart<TraceStream>(*m_allocator, m_writer, *m_allocator);
        m_streams.insert(currentThread, stream);
        return &stream->stream();
    } catch (const zemtc::bad_alloc& error) {
        error.ignore_on_purpose();
        return nullptr;
    }
}

bool TraceStreamer::ensureRegistered() {
    if (m_registered) {
        return true;
    }
    StreamerList& list = streamerList();
    const LockedScope scope(list.m_traceStreamersLock);
    if (!m_registered) {
        try {
            list.m_traceStreamers.push_back(this);
            m_registered = true;
        } catch (const zemtc::bad_alloc& error) {
            // The stream works all the same, and the next request tries again.
            error.ignore_on_purpose();
        }
    }
    return m_registered;
}

void TraceStreamer::cleanupCurrentThread() {
    const LockedScope scope(m_streamsLock);
    if (const auto entry = m_streams.find(currentThread); entry != m_streams.end()) {
        // The stream flushes when it goes; the writer must find the map in order by then.
        const auto stream = entry->second;
        m_streams.erase(entry);
        recentStream = {};
    }
}

void TraceStreamer::cleanupThread() {
    StreamerList& list = streamerList();
    const LockedScope scope(list.m_traceStreamersLock);
    // By index: a writer that traces on another streamer may add to the list meanwhile.
    for (std::size_t index = 0; index < list.m_traceStreamers.size(); ++index) {
        list.m_traceStreamers[index]->cleanupCurrentThread();
    }
}

}  // namespace InterfacesCommon
