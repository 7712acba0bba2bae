// Where the buffers of packed results come from and go back to.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace Napi {
class Env;
class Value;
}  // namespace Napi

namespace orvik_talvo_client_2_28_20 {

/// A block from `malloc`, so that it can grow in place.
struct ResultBuffer {
    struct Free {
        void operator()(char* bytes) const { std::free(bytes); }
    };

    /// Keeps the contents. False, with nothing changed, when there is no memory.
    bool resize(std::size_t newCapacity);

    std::unique_ptr<char, Free> bytes;
    std::size_t capacity = 0;
    bool isCacheable = true;  ///< Whether the cache was on when the buffer was handed out.
};

/// Keeps the buffers of finished executions for later ones, and counts how they were used. Any thread may call it.
class InternalResultSetBufferManager {
public:
    struct Settings {
        std::int32_t maxCachedBuffers = 0;
        std::uint64_t initialBufferSize = 65536;
        std::uint64_t maxCachedBufferSize = 33554433;  ///< Only smaller buffers are cached: one of 32 MiB still is.
    };

    struct Statistics {
        std::uint32_t numSuccessfulExec = 0;
        std::uint32_t numFailedExec = 0;
        std::uint64_t totalUsedKB = 0;
        std::uint64_t maxUsedKB = 0;
        std::uint32_t numCacheHits = 0;
        std::uint32_t numCacheMisses = 0;
        std::uint32_t numReallocs = 0;
    };

    struct Snapshot {
        Settings settings;
        Statistics statistics;
        std::vector<std::size_t> cachedCapacities;  ///< Oldest first.
    };

    /// Takes its limits from the environment.
    InternalResultSetBufferManager();

    /// The oldest cached buffer, else a new one of the initial size; an empty one when there is no memory.
    ResultBuffer getInitialBuffer();

    /// Takes a buffer back. No used bytes means that its execution failed.
    void doneBuffer(ResultBuffer buffer, std::size_t usedBytes);

    void countRealloc();

    /// Also resets the statistics.
    void freeAllCachedBuffers();

    /// A number outside its range leaves that limit as it is.
    void setLimits(std::int64_t cachedBuffers, std::int64_t initialKB, std::int64_t maxCachedKB);

    std::uint64_t initialBufferSize() const;
    Snapshot snapshot() const;

    /// The snapshot as a JavaScript object. JavaScript thread only.
    Napi::Value getInfo(Napi::Env env) const;

private:
    mutable std::mutex m_mutex;  ///< Guards all below.
    Settings m_settings;
    Statistics m_statistics;
    std::list<ResultBuffer> m_cachedBufferList;  ///< Oldest first.
};

/// The one manager. Made when the add-on is loaded, never destroyed.
InternalResultSetBufferManager& g_int_rs_buffer_manager();

}  // namespace orvik_talvo_client_2_28_20
