// The balanced search tree under `set` and `map`.
#pragma once

#include <cstddef>
#include <iterator>
#include <type_traits>
#include <utility>

#include "zemt/algorithm.hpp"
#include "zemt/functional.hpp"
#include "zemt/impl/tree_node.hpp"
#include "zemt/pair.hpp"

namespace zemtc {

namespace impl {

template <class Value>
struct tree_node : tree_node_base {
    /// `make` returns the value, which is thus built in place.
    template <class Make>
    explicit tree_node(const Make& make) : value(make()) {}

    Value value;
};

/// Walks a tree in key order. `Access` is the stored value, constant or not.
template <class Value, class Access>
class tree_iterator {
public:
    using iterator_category = std::bidirectional_iterator_tag;
    using value_type = std::remove_const_t<Value>;
    using difference_type = std::ptrdiff_t;
    using pointer = Access*;
    using reference = Access&;

    tree_iterator() noexcept = default;
    explicit tree_iterator(tree_node_base* node) noexcept : node_(node) {}
    template <impl::mutable_form_of<Access> Other>
    tree_iterator(const tree_iterator<Value, Other>& other) noexcept : node_(other.node()) {}

    reference operator*() const noexcept { return static_cast<tree_node<Value>*>(node_)->value; }
    pointer operator->() const noexcept { return &**this; }

    tree_iterator& operator++() noexcept {
        node_ = tree_node_base::increment(node_);
        return *this;
    }
    tree_iterator& operator--() noexcept {
        node_ = tree_node_base::decrement(node_);
        return *this;
    }
    tree_iterator operator++(int) noexcept {
        return tree_iterator(std::exchange(node_, tree_node_base::increment(node_)));
    }
    tree_iterator operator--(int) noexcept {
        return tree_iterator(std::exchange(node_, tree_node_base::decrement(node_)));
    }

    friend bool operator==(const tree_iterator&, const tree_iterator&) noexcept = default;

    tree_node_base* node() const noexcept { return node_; }

private:
    tree_node_base* node_ = nullptr;
};

}  // namespace impl

/// Values with unique keys, in the order of `Less`. Values are built by `make_element` with the given allocator, which
/// assignment and swap keep; nodes come from its small-size allocator.
///
/// An iterator stays valid until its own value is erased. A failed insert or copy changes nothing. No operation
/// recurses. Not locked.
template <class Key, class Value, class KeyOf, class Less = less<Key>, class Balancer = rb_tree_balancier>
class bin_tree {
    using link = tree_node_base*;
    using node = impl::tree_node<Value>;

public:
    using key_type = Key;
    using value_type = Value;
    using size_type = std::size_t;
    using const_iterator = impl::tree_iterator<Value, const Value>;
    /// A value that is its own key can't be changed in place.
    using iterator = std::conditional_t<std::is_same_v<Key, Value>, const_iterator, impl::tree_iterator<Value, Value>>;

    explicit bin_tree(allocator& memory, const Less& order = Less())
        : node_allocator_(&memory.smallSizeAllocator()), allocator_(&memory), less_(order) {
        reset_header_();
    }

    /// A copy of the same shape.
    bin_tree(const bin_tree& other, allocator& memory) : bin_tree(memory, other.less_) { copy_nodes_(other); }
    bin_tree(const bin_tree& other) : bin_tree(other, *other.allocator_) {}
    bin_tree(bin_tree&& other) noexcept : bin_tree(*other.allocator_, other.less_) { exchange_(other); }

    bin_tree& operator=(const bin_tree& other) {
        if (this != &other) {
            bin_tree(other, *allocator_).exchange_(*this);
        }
        return *this;
    }

    ~bin_tree() { clear_(); }

    size_type size() const noexcept { return count_; }
    bool empty() const noexcept { return count_ == 0; }
    allocator& get_allocator() const noexcept { return *allocator_; }

