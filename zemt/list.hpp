// The doubly linked list.
#pragma once

#include <cstddef>
#include <iterator>
#include <type_traits>
#include <utility>

#include "zemt/algorithm.hpp"

namespace zemtc {

/// Elements are built by `make_element` with the given allocator, which assignment and swap keep; nodes come from its
/// small-size allocator. An iterator stays valid until its own element is erased. A failed insert or copy changes
/// nothing. Not locked.
template <class T>
class list {
    /// The nodes form a ring with one bare link, which is the end of iteration.
    struct link {
        link* next = this;
        link* previous = this;
    };

    struct node : link {
        template <class... Arguments>
        explicit node(allocator& memory, Arguments&&... arguments)
            : value(zemtc::make_element<T>(memory, std::forward<Arguments>(arguments)...)) {}

        T value;
    };

    template <class Access>
    class basic_iterator {
    public:
        using iterator_category = std::bidirectional_iterator_tag;
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using pointer = Access*;
        using reference = Access&;

        basic_iterator() noexcept = default;
        template <impl::mutable_form_of<Access> Other>
        basic_iterator(const basic_iterator<Other>& other) noexcept : link_(other.link_) {}

        reference operator*() const noexcept { return static_cast<node*>(link_)->value; }
        pointer operator->() const noexcept { return &**this; }

        basic_iterator& operator++() noexcept { return *this = basic_iterator(link_->next); }
        basic_iterator& operator--() noexcept { return *this = basic_iterator(link_->previous); }
        basic_iterator operator++(int) noexcept { return basic_iterator(std::exchange(link_, link_->next)); }
        basic_iterator operator--(int) noexcept { return basic_iterator(std::exchange(link_, link_->previous)); }

        friend bool operator==(const basic_iterator&, const basic_iterator&) noexcept = default;

    private:
        friend class list;
        template <class Other>
        friend class basic_iterator;

        explicit basic_iterator(const link* at) noexcept : link_(const_cast<link*>(at)) {}

        link* link_ = nullptr;
    };

public:
    using value_type = T;
    using size_type = std::size_t;
    using iterator = basic_iterator<T>;
    using const_iterator = basic_iterator<const T>;

    explicit list(allocator& memory) : node_allocator_(&memory.smallSizeAllocator()), allocator_(&memory) {}
    list(const list& other, allocator& memory) : list(memory) {
        for (const T& value : other) {
            push_back(value);
        }
    }
    list(const list& other) : list(other, *other.allocator_) {}
    list(list&& other) noexcept : list(*other.allocator_) { exchange_(other); }

    list& operator=(const list& other) {
        if (this != &other) {
            list(other, *allocator_).exchange_(*this);
        }
        return *this;
    }

    ~list() { clear(); }

    size_type size() const noexcept { return count_; }
    bool empty() const noexcept { return count_ == 0; }
    allocator& get_allocator() const noexcept { return *allocator_; }

    iterator begin() noexcept { return iterator(ring_.next); }
    const_iterator begin() const noexcept { return const_iterator(ring_.next); }
    iterator end() noexcept { return iterator(&ring_); }
    const_iterator end() const noexcept { return const_iterator(&ring_); }
    T& front() noexcept { return *begin(); }
    const T& front() const noexcept { return *begin(); }
    T& back() noexcept { return *--end(); }
    const T& back() const noexcept { return *--end(); }

    /// Builds an element before `where` and returns its position.
    template <class... Arguments>
    iterator emplace(const_iterator where, Arguments&&... arguments) {
        link* added = impl::NodeStorage<node>(*node_allocator_, "zemt/list")
                          .build(*allocator_, std::forward<Arguments>(arguments)...);
        added->next = where.link_;
        added->previous = where.link_->previous;
        added->previous->next = added;
        added->next->previous = added;
        ++count_;
        return iterator(added);
    }

    template <class... Arguments>
    T& emplace_back(Arguments&&... arguments) {
        return *emplace(end(), std::forward<Arguments>(arguments)...);
    }

    iterator insert(const_iterator where, const T& value) { return emplace(where, value); }
    iterator insert(const_iterator where, T&& value) { return emplace(where, std::move(value)); }
    void push_back(const T& value) { emplace(end(), value); }
    void push_back(T&& value) { emplace(end(), std::move(value)); }
    void push_front(const T& value) { emplace(begin(), value); }
    void push_front(T&& value) { emplace(begin(), std::move(value)); }

    /// Returns the position that followed.
    iterator erase(const_iterator where) noexcept {
        auto* victim = static_cast<node*>(where.link_);
        link* next = victim->next;
        next->previous = victim->previous;
        next->previous->next = next;
        --count_;
        victim->~node();
        node_allocator_->deallocate(victim);
        return iterator(next);
    }

    void pop_front() noexcept { erase(begin()); }
    void pop_back() noexcept { erase(--end()); }

    void clear() noexcept {
        while (!empty()) {
            pop_front();
        }
    }

    /// Between different allocators the elements are copied, which can fail.
    void swap(list& other) {
        if (allocator_ == other.allocator_) {
            exchange_(other);
            return;
        }
        list for_this(other, *allocator_);
        list for_other(*this, *other.allocator_);
        exchange_(for_this);
        other.exchange_(for_other);
    }

private:
    void exchange_(list& other) noexcept {
        std::swap(ring_, other.ring_);
        std::swap(count_, other.count_);
        close_ring_();
        other.close_ring_();
    }

    void close_ring_() noexcept {
        if (empty()) {
            ring_.next = ring_.previous = &ring_;
        } else {
            ring_.next->previous = ring_.previous->next = &ring_;
        }
    }

    link ring_;
    allocator* node_allocator_;
    allocator* allocator_;
    size_type count_ = 0;
};

}  // namespace zemtc
