// The storage of a string and the primitive operations on it. Include "zemt/string.hpp" instead of this file.
#pragma once

#include <atomic>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "zemt/allocator.hpp"
#include "zemt/char_traits.hpp"
#include "zemt/string_fwd.hpp"

namespace zemtc {

/// Selects the constructor that wraps a constant text without copying it.
struct read_only_literal_t {
    explicit read_only_literal_t() = default;
};
inline constexpr read_only_literal_t read_only_literal{};

/// A terminated text that is bound to one allocator for its whole life. The capacity alone tells where the text is:
///
///     capacity                  state     text
///     up to inline_capacity     inline    inside the object
///     all ones                  literal   constant memory that the string neither owns nor changes
///     any other                 heap      a block of the allocator: 64-bit count, then capacity + 1 characters
///
/// Strings on the same allocator share a heap block until one of them changes its text. One string belongs to one
/// thread at a time; strings that share a block may belong to different threads.
template <class Char, class Traits>
class string_base {
    static constexpr std::size_t area_bytes = 40;

public:
    using traits_type = Traits;
    using value_type = Char;
    using size_type = std::size_t;
    using difference_type = std::ptrdiff_t;
    using view_type = std::basic_string_view<Char>;

    /// As a result: no position. As a count: the rest of the text.
    static constexpr size_type npos = ~size_type{0};
    /// Texts up to this length never touch the allocator.
    static constexpr size_type inline_capacity = area_bytes / sizeof(Char) - 1;

    explicit string_base(allocator& memory) noexcept : allocator_(&memory) { area_.characters[0] = Char(); }

    /// An empty string with room for exactly `capacity` characters (at least `inline_capacity`).
    string_base(size_type capacity, allocator& memory) : string_base(memory) {
        if (capacity > inline_capacity) {
            enlarge_(capacity);
        }
    }

    /// A read-only string over `text`, which must outlive the string and its copies.
    string_base(read_only_literal_t /*tag*/, const Char* text) noexcept
        : capacity_(literal_capacity), length_(Traits::length(text)), allocator_(&allocator::null_allocator()) {
        area_.pointer = const_cast<Char*>(text != nullptr ? text : empty_text);
    }

    /// A copy on the source's allocator. The copy of a literal is a literal.
    string_base(const string_base& other) noexcept : allocator_(other.allocator_) {
        if (other.is_read_only()) {
            refer_to_text_of_(other);
        } else {
            init_(other);
        }
    }

    /// A copy on `memory`. The copy of a literal is an ordinary string.
    string_base(const string_base& other, allocator& memory) : allocator_(&memory) {
        if (&memory == other.allocator_ && !other.is_read_only()) {
            init_(other);
        } else {
            init_private_(other.data(), other.length_);
        }
    }

    /// Like the copy, but a heap block changes hands and leaves its former owner empty.
    string_base(string_base&& other) noexcept : allocator_(other.allocator_) {
        if (other.is_inline_()) {
            init_(other);
            return;
        }
        refer_to_text_of_(other);
        if (!other.is_read_only()) {
            other.capacity_ = inline_capacity;
            other.set_length_(other.area_.characters, 0);
        }
    }

    string_base& operator=(const string_base&) = delete;

    ~string_base() {
        if (is_heap_()) {
            release_block_(area_.pointer);
        }
    }

    /// The terminated text. Valid until the string is changed; never allocates and never unshares.
    const Char* c_str() const noexcept { return is_inline_() ? area_.characters : area_.pointer; }
    const Char* data() const noexcept { return c_str(); }
    view_type view() const noexcept { return {c_str(), length_}; }
    operator view_type() const noexcept { return view(); }

    size_type size() const noexcept { return length_; }
    size_type length() const noexcept { return length_; }
    bool empty() const noexcept { return length_ == 0; }
    size_type capacity() const noexcept { return capacity_; }
    allocator& get_allocator() const noexcept { return *allocator_; }
    bool is_read_only() const noexcept { return capacity_ == literal_capacity; }

    /// How many strings share the heap block; 0 when there is none.
    std::int64_t use_count() const noexcept {
        return is_heap_() ? count_of_(area_.pointer).load(std::memory_order_acquire) : 0;
    }

