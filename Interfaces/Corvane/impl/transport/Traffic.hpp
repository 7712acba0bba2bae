#pragma once

#include <atomic>
#include <cstdint>

#include "interfaces-common/TracePrinters.hpp"

namespace Corvane {

/// An atomic that orders nothing: for a flag or a number that one thread at a time writes and any thread reads.
template <class T>
class Relaxed {
public:
    constexpr Relaxed(T value = T()) noexcept : m_value(value) {}

    operator T() const noexcept { return m_value.load(std::memory_order_relaxed); }
    Relaxed& operator=(T value) noexcept {
        m_value.store(value, std::memory_order_relaxed);
        return *this;
    }
    /// Not one step: two writers must exclude each other.
    Relaxed& operator+=(T value) noexcept { return *this = *this + value; }

private:
    std::atomic<T> m_value;
};

/// What a session has sent, or what it has received. Written under the session's mutex. Times are microseconds, and the
/// sums are never reset.
struct Traffic {
    static constexpr std::int64_t NOT_MEASURED = -1;

    Relaxed<std::int64_t> lastDuration;
    Relaxed<std::int64_t> totalTime;
    Relaxed<std::uint32_t> count;  ///< The transfers that were measured.
    Relaxed<std::uint64_t> bytes;
    Relaxed<std::uint64_t> bytesOnWire;   ///< Counted only while compression is enabled.
    InterfacesCommon::trace_ts lastTime;  ///< Taken only while it is traced; under the session's pointer lock.
};

}  // namespace Corvane
