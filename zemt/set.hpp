// The ordered set.
#pragma once

#include <algorithm>

#include "zemt/impl/tree.hpp"

namespace zemtc {

/// Unique keys in the order of `Less`. The operations and their promises are those of `bin_tree`.
template <class Key, class Less = less<Key>, class Balancer = rb_tree_balancier>
class set : public bin_tree<Key, Key, identity<Key>, Less, Balancer> {
public:
    using bin_tree<Key, Key, identity<Key>, Less, Balancer>::bin_tree;

    friend bool operator==(const set& a, const set& b) { return std::equal(a.begin(), a.end(), b.begin(), b.end()); }
};

}  // namespace zemtc
