#pragma once

#include <cstddef>

#include "Interfaces/Corvane/impl/trace/TraceWriter.hpp"
#include "zemt/map.hpp"

namespace Corvane {

/// The writers of the application users, by the name of their file, so that no file has two. A writer that no tracer
/// uses holds no descriptor, and continues its file when its user returns. Used under the tracers' control mutex.
class TraceWriterMap {
public:
    using Writer = zemtc::shared_ptr<TraceWriter>;

    TraceWriterMap(Runtime* runtime, zemtc::allocator& allocator)
        : m_runtime(runtime), m_allocator(allocator), m_entries(allocator) {}

    /// Returns the writer of that file, and counts one more use of it. Throws `zemtc::bad_alloc`.
    Writer acquire(const zemtc::string& fileName);
    /// Ends one use.
    void release(const Writer& writer) noexcept;

    /// Forgets the writers that nobody uses: their users will start new files.
    void dropIdleWriters() noexcept;

    template <class Visitor>
    void forEach(Visitor visit) const {
        for (const auto& entry : m_entries) {
            visit(*entry.second.writer);
        }
    }

private:
    struct Entry {
        Writer writer;
        std::size_t uses = 0;
    };

    Runtime* m_runtime;
    zemtc::allocator& m_allocator;
    zemtc::map<zemtc::string, Entry> m_entries;
};

}  // namespace Corvane
