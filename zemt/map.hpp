// The ordered map.
#pragma once

#include <utility>

#include "zemt/impl/tree.hpp"

namespace zemtc {

namespace impl {

/// What a map adds to the tree of its entries.
template <class Key, class Mapped, class Less, class Balancer>
class Map : public bin_tree<Key, pair3<const Key, Mapped>, select1st<pair3<const Key, Mapped>>, Less, Balancer> {
    using entry = pair3<const Key, Mapped>;
    using tree = bin_tree<Key, entry, select1st<entry>, Less, Balancer>;

public:
    using mapped_type = Mapped;
    using typename tree::iterator;

    /// Names the place of a key in a map, whether it has an entry or not. It refers to the key, so it must not outlive
    /// the statement that made it.
    class cursor {
    public:
        cursor(Map& map, const Key& key) noexcept : map_(map), key_(key) {}
        cursor(const cursor&) = delete;

        /// Stores `value` under the key, in the entry that is there or in a new one, and returns the stored value.
        template <class Source = Mapped>
        Mapped& assign(Source&& value) const {
            // Only one of the two uses of `value` takes place.
            const pair<iterator, bool> result = map_.try_emplace(key_, std::forward<Source>(value));
            if (!result.second) {
                result.first->second = std::forward<Source>(value);  // NOLINT(bugprone-use-after-move)
            }
            return result.first->second;
        }

        template <class Source = Mapped>
        Mapped& operator=(Source&& value) && {
            return assign(std::forward<Source>(value));
        }
        Mapped& operator=(cursor&& other) && {  // NOLINT(performance-noexcept-move-constructor): it inserts
            return assign(other.get());
        }

        /// The stored value. A missing one is inserted, built by `make_element` without arguments.
        Mapped& get() const { return map_.try_emplace(key_).first->second; }
        operator Mapped&() const { return get(); }

    private:
        Map& map_;
        const Key& key_;
    };

    using tree::insert;
    using tree::tree;

    /// `map[key] = value` replaces or inserts; `map[key].get()` reads.
    cursor operator[](const Key& key) noexcept { return {*this, key}; }

    /// Unless the key is there already, inserts a value built from `arguments`. Returns the key's entry and whether it
    /// is new.
    template <class... Arguments>
    pair<iterator, bool> try_emplace(const Key& key, Arguments&&... arguments) {
        return this->insert_made_(key, [&] {
            return entry(std::piecewise_construct, this->get_allocator(), key, std::forward<Arguments>(arguments)...);
        });
    }

    pair<iterator, bool> insert(const Key& key, const Mapped& value) { return try_emplace(key, value); }
    pair<iterator, bool> insert(const Key& key, Mapped&& value) { return try_emplace(key, std::move(value)); }
};

}  // namespace impl

/// Values under unique keys, in the order of `Less`; an entry is a pair of key (`first`) and value (`second`). The
/// other operations and their promises are those of `bin_tree`.
template <class Key, class Mapped, class Less = less<Key>, class Balancer = rb_tree_balancier>
class map : public impl::Map<Key, Mapped, Less, Balancer> {
public:
    using impl::Map<Key, Mapped, Less, Balancer>::Map;
};

}  // namespace zemtc