    // Texts are ordered by `Traits::compare` over the shorter length, then by length.
    friend bool operator==(const string_base& a, view_type b) noexcept {
        return a.length_ == b.size() && Traits::compare(a.data(), b.data(), b.size()) == 0;
    }
    friend bool operator==(const string_base& a, const string_base& b) noexcept { return a == b.view(); }
    friend bool operator==(const string_base& a, const Char* b) noexcept { return a == view_of_(b); }
    friend std::strong_ordering operator<=>(const string_base& a, view_type b) noexcept {
        return compare_(a.view(), b) <=> 0;
    }
    friend std::strong_ordering operator<=>(const string_base& a, const string_base& b) noexcept {
        return a <=> b.view();
    }
    friend std::strong_ordering operator<=>(const string_base& a, const Char* b) noexcept { return a <=> view_of_(b); }

    // The storage primitives. Positions are the caller's to check, and so is the read-only state; all but `enlarge_`
    // and `tidy_` nevertheless raise `rvalue_error` rather than write to a literal. A count is cut to what is left.

    /// Moves the text into a private block of exactly `capacity`, which exceeds `inline_capacity` and holds the text.
    Char* enlarge_(size_type capacity);

    /// Makes the text writable with room for `count` characters, and returns it. The length stays.
    Char* grow_(size_type count) {
        if (is_inline_()) {
            if (count <= inline_capacity) {
                return area_.characters;
            }
        } else if (count <= capacity_ && owns_block_()) [[likely]] {
            return area_.pointer;
        }
        return relocate_(count);
    }

    /// Returns to inline storage with the first `count` characters (at most `inline_capacity`).
    void tidy_(size_type count) noexcept;

    /// Cuts the text to `count` characters (at most the length).
    void trim_(size_type count) {
        if (is_inline_()) {
            set_length_(area_.characters, count);
        } else if (owns_block_()) {
            set_length_(area_.pointer, count);
        } else {
            unshare_without_(count, length_ - count);
        }
    }

    /// Removes the `count` characters at `pos`, which all lie in the text.
    void move_(size_type pos, size_type count);

    /// Takes the text of `other`, sharing its block where that is possible. A literal can only take a long literal.
    void assign_(const string_base& other);
    /// Takes a copy of a part of `other`, which may be this string.
    void assign_(const string_base& other, size_type pos, size_type count);

    /// Appends a part of `other`, which may be this string.
    void append_(const string_base& other, size_type pos, size_type count) {
        count = other.clamp_(pos, count);
        if (count != 0) {
            const size_type length = length_;
            Char* text = grow_(length + count);
            Traits::copy(text + length, other.data() + pos, count);
            set_length_(text, length + count);
        }
    }

    /// Appends the characters at `source`, which may point into this string.
    void append_(const Char* source, size_type count) {
        if (const size_type offset = offset_of_(source); offset <= length_) {
            append_(*this, offset, count);
        } else if (count != 0) {
            const size_type length = length_;
            Char* text = grow_(length_plus_(count));
            Traits::copy(text + length, source, count);
            set_length_(text, length + count);
        }
    }

    /// Appends `count` copies of `c`.
    void append_(size_type count, Char c);

    /// Inserts at `pos` a copy of the own characters at `source`.
    void insert_(size_type pos, size_type source, size_type count) { replace_(pos, 0, source, count); }
    /// Replaces the `count` characters at `pos` by a copy of the own characters at `source`.
    void replace_(size_type pos, size_type count, size_type source, size_type source_count);
    /// Replaces the `count` characters at `pos` by characters that lie outside this string.
    void replace_(size_type pos, size_type count, const Char* source, size_type source_count);

protected:
    /// A private copy of `count` characters.
    string_base(const Char* text, size_type count, allocator& memory) : allocator_(&memory) {
        init_private_(text, count);
    }

    static view_type view_of_(const Char* text) noexcept { return {text, Traits::length(text)}; }
    static bool is_negative_(size_type count) noexcept { return static_cast<difference_type>(count) < 0; }

    static int compare_(view_type a, view_type b) noexcept {
        const bool is_shorter = a.size() < b.size();
        if (const int order = Traits::compare(a.data(), b.data(), is_shorter ? a.size() : b.size()); order != 0) {
            return order;
        }
        return is_shorter ? -1 : static_cast<int>(a.size() > b.size());
    }

    bool is_inline_() const noexcept { return capacity_ <= inline_capacity; }
    bool is_heap_() const noexcept { return !is_inline_() && !is_read_only(); }

    /// `count`, cut to what is left after `pos`.
    size_type clamp_(size_type pos, size_type count) const noexcept {
        return count < length_ - pos ? count : length_ - pos;
    }

    /// The position of `pointer` in the text, or of its terminator; more than the length when it points elsewhere.
    size_type offset_of_(const Char* pointer) const noexcept {
        const auto bytes = reinterpret_cast<std::uintptr_t>(pointer) - reinterpret_cast<std::uintptr_t>(data());
        return static_cast<size_type>(static_cast<difference_type>(bytes) / difference_type{sizeof(Char)});
    }

