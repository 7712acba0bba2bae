// Raw storage and the building of elements in it: what all containers share.
#pragma once

#include <cstddef>
#include <new>
#include <type_traits>
#include <utility>

#include "zemt/allocator.hpp"
#include "zemt/throw.hpp"

namespace zemtc {

/// Builds an element of a container. A class opts in to the container's allocator by having a constructor that takes
/// it after the arguments, such as `T(const T&, allocator&)`. Without arguments, numbers and pointers are zero.
template <class T, class... Arguments>
std::remove_const_t<T> make_element(allocator& memory, Arguments&&... arguments) {
    using Element = std::remove_const_t<T>;
    if constexpr (std::is_constructible_v<Element, Arguments..., allocator&>) {
        return Element(std::forward<Arguments>(arguments)..., memory);
    } else {
        static_assert(std::is_constructible_v<Element, Arguments...>);
        return Element(std::forward<Arguments>(arguments)...);
    }
}

/// `make_element` into raw storage.
template <class T, class... Arguments>
T* construct(T* place, allocator& memory, Arguments&&... arguments) {
    return ::new (static_cast<void*>(place)) T(zemtc::make_element<T>(memory, std::forward<Arguments>(arguments)...));
}

/// Destroys the elements front to back and leaves their storage.
template <class T>
void destroy_range(T* first, T* last) noexcept {
    if constexpr (!std::is_trivially_destructible_v<T>) {
        for (; first != last; ++first) {
            first->~T();
        }
    }
}

/// Storage for `count` elements; null for none. A count whose size can't be expressed raises `bad_alloc`.
template <class T>
T* allocate_raw_chunk(std::size_t count, allocator& memory) {
    static_assert(alignof(T) <= alignof(std::max_align_t));
    constexpr std::size_t element_size = sizeof(T);  // NOLINT(bugprone-sizeof-expression): T may be a pointer
    if (count == 0) {
        return nullptr;
    }
    if (count > (~std::size_t{0} - 8) / element_size) {
        impl::throwBadAllocation(count);
    }
    const std::size_t bytes = std::is_same_v<T, char> ? (count + 7) & ~std::size_t{7} : count * element_size;
    return static_cast<T*>(memory.allocate(bytes));
}

namespace impl {

/// Tells a range from a count and a value.
template <class T>
concept iterator_like = !std::is_arithmetic_v<T> && !std::is_enum_v<T>;

/// Whether `From` is the mutable counterpart of the constant `To`.
template <class From, class To>
concept mutable_form_of = std::is_same_v<const From, To>;

/// Guards the building of one element after the other: unless released, it destroys them from the last backwards.
template <class T>
class ArrayCopy {
public:
    explicit ArrayCopy(T* target) noexcept : begin_(target), position_(target) {}
    ArrayCopy(const ArrayCopy&) = delete;
    ArrayCopy& operator=(const ArrayCopy&) = delete;

    ~ArrayCopy() {
        while (position_ != begin_) {
            (--position_)->~T();
        }
    }

    template <class... Arguments>
    void add(allocator& memory, Arguments&&... arguments) {
        zemtc::construct(position_, memory, std::forward<Arguments>(arguments)...);
        ++position_;
    }

    /// Keeps the elements and returns their end.
    T* release() noexcept { return begin_ = position_; }

private:
    T* begin_;
    T* position_;
};

/// Storage for one node of a linked container, which goes back to the allocator unless a node is built in it.
template <class Node>
class NodeStorage {
public:
    NodeStorage(allocator& memory, const char* source_file)
        : memory_(memory), storage_(memory.allocateNoThrow(sizeof(Node))) {
        static_assert(alignof(Node) <= alignof(std::max_align_t));
        if (storage_ == nullptr) {
            throw_zemt_bad_allocation(source_file, __LINE__);
        }
    }
    NodeStorage(const NodeStorage&) = delete;
    NodeStorage& operator=(const NodeStorage&) = delete;

    ~NodeStorage() {
        if (storage_ != nullptr) {
            memory_.deallocate(storage_);
        }
    }

    template <class... Arguments>
    Node* build(Arguments&&... arguments) {
        Node* node = ::new (storage_) Node(std::forward<Arguments>(arguments)...);
        storage_ = nullptr;
        return node;
    }

private:
    allocator& memory_;
    void* storage_;
};

}  // namespace impl

/// Copies a range into raw storage and returns the end of the copies. When one fails, none is left.
template <class Iterator, class T>
T* uninitialized_copy(Iterator first, Iterator last, T* target, allocator& memory) {
    impl::ArrayCopy<T> copies(target);
    for (; first != last; ++first) {
        copies.add(memory, *first);
    }
    return copies.release();
}

/// Moves the elements that differ from `value` forward and returns their end. What lies after it stays as it was.
template <class Iterator, class T>
Iterator remove(Iterator first, Iterator last, const T& value) {
    Iterator kept = first;
    for (; first != last; ++first) {
        if (!(*first == value)) {
            *kept = *first;
            ++kept;
        }
    }
    return kept;
}

}  // namespace zemtc
