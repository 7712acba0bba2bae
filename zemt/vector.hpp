// The growable array.
#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <type_traits>
#include <utility>

#include "zemt/algorithm.hpp"

namespace zemtc {

/// Elements in one block of an allocator, built by `make_element` with that allocator, which assignment and swap keep.
///
/// Growth doubles the number of elements and invalidates pointers to them; what is appended or inserted may lie in the
/// vector itself. A failed append, `resize` or `reserve` leaves the vector as it was. Indexes are not checked except by
/// `at`. Not locked.
template <class T>
class vector {
public:
    using value_type = T;
    using size_type = std::size_t;
    using difference_type = std::ptrdiff_t;
    using reference = T&;
    using const_reference = const T&;
    using iterator = T*;
    using const_iterator = const T*;

    explicit vector(allocator& memory) noexcept : allocator_(&memory) {}
    vector(size_type count, allocator& memory) : vector(memory) { resize(count); }
    vector(size_type count, const T& value, allocator& memory) : vector(memory) { resize(count, value); }
    template <impl::iterator_like Iterator>
    vector(Iterator first, Iterator last, allocator& memory) : vector(memory) {
        append(first, last);
    }
    vector(std::initializer_list<T> values, allocator& memory) : vector(values.begin(), values.end(), memory) {}
    vector(const vector& other, allocator& memory) : vector(other.begin(), other.end(), memory) {}
    vector(const vector& other) : vector(other, *other.allocator_) {}
    vector(vector&& other) noexcept : vector(*other.allocator_) { exchange_(other); }
    vector(vector&& other, allocator& memory) : vector(memory) {
        if (allocator_ == other.allocator_) {
            exchange_(other);
        } else {
            reserve(other.size());
            take_elements_(other);
        }
    }

    vector& operator=(const vector& other) {
        if (this != &other) {
            assign(other.begin(), other.end());
        }
        return *this;
    }
    vector& operator=(vector&& other) {  // NOLINT(performance-noexcept-move-constructor): allocators may differ
        vector(std::move(other), *allocator_).exchange_(*this);
        return *this;
    }

    ~vector() { clear_(); }

    size_type size() const noexcept { return static_cast<size_type>(end_ - begin_); }
    size_type capacity() const noexcept { return static_cast<size_type>(storage_end_ - begin_); }
    bool empty() const noexcept { return begin_ == end_; }
    allocator& get_allocator() const noexcept { return *allocator_; }

    T* data() noexcept { return begin_; }
    const T* data() const noexcept { return begin_; }
    iterator begin() noexcept { return begin_; }
    const_iterator begin() const noexcept { return begin_; }
    iterator end() noexcept { return end_; }
    const_iterator end() const noexcept { return end_; }
    T& operator[](size_type index) noexcept { return begin_[index]; }
    const T& operator[](size_type index) const noexcept { return begin_[index]; }
    T& at(size_type index) { return begin_[checked_(index)]; }
    const T& at(size_type index) const { return begin_[checked_(index)]; }
    T& front() noexcept { return *begin_; }
    const T& front() const noexcept { return *begin_; }
    T& back() noexcept { return end_[-1]; }
    const T& back() const noexcept { return end_[-1]; }

    void push_back(const T& value) { emplace_back(value); }
    void push_back(T&& value) { emplace_back(std::move(value)); }

    template <class... Arguments>
    T& emplace_back(Arguments&&... arguments) {
        append_(1, [&](T* place) { zemtc::construct(place, *allocator_, std::forward<Arguments>(arguments)...); });
        return back();
    }

    /// Appends a forward range.
    template <class Iterator>
    void append(Iterator first, Iterator last) {
        const auto count = static_cast<size_type>(std::distance(first, last));
        if (count == 0) {
            return;
        }
        append_(count, [&](T* place) {
            if constexpr (std::is_convertible_v<Iterator, const T*> && std::is_scalar_v<T>) {
                std::copy(first, last, place);
            } else {
                zemtc::uninitialized_copy(first, last, place, *allocator_);
            }
        });
    }

    void pop_back() noexcept { cut_(end_ - 1); }

    /// Replaces the elements by a forward range that lies outside the vector.
    template <impl::iterator_like Iterator>
    void assign(Iterator first, Iterator last) {
        if constexpr (std::is_scalar_v<T>) {
            if (static_cast<size_type>(std::distance(first, last)) <= capacity()) {
                clear();
                append(first, last);
                return;
            }
        }
        vector(first, last, *allocator_).exchange_(*this);
    }
    void assign(size_type count, const T& value) { vector(count, value, *allocator_).exchange_(*this); }

    // Insertion before `where` returns the place of the first new element.
    iterator insert(const_iterator where, const T& value) {
        return insert_(where, [&] { push_back(value); });
    }
    iterator insert(const_iterator where, T&& value) {
        return insert_(where, [&] { push_back(std::move(value)); });
    }
    iterator insert(const_iterator where, size_type count, const T& value) {
        return insert_(where, [&] { append_copies_(count, value); });
    }
    template <impl::iterator_like Iterator>
    iterator insert(const_iterator where, Iterator first, Iterator last) {
        return insert_(where, [&] { append(first, last); });
    }

    // Erasing returns the place of the element that followed.
    iterator erase(const_iterator where) { return erase(where, where + 1); }
    iterator erase(const_iterator first, const_iterator last) {
        T* gap = begin_ + (first - begin_);
        if (first != last) {
            cut_(std::move(gap + (last - first), end_, gap));
        }
        return gap;
    }

