// The block that all copies of an exception share. Only the exception's own sources need this header.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "zemt/exception.hpp"

namespace zemtc {

/// The predecessor link of a block that is about to be appended to a chain.
inline constexpr std::uintptr_t PREV_LINK_LOCK = 1;

/// The messages of one exception and its place in a chain. The block lives while an exception object refers to it or
/// a predecessor in a chain links to it.
class exception_data : non_copyable {
public:
    /// A block with one holder and one message; null when memory runs out.
    static exception_data* create(allocator& owner, const char* file, int line, int number, const char* text) noexcept;

    /// Frees a block that nothing holds any more, and the blocks behind it that only the chain kept alive.
    static void destroy_chain(exception_data* data) noexcept;

    exception_node& head() noexcept { return head_; }
    exception_node& last_node() noexcept;
    exception_data* next() const noexcept { return next_.load(std::memory_order_acquire); }
    allocator& get_allocator() const noexcept { return *allocator_; }

    /// Adds a message after the last one; null when memory runs out.
    exception_node* append_node(const char* file, int line, int number, const char* text) noexcept;

    /// Puts `other` at the end of this chain; false when it is in a chain already or leads back to this block.
    bool append_chain(exception_data& other) noexcept;

    bool is_processed() const noexcept { return processed_.load(std::memory_order_relaxed); }
    void set_processed(bool processed) noexcept { processed_.store(processed, std::memory_order_relaxed); }

    // The count of holders and the predecessor link change as a unit, under a spin lock.

    /// One more holder, who has not looked at the exception yet.
    void increment() noexcept;
    /// One holder fewer; true when the block must be freed.
    bool decrement() noexcept;

private:
    exception_data(allocator& owner, std::uint8_t offset, const char* file, int line, int number, const char* text,
                   std::size_t length) noexcept;

    /// Reserves the block for a chain; false when it belongs to one.
    bool lock_chain() noexcept;
    void update_pred(const exception_data& predecessor) noexcept;
    /// Takes the block out of its chain; true when it must be freed.
    bool unlink_pred() noexcept;
    void free() noexcept;

    std::atomic<exception_data*> next_{nullptr};
    allocator* allocator_;            ///< Of this block, the further messages and all parameters.
    std::uintptr_t predecessor_ = 0;  ///< 0, PREV_LINK_LOCK, or the block whose `next_` points here.
    std::uint64_t holders_ = 1;
    std::atomic<bool> processed_{false};
    std::uint8_t offset_;  ///< From the start of the allocation to this object, 0 to 15.
    exception_node head_;  ///< Must stay last: its text follows.
};

namespace impl {

/// A spin lock on a cache line of its own.
struct alignas(128) HashLock {
    std::atomic<std::uint32_t> word{0};
};

inline constexpr std::size_t hashLockCount = 701;

/// The locks that guard the counts of exception data, chosen by address.
HashLock* getHashLocks() noexcept;

}  // namespace impl
}  // namespace zemtc