    iterator begin() noexcept { return iterator(header_.left); }
    const_iterator begin() const noexcept { return const_iterator(header_.left); }
    iterator end() noexcept { return iterator(end_()); }
    const_iterator end() const noexcept { return const_iterator(end_()); }

    iterator find(const Key& key) { return iterator(find_(key)); }
    const_iterator find(const Key& key) const { return const_iterator(find_(key)); }
    bool contains(const Key& key) const { return find_(key) != end_(); }
    size_type count(const Key& key) const { return contains(key) ? 1 : 0; }

    /// The first value whose key is not before `key`.
    iterator lower_bound(const Key& key) { return iterator(lower_bound_(key)); }
    const_iterator lower_bound(const Key& key) const { return const_iterator(lower_bound_(key)); }
    /// The first value whose key is after `key`.
    iterator upper_bound(const Key& key) { return iterator(upper_bound_(key)); }
    const_iterator upper_bound(const Key& key) const { return const_iterator(upper_bound_(key)); }

    /// Returns the value with that key, and whether it is new. A value that was there already stays as it is.
    pair<iterator, bool> insert_unique(const Value& value) {
        return insert_made_(KeyOf()(value), [&] { return zemtc::make_element<Value>(*allocator_, value); });
    }
    pair<iterator, bool> insert_unique(Value&& value) {
        return insert_made_(KeyOf()(value), [&] { return zemtc::make_element<Value>(*allocator_, std::move(value)); });
    }
    tree_node_base* insert_unique_(const Value& value, bool& inserted) {
        const pair<iterator, bool> result = insert_unique(value);
        inserted = result.second;
        return result.first.node();
    }
    pair<iterator, bool> insert(const Value& value) { return insert_unique(value); }
    pair<iterator, bool> insert(Value&& value) { return insert_unique(std::move(value)); }

    /// Returns the position that followed.
    iterator erase(const_iterator position) noexcept {
        const iterator next(tree_node_base::increment(position.node()));
        erase_node_(position.node());
        return next;
    }
    iterator erase(const_iterator first, const_iterator last) noexcept {
        while (first != last) {
            erase_node_((first++).node());
        }
        return iterator(last.node());
    }
    /// Returns how many values were erased: 0 or 1.
    size_type erase(const Key& key) {
        link found = find_(key);
        if (found == end_()) {
            return 0;
        }
        erase_node_(found);
        return 1;
    }

    void clear() noexcept { clear_(); }

    /// Between different allocators the values are copied, which can fail.
    void swap(bin_tree& other) {
        if (allocator_ == other.allocator_) {
            exchange_(other);
            return;
        }
        bin_tree for_this(other, *allocator_);
        bin_tree for_other(*this, *other.allocator_);
        exchange_(for_this);
        other.exchange_(for_other);
    }

protected:
    /// `insert_unique` of the value that `make` returns; it is called only when `key` is missing.
    template <class Make>
    pair<iterator, bool> insert_made_(const Key& key, const Make& make) {
        link parent = &header_;
        link predecessor = nullptr;  // the last node that the key is not before
        for (link current = header_.parent; current != nullptr;) {
            parent = current;
            const bool goes_left = less_(key, key_of_(current));
            predecessor = goes_left ? predecessor : current;
            current = goes_left ? current->left : current->right;
        }
        if (predecessor != nullptr && !less_(key_of_(predecessor), key)) {
            return {iterator(predecessor), false};
        }
        link added = new_node_(parent, make);
        if (parent == &header_) {
            header_.parent = header_.left = header_.right = added;
        } else if (parent == predecessor) {
            parent->right = added;
            header_.right = parent == header_.right ? added : header_.right;
        } else {
            parent->left = added;
            header_.left = parent == header_.left ? added : header_.left;
        }
        ++count_;
        Balancer::rebalance(added, header_.parent);
        return {iterator(added), true};
    }

private:
    static const Key& key_of_(link of) noexcept { return KeyOf()(static_cast<node*>(of)->value); }

    link end_() const noexcept { return const_cast<link>(&header_); }

