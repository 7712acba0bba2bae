#pragma once

#include <atomic>
#include <cstdint>

#include "BasisClient/Synchronization/ForkedChild.hpp"

namespace SynchronizationClient::impl {

/// A busy-waiting lock for very short critical sections. Neither recursive nor fair.
class SpinLock {
public:
    /// Always returns 0.
    int lock() noexcept {
        if (!tryLock()) [[unlikely]] {
            spin();
        }
        return 0;
    }

    bool tryLock() noexcept {
        std::uint32_t free = 0;
        return m_word.compare_exchange_strong(free, mark());
    }

    void unlock() noexcept { m_word.store(0, std::memory_order_release); }

private:
    void spin() noexcept;

    /// Differs from that of a thread that exists only in the parent of this forked process.
    static std::uint32_t mark() noexcept { return getForkCount() + 1; }

    std::atomic<std::uint32_t> m_word{0};  ///< The holder's mark; 0 while it is free.
};

}  // namespace SynchronizationClient::impl
