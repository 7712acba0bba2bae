#pragma once

#include <atomic>
#include <cstdint>

#include "protocol/Layout.hpp"
#include "zemt/allocator.hpp"

namespace Corvane {

/// Keeps one packet buffer for the next request. Any thread may call it: a kept buffer holds its own size, so that the
/// two change hands in one exchange.
class PacketPool {
public:
    using RawPacket = Communication::Protocol::RawPacket;

    explicit PacketPool(zemtc::allocator& allocator) noexcept : m_allocator(allocator) {}
    PacketPool(const PacketPool&) = delete;
    PacketPool& operator=(const PacketPool&) = delete;
    ~PacketPool() { clear(); }

    /// Returns the kept buffer if it has exactly this size, else a new one. Throws `zemtc::bad_alloc`.
    RawPacket* take(std::uint32_t size) {
        RawPacket* const kept = m_cachedPacket.exchange(nullptr, std::memory_order_acq_rel);
        if (kept != nullptr && KeptSize::get(kept) == size) [[likely]] {
            return kept;
        }
        free(kept);
        return static_cast<RawPacket*>(m_allocator.allocate(size));
    }

    /// Keeps a buffer of the pool's allocator. Returns the size of the one that it has freed for that, or 0.
    std::uint32_t keep(RawPacket* buffer, std::uint32_t size) noexcept {
        KeptSize::set(buffer, size);
        return free(m_cachedPacket.exchange(buffer, std::memory_order_acq_rel));
    }

    /// Frees the kept buffer. Returns its size, or 0 when there was none.
    std::uint32_t clear() noexcept { return free(m_cachedPacket.exchange(nullptr, std::memory_order_acq_rel)); }

private:
    using KeptSize = Communication::Protocol::Field<RawPacket, 0, std::uint32_t>;

    std::uint32_t free(RawPacket* kept) noexcept {
        if (kept == nullptr) {
            return 0;
        }
        const std::uint32_t size = KeptSize::get(kept);
        m_allocator.deallocate(kept);
        return size;
    }

    zemtc::allocator& m_allocator;
    std::atomic<RawPacket*> m_cachedPacket = nullptr;
};

}  // namespace Corvane