    /// The first node whose key passes a test that all later keys pass as well; the header when none does.
    template <class Test>
    link first_passing_(const Test& passes) const {
        link found = end_();
        for (link current = header_.parent; current != nullptr;) {
            if (passes(key_of_(current))) {
                found = current;
                current = current->left;
            } else {
                current = current->right;
            }
        }
        return found;
    }

    link lower_bound_(const Key& key) const {
        return first_passing_([&](const Key& stored) { return !less_(stored, key); });
    }

    link upper_bound_(const Key& key) const {
        return first_passing_([&](const Key& stored) { return less_(key, stored); });
    }

    link find_(const Key& key) const {
        link found = lower_bound_(key);
        return found == end_() || less_(key, key_of_(found)) ? end_() : found;
    }

    template <class Make>
    link new_node_(link parent, const Make& make) {
        link made = impl::NodeStorage<node>(*node_allocator_, "zemt/impl/tree").build(make);
        made->parent = parent;
        return made;
    }

    static void delete_node_(link unlinked, allocator& memory) noexcept {
        auto* whole = static_cast<node*>(unlinked);
        whole->~node();
        memory.deallocate(whole);
    }

    /// Unlinking the last node leaves the header as that of an empty tree.
    void erase_node_(link victim) noexcept {
        Balancer::rebalance_for_erase(victim, header_.parent, header_.left, header_.right);
        --count_;
        delete_node_(victim, *node_allocator_);
    }

    link copy_node_(link source, link parent) {
        const Value& value = static_cast<node*>(source)->value;
        link copy = new_node_(parent, [&] { return zemtc::make_element<Value>(*allocator_, value); });
        copy->colour = source->colour;
        return copy;
    }

    /// Walks both trees in step. Every copy is linked at once, so the destructor finds it after a failure.
    void copy_nodes_(const bin_tree& other) {
        if (other.empty()) {
            return;
        }
        link source = other.header_.parent;
        link copy = header_.parent = copy_node_(source, &header_);
        while (copy != &header_) {
            if (source->left != nullptr && copy->left == nullptr) {
                source = source->left;
                copy->left = copy_node_(source, copy);
                copy = copy->left;
            } else if (source->right != nullptr && copy->right == nullptr) {
                source = source->right;
                copy->right = copy_node_(source, copy);
                copy = copy->right;
            } else {
                source = source->parent;
                copy = copy->parent;
            }
        }
        header_.left = tree_node_base::minimum_left(header_.parent);
        header_.right = tree_node_base::maximum_right(header_.parent);
        count_ = other.count_;
    }

    /// Frees the subtree of `top`, leaves first. The link to `top` itself is the caller's to clear.
    static void erase_(link top, allocator& memory) noexcept {
        link above = top->parent;
        for (link current = top; current != above;) {
            if (current->left != nullptr) {
                current = std::exchange(current->left, nullptr);
            } else if (current->right != nullptr) {
                current = std::exchange(current->right, nullptr);
            } else {
                delete_node_(std::exchange(current, current->parent), memory);
            }
        }
    }

    void clear_() noexcept {
        if (link root = header_.parent) {
            reset_header_();
            erase_(root, *node_allocator_);
        }
    }

    void reset_header_() noexcept {
        header_ = {nullptr, &header_, &header_, Balancer::header_mark};
        count_ = 0;
    }

    /// Exchanges the nodes of two trees on the same allocator.
    void exchange_(bin_tree& other) noexcept {
        std::swap(header_, other.header_);
        std::swap(count_, other.count_);
        std::swap(less_, other.less_);
        adopt_root_();
        other.adopt_root_();
    }

    void adopt_root_() noexcept {
        if (header_.parent != nullptr) {
            header_.parent->parent = &header_;
        } else {
            reset_header_();
        }
    }

    tree_node_base header_;
    allocator* node_allocator_;
    allocator* allocator_;
    size_type count_ = 0;
    [[no_unique_address]] Less less_;
};

}  // namespace zemtc
