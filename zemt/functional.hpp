// The function objects with which containers order, compare, hash and find their keys.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

namespace zemtc {

/// Whether `a` comes before `b`. May be specialised for a key type.
template <class Key>
struct less {
    bool operator()(const Key& a, const Key& b) const { return a < b; }
};

template <class Key>
struct equal_to {
    bool operator()(const Key& a, const Key& b) const { return a == b; }
};

/// Hashes integers, enumerations, pointers and strings. May be specialised for another key type. Numbers need no
/// mixing, since the count of buckets is prime.
template <class Key>
struct hash {
    std::size_t operator()(const Key& key) const noexcept {
        if constexpr (std::is_pointer_v<Key>) {
            return reinterpret_cast<std::uintptr_t>(key);
        } else if constexpr (std::is_integral_v<Key> || std::is_enum_v<Key>) {
            return static_cast<std::size_t>(key);
        } else {
            return std::hash<typename Key::view_type>()(key.view());
        }
    }
};

/// The key of a value that is its own key.
template <class Value>
struct identity {
    const Value& operator()(const Value& value) const noexcept { return value; }
};

/// The key of a pair.
template <class Pair>
struct select1st {
    const typename Pair::first_type& operator()(const Pair& value) const noexcept { return value.first; }
};

}  // namespace zemtc
