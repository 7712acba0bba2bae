// The first-in first-out queue of bytes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <new>
#include <type_traits>
#include <utility>

#include "zemt/allocator.hpp"

namespace zemtc {

/// A queue of plain values that grows and shrinks by chunks of 512 bytes. Not locked.
template <class T>
class deque {
    static_assert(std::is_trivial_v<T>);

public:
    using value_type = T;
    using size_type = std::size_t;

    static constexpr size_type chunk_bytes = 512;

    explicit deque(allocator& memory) noexcept : allocator_(&memory) {}
    deque(const deque&) = delete;
    deque& operator=(const deque&) = delete;
    ~deque() { clear(); }

    size_type size() const noexcept { return size_; }
    bool empty() const noexcept { return size_ == 0; }

    /// The oldest value. The queue must not be empty.
    const T& front() const noexcept { return first_->values[read_]; }

    void push_back(const T& value) { push_back(&value, 1); }

    /// Appends all `count` values or, with `bad_alloc`, none.
    void push_back(const T* values, size_type count) {
        while (capacity_ - size_ < count) {
            add_chunk_();
        }
        while (count != 0) {
            if (write_ == chunk_capacity) {
                writing_ = writing_->next;
                write_ = 0;
            }
            const size_type step = std::min(count, chunk_capacity - write_);
            std::copy_n(values, step, writing_->values + write_);
            values += step;
            count -= step;
            write_ += step;
            size_ += step;
        }
    }

    void pop_front() noexcept { pop_front(nullptr, 1); }

    /// Moves up to `count` of the oldest values to `target` (null drops them) and returns how many there were.
    size_type pop_front(T* target, size_type count) noexcept {
        count = std::min(count, size_);
        for (size_type done = 0; done != count;) {
            const size_type step = std::min(count - done, chunk_capacity - read_);
            if (target != nullptr) {
                std::copy_n(first_->values + read_, step, target + done);
            }
            done += step;
            consume_(step);
        }
        return count;
    }

    /// Drops all values and frees all chunks.
    void clear() noexcept {
        while (first_ != nullptr) {
            drop_chunk_();
        }
        writing_ = last_ = nullptr;
        read_ = write_ = size_ = capacity_ = 0;
    }

private:
    static constexpr size_type chunk_capacity = chunk_bytes / sizeof(T);
    static_assert(chunk_capacity > 0);

    struct chunk {
        chunk* next;
        T values[chunk_capacity];
    };

    void add_chunk_() {
        auto* added = ::new (allocator_->allocate(sizeof(chunk))) chunk;
        added->next = nullptr;
        if (first_ == nullptr) {
            first_ = writing_ = added;
        } else {
            last_->next = added;
        }
        last_ = added;
        capacity_ += chunk_capacity;
    }

    void drop_chunk_() noexcept { allocator_->deallocate(std::exchange(first_, first_->next)); }

    /// A queue that runs empty starts its chunk anew, so steady traffic in small pieces allocates nothing.
    void consume_(size_type count) noexcept {
        read_ += count;
        size_ -= count;
        capacity_ -= count;
        if (size_ == 0) {
            capacity_ += std::exchange(read_, 0);
            write_ = 0;
        } else if (read_ == chunk_capacity) {
            drop_chunk_();
            read_ = 0;
        }
    }

    allocator* allocator_;
    chunk* first_ = nullptr;    ///< holds the oldest value, at `read_`
    chunk* writing_ = nullptr;  ///< holds the newest value, before `write_`
    chunk* last_ = nullptr;
    size_type read_ = 0;
    size_type write_ = 0;
    size_type size_ = 0;
    size_type capacity_ = 0;  ///< the places from the oldest value to the end of the last chunk
};

}  // namespace zemtc
