#pragma once

#include <concepts>
#include <cstddef>

namespace zemtc {

/// A window on elements that are owned elsewhere and must outlive it. Copying copies the window, not the elements.
template <class T>
class array {
public:
    using value_type = T;
    using iterator = T*;
    using const_iterator = const T*;
    using size_type = std::size_t;

    constexpr array() noexcept = default;
    constexpr array(T* first, T* last) noexcept : begin_(first), end_(last) {}

    template <std::integral Count>
    constexpr array(T* first, Count count) noexcept : begin_(first), end_(first + count) {}

    template <std::size_t N>
    constexpr array(T (&elements)[N]) noexcept : begin_(elements), end_(elements + N) {}  // NOLINT(*-explicit-*)

    /// The present elements of a contiguous container, such as a `vector`.
    template <class Container>
    requires requires(Container& container) {
        { container.data() } -> std::convertible_to<T*>;
        requires sizeof(*container.data()) == sizeof(T);
        container.size();
        requires !std::same_as<const Container, const array>;
    }
    constexpr array(Container& container) noexcept  // NOLINT(*-explicit-*)
        : begin_(container.data()), end_(begin_ + container.size()) {}

    constexpr T* begin() const noexcept { return begin_; }
    constexpr T* end() const noexcept { return end_; }
    constexpr T* data() const noexcept { return begin_; }
    constexpr size_type size() const noexcept { return static_cast<size_type>(end_ - begin_); }
    constexpr bool empty() const noexcept { return begin_ == end_; }

    /// Unchecked.
    constexpr T& operator[](size_type index) const noexcept { return begin_[index]; }

    /// Moves the end of the window, within the same memory.
    constexpr void set_end(T* last) noexcept { end_ = last; }

private:
    T* begin_ = nullptr;
    T* end_ = nullptr;
};

}  // namespace zemtc
