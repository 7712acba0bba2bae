// The hash table and the rule for its sizes.
#pragma once

#include <cstddef>
#include <iterator>
#include <type_traits>
#include <utility>

#include "zemt/functional.hpp"
#include "zemt/pair.hpp"
#include "zemt/vector.hpp"

namespace zemtc {

/// The smallest bucket count not below `count`; the largest there is when none is large enough.
std::size_t next_hash_size(std::size_t count) noexcept;
/// The largest bucket count below `count`; the smallest there is when none is small enough.
std::size_t lower_hash_size(std::size_t count) noexcept;

/// Values with unique keys, chained in a prime number of buckets that never falls below the number of values.
///
/// A reference to a value stays valid until that value is erased; an insert may change the order of iteration. A
/// failed insert leaves the values as they were. Not locked.
template <class Key, class Value = Key, class KeyOf = identity<Value>, class Hash = hash<Key>,
          class Equal = equal_to<Key>>
class hashtable {
    struct node {
        template <class Source>
        node(std::size_t key_hash, allocator& memory, Source&& source)
            : hash_value(key_hash), value(zemtc::make_element<Value>(memory, std::forward<Source>(source))) {}

        node* next = nullptr;
        std::size_t hash_value;
        Value value;
    };

    template <class Access>
    class basic_iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = Value;
        using difference_type = std::ptrdiff_t;
        using pointer = Access*;
        using reference = Access&;

        basic_iterator() noexcept = default;
        template <impl::mutable_form_of<Access> Other>
        basic_iterator(const basic_iterator<Other>& other) noexcept : table_(other.table_), node_(other.node_) {}

        reference operator*() const noexcept { return node_->value; }
        pointer operator->() const noexcept { return &node_->value; }

        basic_iterator& operator++() noexcept {
            node_ = table_->after_(node_);
            return *this;
        }
        basic_iterator operator++(int) noexcept { return {table_, std::exchange(node_, table_->after_(node_))}; }

        friend bool operator==(const basic_iterator& a, const basic_iterator& b) noexcept { return a.node_ == b.node_; }

    private:
        friend class hashtable;
        template <class Other>
        friend class basic_iterator;

        basic_iterator(const hashtable* table, node* at) noexcept : table_(table), node_(at) {}

        const hashtable* table_ = nullptr;
        node* node_ = nullptr;
    };

public:
    using key_type = Key;
    using value_type = Value;
    using size_type = std::size_t;
    using const_iterator = basic_iterator<const Value>;
    /// A value that is its own key can't be changed in place.
    using iterator = std::conditional_t<std::is_same_v<Key, Value>, const_iterator, basic_iterator<Value>>;

    /// Buckets come from `memory`, with which the values are built as well; nodes come from `node_memory`.
    hashtable(allocator& memory, allocator& node_memory) noexcept : buckets_(memory), node_allocator_(&node_memory) {}
    explicit hashtable(allocator& memory) : hashtable(memory, memory.smallSizeAllocator()) {}
    hashtable(const hashtable&) = delete;
    hashtable& operator=(const hashtable&) = delete;
    ~hashtable() { clear(); }

    size_type size() const noexcept { return count_; }
    bool empty() const noexcept { return count_ == 0; }
    size_type bucket_count() const noexcept { return buckets_.size(); }

    iterator begin() noexcept { return {this, first_from_(0)}; }
    const_iterator begin() const noexcept { return {this, first_from_(0)}; }
    iterator end() noexcept { return {this, nullptr}; }
    const_iterator end() const noexcept { return {this, nullptr}; }

    iterator find(const Key& key) { return {this, find_(key, Hash()(key))}; }
    const_iterator find(const Key& key) const { return {this, find_(key, Hash()(key))}; }
    bool contains(const Key& key) const { return find(key) != end(); }

    /// Returns the value with that key, and whether it is new. A value that was there already stays as it is.
    pair<iterator, bool> insert(const Value& value) { return insert_(value); }
    pair<iterator, bool> insert(Value&& value) { return insert_(std::move(value)); }

    /// Returns the position that followed.
    iterator erase(const_iterator position) noexcept {
        node* next = after_(position.node_);
        erase_node_(position.node_);
        return {this, next};
    }

    /// Returns how many values were erased: 0 or 1.
    size_type erase(const Key& key) {
        node* found = find_(key, Hash()(key));
        if (found == nullptr) {
            return 0;
        }
        erase_node_(found);
        return 1;
    }

    /// Erases all values and keeps the buckets.
    void clear() noexcept {
        for (node*& head : buckets_) {
            while (head != nullptr) {
                erase_node_(head);
            }
        }
    }

    /// Provides buckets for `count` values.
    void resize_(size_type count) {
        if (count <= bucket_count() || next_hash_size(count) <= bucket_count()) {
            return;
        }
        vector<node*> larger(next_hash_size(count), buckets_.get_allocator());
        for (node*& head : buckets_) {
            while (head != nullptr) {
                push_front_(larger, std::exchange(head, head->next));
            }
        }
        buckets_.swap(larger);
    }

private:
    static void push_front_(vector<node*>& buckets, node* added) noexcept {
        added->next = std::exchange(buckets[added->hash_value % buckets.size()], added);
    }

    template <class Source>
    pair<iterator, bool> insert_(Source&& value) {
        resize_(count_ + 1);
        const Key& key = KeyOf()(value);
        const std::size_t key_hash = Hash()(key);
        if (node* found = find_(key, key_hash)) {
            return {iterator(this, found), false};
        }
        node* added = impl::NodeStorage<node>(*node_allocator_, "zemt/impl/hashtable")
                          .build(key_hash, buckets_.get_allocator(), std::forward<Source>(value));
        push_front_(buckets_, added);
        ++count_;
        return {iterator(this, added), true};
    }

    node* find_(const Key& key, std::size_t key_hash) const {
        node* current = empty() ? nullptr : buckets_[key_hash % bucket_count()];
        while (current != nullptr && !(current->hash_value == key_hash && Equal()(KeyOf()(current->value), key))) {
            current = current->next;
        }
        return current;
    }

    node* first_from_(size_type bucket) const noexcept {
        for (; bucket < bucket_count(); ++bucket) {
            if (buckets_[bucket] != nullptr) {
                return buckets_[bucket];
            }
        }
        return nullptr;
    }

    node* after_(const node* current) const noexcept {
        return current->next != nullptr ? current->next : first_from_(current->hash_value % bucket_count() + 1);
    }

    void erase_node_(node* victim) noexcept {
        node** referrer = &buckets_[victim->hash_value % bucket_count()];
        while (*referrer != victim) {
            referrer = &(*referrer)->next;
        }
        *referrer = victim->next;
        --count_;
        victim->~node();
        node_allocator_->deallocate(victim);
    }

    vector<node*> buckets_;  ///< the head of each chain
    allocator* node_allocator_;
    size_type count_ = 0;
};

/// A hash table of pairs, found by their `first`.
template <class Key, class Mapped, class Hash = hash<Key>, class Equal = equal_to<Key>>
using hash_map = hashtable<Key, pair<const Key, Mapped>, select1st<pair<const Key, Mapped>>, Hash, Equal>;

}  // namespace zemtc
