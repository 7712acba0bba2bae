// Two values together.
#pragma once

#include <type_traits>
#include <utility>

#include "zemt/algorithm.hpp"

namespace zemtc {

namespace impl {

template <class From, class To>
concept source_of = std::is_constructible_v<To, From>;

}  // namespace impl

/// `second` is destroyed before `first`. The constructors with an allocator pass it on through `make_element`.
template <class First, class Second>
struct pair {
    using first_type = First;
    using second_type = Second;

    pair() : first(), second() {}

    template <impl::source_of<First> A = First, impl::source_of<Second> B = Second>
    pair(A&& a, B&& b) : first(std::forward<A>(a)), second(std::forward<B>(b)) {}

    template <impl::source_of<First> A, impl::source_of<Second> B>
    pair(const pair<A, B>& other) : first(other.first), second(other.second) {}

    /// Builds `first` from `a` and `second` from the remaining arguments.
    template <class A, class... Rest>
    pair(std::piecewise_construct_t /*tag*/, allocator& memory, A&& a, Rest&&... rest)
        : first(zemtc::make_element<First>(memory, std::forward<A>(a))),
          second(zemtc::make_element<Second>(memory, std::forward<Rest>(rest)...)) {}

    explicit pair(allocator& memory)
        : first(zemtc::make_element<First>(memory)), second(zemtc::make_element<Second>(memory)) {}
    template <class A, class B>
    pair(A&& a, B&& b, allocator& memory)
        : pair(std::piecewise_construct, memory, std::forward<A>(a), std::forward<B>(b)) {}
    template <class A, class B>
    pair(const pair<A, B>& other, allocator& memory) : pair(other.first, other.second, memory) {}
    template <class A, class B>
    pair(pair<A, B>&& other, allocator& memory) : pair(std::move(other.first), std::move(other.second), memory) {}

    friend bool operator==(const pair& a, const pair& b) { return a.first == b.first && a.second == b.second; }
    friend bool operator<(const pair& a, const pair& b) {
        return a.first < b.first || (!(b.first < a.first) && a.second < b.second);
    }

    First first;
    Second second;
};

/// The entry of a map, whose members are built with the map's allocator.
template <class First, class Second>
using pair3 = pair<First, Second>;

template <class A, class B>
pair<std::decay_t<A>, std::decay_t<B>> make_pair(A&& a, B&& b) {
    return {std::forward<A>(a), std::forward<B>(b)};
}

}  // namespace zemtc
