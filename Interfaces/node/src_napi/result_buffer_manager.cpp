#include "Interfaces/node/src_napi/result_buffer_manager.hpp"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

#include "BasisClient/System/Environment.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr std::int64_t kLargestInitialKB = 32768;
constexpr std::int64_t kLargestCachedKB = 2097150;

std::int64_t numberFromEnvironment(const char* name) {
    const char* const text = SystemClient::Environment::getenv(name);
    return text != nullptr ? std::strtol(text, nullptr, 10) : 0;
}

// The environment counts as it is when the add-on is loaded.
[[maybe_unused]] const InternalResultSetBufferManager& g_madeAtLoad = g_int_rs_buffer_manager();

}  // namespace

bool ResultBuffer::resize(std::size_t newCapacity) {
    char* const old = bytes.release();
    char* const resized = static_cast<char*>(std::realloc(old, newCapacity));
    bytes.reset(resized != nullptr ? resized : old);
    capacity = resized != nullptr ? newCapacity : capacity;
    return resized != nullptr;
}

InternalResultSetBufferManager& g_int_rs_buffer_manager() {
    static zemtc::impl::never_destroyed<InternalResultSetBufferManager> manager;
    return manager.value;
}

InternalResultSetBufferManager::InternalResultSetBufferManager() {
    setLimits(numberFromEnvironment("ZQB_NODEJS_EXECUTE_CACHED_BUFFERS"),
              numberFromEnvironment("ZQB_NODEJS_EXECUTE_INITIAL_BUFFER_KB"),
              numberFromEnvironment("ZQB_NODEJS_EXECUTE_MAX_CACHED_BUFFER_KB"));
}

void InternalResultSetBufferManager::setLimits(std::int64_t cachedBuffers, std::int64_t initialKB,
                                               std::int64_t maxCachedKB) {
    const std::lock_guard lock(m_mutex);
    if (cachedBuffers >= 0) {
        m_settings.maxCachedBuffers = std::min<std::int64_t>(cachedBuffers, std::numeric_limits<std::int32_t>::max());
    }
    if (initialKB >= 1 && initialKB <= kLargestInitialKB) {
        m_settings.initialBufferSize = initialKB * 1024;
    }
    if (maxCachedKB >= 1 && maxCachedKB <= kLargestCachedKB) {
        m_settings.maxCachedBufferSize = maxCachedKB * 1024;
    }
}

ResultBuffer InternalResultSetBufferManager::getInitialBuffer() {
    ResultBuffer buffer;
    {
        const std::lock_guard lock(m_mutex);
        if (!m_cachedBufferList.empty()) {
            ++m_statistics.numCacheHits;
            buffer = std::move(m_cachedBufferList.front());
            m_cachedBufferList.pop_front();
            return buffer;
        }
        ++m_statistics.numCacheMisses;
        buffer.capacity = m_settings.initialBufferSize;
        buffer.isCacheable = m_settings.maxCachedBuffers > 0;
    }
    buffer.bytes.reset(static_cast<char*>(std::malloc(buffer.capacity)));
    return buffer;
}

void InternalResultSetBufferManager::doneBuffer(ResultBuffer buffer, std::size_t usedBytes) {
    const std::lock_guard lock(m_mutex);
    if (buffer.isCacheable && std::cmp_less(m_cachedBufferList.size(), m_settings.maxCachedBuffers) &&
        buffer.capacity < m_settings.maxCachedBufferSize) {
        try {
            m_cachedBufferList.push_back(std::move(buffer));
        } catch (const std::bad_alloc&) {  // NOLINT(bugprone-empty-catch): the buffer is freed instead
        }
    }
    if (usedBytes == 0) {
        ++m_statistics.numFailedExec;
        return;
    }
    const std::uint64_t usedKB = (usedBytes + 512) / 1024;
    ++m_statistics.numSuccessfulExec;
    m_statistics.totalUsedKB += usedKB;
    m_statistics.maxUsedKB = std::max(m_statistics.maxUsedKB, usedKB);
}

void InternalResultSetBufferManager::countRealloc() {
    const std::lock_guard lock(m_mutex);
    ++m_statistics.numReallocs;
}

void InternalResultSetBufferManager::freeAllCachedBuffers() {
    const std::lock_guard lock(m_mutex);
    m_cachedBufferList.clear();
    m_statistics = {};
}

std::uint64_t InternalResultSetBufferManager::initialBufferSize() const {
    const std::lock_guard lock(m_mutex);
    return m_settings.initialBufferSize;
}

InternalResultSetBufferManager::Snapshot InternalResultSetBufferManager::snapshot() const {
    const std::lock_guard lock(m_mutex);
    Snapshot snapshot{m_settings, m_statistics, {}};
    for (const ResultBuffer& buffer : m_cachedBufferList) {
        snapshot.cachedCapacities.push_back(buffer.capacity);
    }
    return snapshot;
}

}  // namespace orvik_talvo_client_2_28_20