    /// Destroys the elements and keeps the storage.
    void clear() noexcept { cut_(begin_); }

    /// New numbers and pointers are zero.
    void resize(size_type count) { resize_(count); }
    void resize(size_type count, const T& value) { resize_(count, value); }

    void reserve(size_type count) {
        if (count > capacity()) {
            reallocate_(count, 0, [](T* /*place*/) {});
        }
    }

    /// Between different allocators the elements are rebuilt, which can fail; elements that can be copied are then
    /// as they were.
    void swap(vector& other) {
        if (allocator_ == other.allocator_) {
            exchange_(other);
            return;
        }
        vector for_this(*allocator_);
        vector for_other(*other.allocator_);
        for_this.reserve(other.size());
        for_other.reserve(size());
        if constexpr (std::is_copy_constructible_v<T>) {
            for_this.append(other.begin_, other.end_);
            for_other.append(begin_, end_);
        } else {
            for_this.take_elements_(other);
            for_other.take_elements_(*this);
        }
        exchange_(for_this);
        other.exchange_(for_other);
    }

    friend bool operator==(const vector& a, const vector& b) {
        return std::equal(a.begin(), a.end(), b.begin(), b.end());
    }

private:
    /// Holds a new block while it is filled; unless `block` is nulled, destroys [begin, end) and frees the block.
    struct DestrGuard {
        DestrGuard(allocator& owner, T* storage) noexcept : memory(owner), block(storage) {}
        DestrGuard(const DestrGuard&) = delete;
        DestrGuard& operator=(const DestrGuard&) = delete;

        ~DestrGuard() {
            if (block != nullptr) {
                zemtc::destroy_range(begin, end);
                memory.deallocate(block);
            }
        }

        allocator& memory;
        T* block;
        T* begin = nullptr;
        T* end = nullptr;
    };

    size_type checked_(size_type index) const {
        if (index >= size()) {
            throwOutOfRange("zemt/vector", __LINE__, static_cast<difference_type>(index), 0, end_ - begin_);
        }
        return index;
    }

    /// Adds the `count` elements that `build` makes, all or none, in the raw storage it is given.
    template <class Build>
    void append_(size_type count, const Build& build) {
        if (count <= static_cast<size_type>(storage_end_ - end_)) [[likely]] {
            build(end_);
            end_ += count;
        } else if (count > ~size()) {
            impl::throwBadAllocation(count);
        } else {
            reallocate_(size() + std::max(size(), count), count, build);
        }
    }

    /// The new elements are built first, because their source may be one of the old ones.
    template <class Build>
    void reallocate_(size_type new_capacity, size_type added, const Build& build) {
        const size_type kept = size();
        DestrGuard fresh(*allocator_, zemtc::allocate_raw_chunk<T>(new_capacity, *allocator_));
        build(fresh.block + kept);
        fresh.begin = fresh.block + kept;
        fresh.end = fresh.begin + added;
        relocate_to_(fresh.block);
        clear_();
        begin_ = std::exchange(fresh.block, nullptr);
        end_ = fresh.end;
        storage_end_ = begin_ + new_capacity;
    }

    /// Elements whose move could fail are copied, so that a failure leaves the old ones intact.
    void relocate_to_(T* target) {
        if constexpr (std::is_nothrow_move_constructible_v<T>) {
            for (T* source = begin_; source != end_; ++source, ++target) {
                ::new (static_cast<void*>(target)) T(std::move(*source));
            }
        } else {
            impl::ArrayCopy<T> copies(target);
            for (T& source : *this) {
                copies.add(*allocator_, std::move_if_noexcept(source));
            }
            copies.release();
        }
    }

    template <class... Value>
    void append_copies_(size_type count, const Value&... value) {
        append_(count, [&](T* place) {
            if constexpr (std::is_scalar_v<T>) {
                std::fill_n(place, count, T(value...));
            } else {
                impl::ArrayCopy<T> copies(place);
                for (size_type i = 0; i != count; ++i) {
                    copies.add(*allocator_, value...);
                }
                copies.release();
            }
        });
    }

    template <class... Value>
    void resize_(size_type count, const Value&... value) {
        if (count <= size()) {
            cut_(begin_ + count);
        } else {
            append_copies_(count - size(), value...);
        }
    }

    /// Rotates what `append_new` adds at the end into its place.
    template <class Append>
    iterator insert_(const_iterator where, const Append& append_new) {
        const difference_type index = where - begin_;
        const size_type old_size = size();
        append_new();
        std::rotate(begin_ + index, begin_ + old_size, end_);
        return begin_ + index;
    }

    void take_elements_(vector& other) {
        for (T& element : other) {
            emplace_back(std::move(element));
        }
    }

    void cut_(T* new_end) noexcept {
        zemtc::destroy_range(new_end, end_);
        end_ = new_end;
    }

    /// Destroys the elements and frees the block. The caller sets the two end pointers.
    void clear_() noexcept {
        if (begin_ != nullptr) {
            zemtc::destroy_range(begin_, end_);
            allocator_->deallocate(std::exchange(begin_, nullptr));
        }
    }

    void exchange_(vector& other) noexcept {
        std::swap(begin_, other.begin_);
        std::swap(end_, other.end_);
        std::swap(storage_end_, other.storage_end_);
    }

    T* begin_ = nullptr;
    T* end_ = nullptr;
    T* storage_end_ = nullptr;
    allocator* allocator_;
};

}  // namespace zemtc