    /// Ends the writable `text` of this string at `length`.
    void set_length_(Char* text, size_type length) noexcept {
        text[length] = Char();
        length_ = length;  // last, or the compiler must read it back after the store that might have changed it
    }

    void check_writable_() const {
        if (is_read_only()) {
            throw_read_only_();
        }
    }

    void check_position_(size_type pos) const {
        if (pos > length_) {
            throw_out_of_range_(pos);
        }
    }

    /// Checks that `count` characters, read as a signed number, can be added. A small negative count passes, since
    /// it means "the rest" where the source is cut to its end.
    void check_length_(size_type count) const {
        if (is_negative_(count)) {
            if (is_negative_(length_ + count)) {
                throw_underflow_();
            }
        } else if (length_ > max_length - count) {
            throw_overflow_();
        }
    }

    /// The length after adding exactly `count` characters.
    size_type length_plus_(size_type count) const {
        if (is_negative_(count)) {
            throw_underflow_();
        }
        check_length_(count);
        return length_ + count;
    }

    /// `grow_` for an empty inline string, which has nothing to carry over. The caller sets the length.
    Char* start_text_(size_type count) { return count <= inline_capacity ? area_.characters : start_block_(count); }

    /// Replaces the `removed` characters at `pos` by `added` unset ones and returns the first of these.
    Char* open_gap_(size_type pos, size_type removed, size_type added);

    /// Exchanges the texts of two strings on the same allocator.
    void exchange_(string_base& other) noexcept;

    /// Whether the text, which isn't inline, is in a block that no other string refers to.
    bool owns_block_() const noexcept {
        return !is_read_only() && count_of_(area_.pointer).load(std::memory_order_acquire) <= 1;
    }

    [[noreturn]] void throw_read_only_() const;
    [[noreturn]] void throw_out_of_range_(size_type pos) const;
    [[noreturn]] static void throw_underflow_();
    [[noreturn]] static void throw_overflow_();

private:
    using block_count = std::atomic<std::int64_t>;

    static constexpr size_type literal_capacity = npos;
    /// Count, text and terminator, measured in characters, must fit in a size.
    static constexpr size_type max_length = npos - sizeof(block_count) / sizeof(Char) - 1;
    static constexpr Char empty_text[1] = {};

    static block_count& count_of_(Char* text) noexcept { return reinterpret_cast<block_count*>(text)[-1]; }

    /// The capacity that replaces `capacity` when `needed` characters no longer fit.
    static size_type grown_capacity_(size_type capacity, size_type needed) noexcept {
        const size_type one_and_a_half = capacity + capacity / 2;
        return needed > one_and_a_half ? needed : one_and_a_half + 1;
    }

    /// Gives a string under construction the text of `other`, which is on the same allocator and no long literal.
    void init_(const string_base& other) noexcept {
        if (other.length_ > inline_capacity) {
            count_of_(other.area_.pointer).fetch_add(1);
            refer_to_text_of_(other);
        } else {
            init_inline_(other.data(), other.length_);
        }
    }

    void init_private_(const Char* text, size_type count) {
        if (count <= inline_capacity) {
            init_inline_(text, count);
        } else {
            set_length_(Traits::copy(start_block_(count), text, count), count);
        }
    }

    void init_inline_(const Char* text, size_type count) noexcept {
        Traits::copy(area_.characters, text, count);
        capacity_ = inline_capacity;
        set_length_(area_.characters, count);
    }

    void refer_to_text_of_(const string_base& other) noexcept {
        area_.pointer = other.area_.pointer;
        capacity_ = other.capacity_;
        length_ = other.length_;
    }

    Char* allocate_block_(size_type capacity) const;
    void release_block_(Char* text) const noexcept;
    /// Gives an empty inline string its first block, with room for `count` characters.
    Char* start_block_(size_type count);
    /// `grow_` for a text that is too small, shared or read-only.
    Char* relocate_(size_type count);
    /// Leaves a shared block for a private copy of the text that lacks the `count` characters at `pos`.
    void unshare_without_(size_type pos, size_type count);

    union text_area {
        Char characters[inline_capacity + 1];  ///< inline state
        Char* pointer;                         ///< heap and literal state
    };

    text_area area_;
    size_type capacity_ = inline_capacity;  ///< without the terminator
    size_type length_ = 0;                  ///< a zero character is at this index
    allocator* allocator_;                  ///< never changes
};

extern template class string_base<char>;
extern template class string_base<wchar_t>;

}  // namespace zemtc
