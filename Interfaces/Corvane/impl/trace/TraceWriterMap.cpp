#include "Interfaces/Corvane/impl/trace/TraceWriterMap.hpp"

namespace Corvane {

TraceWriterMap::Writer TraceWriterMap::acquire(const zemtc::string& fileName) {
    auto entry = m_entries.find(fileName);
    if (entry == m_entries.end()) {
        // The name may come from a connection's allocator, which the map outlives.
        const zemtc::string ownName(fileName.c_str(), m_allocator);
        const Writer writer = zemtc::make_shared<TraceWriter>(m_allocator, m_runtime, "", m_allocator);
        writer->setFileName(ownName, TraceFile::Kind::File);
        entry = m_entries.insert(ownName, Entry{writer}).first;
    }
    ++entry->second.uses;
    return entry->second.writer;
}

void TraceWriterMap::release(const Writer& writer) noexcept {
    const auto entry = m_entries.find(writer->getFileName());
    if (--entry->second.uses == 0 && !writer->suspend()) {
        m_entries.erase(entry);
    }
}

void TraceWriterMap::dropIdleWriters() noexcept {
    for (auto entry = m_entries.begin(); entry != m_entries.end();) {
        const auto current = entry++;
        if (current->second.uses == 0) {
            // A thread may still be writing its last chunk, and must not open the file again.
            current->second.writer->setTraceOptions({});
            m_entries.erase(current);
        }
    }
}

}  // namespace Corvane
