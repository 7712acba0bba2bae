// The string of the whole system: bound to an allocator, short texts inline, long texts shared until written.
#pragma once

#include <concepts>
#include <cstddef>
#include <type_traits>

#include "zemt/impl/string_add.hpp"
#include "zemt/impl/string_base.hpp"
#include "zemt/iosfwd.hpp"

namespace zemtc {

namespace impl {

/// Keeps the overloads for iterators away from a position 0, which would also convert to a pointer.
template <class Pointer, class Char>
concept pointer_into_text = std::is_convertible_v<Pointer, const Char*>;

template <class Iterator>
concept character_iterator = requires(Iterator iterator, Iterator end) {
    *iterator;
    ++iterator;
    iterator != end;
};

}  // namespace impl

/// A string of `char` or `wchar_t`; `string_base` describes the storage and has the readers and comparisons.
///
/// - A null character pointer is an empty text, and a count is cut to what is left after its position.
/// - A source may lie in the string that is being changed.
/// - A change raises `rvalue_error` for a read-only literal, then `out_of_range` for a position beyond the end, then
///   `overflow_error`, `underflow_error` or `bad_alloc` for an impossible length. It then leaves the string as it was.
/// - The non-const `operator[]`, `begin` and `end` count as a change; read through `data()` or `view()`. Their
///   pointers don't keep a later copy from sharing the text, so fetch them again after copying.
template <class Char, class Traits>
class basic_string : public string_base<Char, Traits> {
    using base = string_base<Char, Traits>;
    using chain = impl::StringAdd<Char, Traits>;

public:
    using base::npos;
    using typename base::size_type;
    using typename base::view_type;
    using iterator = Char*;
    using const_iterator = const Char*;

    explicit basic_string(allocator& memory) noexcept : base(memory) {}
    /// An empty string with room for `capacity` characters.
    basic_string(size_type capacity, allocator& memory) : base(capacity, memory) {}
    basic_string(const Char* text, allocator& memory) : base(text, Traits::length(text), memory) {}
    basic_string(const Char* text, size_type count, allocator& memory) : base(text, count_at_(text, count), memory) {}
    basic_string(view_type text, allocator& memory) : base(text.data(), text.size(), memory) {}
    basic_string(const base& other, allocator& memory) : base(other, memory) {}
    basic_string(size_type count, Char c, allocator& memory) : base(memory) { this->append_(count, c); }
    basic_string(const base& other, size_type pos, size_type count, allocator& memory) : base(memory) {
        assign(other, pos, count);
    }
    template <impl::character_iterator Iterator>
    basic_string(Iterator first, Iterator last, allocator& memory) : base(memory) {
        assign(first, last);
    }
    basic_string(const chain& parts, allocator& memory) : base(memory) { fill_from_(parts); }
    /// A read-only string over `text`, which must outlive the string and its copies.
    basic_string(read_only_literal_t tag, const Char* text) noexcept : base(tag, text) {}
    basic_string(const basic_string&) noexcept = default;
    basic_string(basic_string&&) noexcept = default;
    ~basic_string() = default;

    // Assignment keeps the allocator.
    basic_string& operator=(const basic_string& other) {
        assign(other);
        return *this;
    }
    // `Self` defers the test until the class is complete; Clang 14 looks too early otherwise.
    template <class Text, class Self = basic_string>
    requires requires(Self& target, const Text& text) { target.assign(text); }
    basic_string& operator=(const Text& text) {
        assign(text);
        return *this;
    }

    basic_string& assign(const base& other) {
        this->check_writable_();
        this->assign_(other);
        return *this;
    }
    basic_string& assign(const base& other, size_type pos, size_type count);
    basic_string& assign(const Char* text, size_type count);
    basic_string& assign(const Char* text) { return assign(text, Traits::length(text)); }
    basic_string& assign(view_type text) { return assign(text.data(), text.size()); }
    basic_string& assign(size_type count, Char c);
    /// The chain may contain this string.
    basic_string& assign(const chain& parts) {
        if (this->empty() && this->is_inline_()) {
            fill_from_(parts);
        } else {
            this->check_writable_();
            basic_string result(parts, this->get_allocator());
            this->exchange_(result);
        }
        return *this;
    }

    /// Takes each element of a forward range as one character, dropping its upper bits. Only a range of character
    /// pointers may lie in this string.
    template <impl::character_iterator Iterator>
    basic_string& assign(Iterator first, Iterator last) {
        if constexpr (impl::pointer_into_text<Iterator, Char>) {
            return assign(first, static_cast<size_type>(last - first));
        } else {
            this->check_writable_();
            const size_type count = measure_(first, last);
            if (count == 0) {
                clear();
            } else {
                store_(first, 0, count);
            }
            return *this;
        }
    }

    /// An empty string is assigned instead, and so may come to share the block of `other`.
    basic_string& append(const base& other) {
        if (this->empty()) {
            return assign(other);
        }
        this->check_writable_();
        this->check_length_(other.size());
        this->append_(other, 0, other.size());
        return *this;
    }
    basic_string& append(const base& other, size_type pos, size_type count);
    basic_string& append(const Char* text, size_type count) {
        this->check_writable_();
        if (text != nullptr) {
            this->check_length_(count);
            this->append_(text, count);
        }
        return *this;
    }
    basic_string& append(const Char* text) { return append(text, Traits::length(text)); }
    basic_string& append(view_type text) { return append(text.data(), text.size()); }
    basic_string& append(size_type count, Char c) {
        this->check_writable_();
        this->append_(count, c);
        return *this;
    }

    /// Appends a forward range; see `assign`.
    template <impl::character_iterator Iterator>
    basic_string& append(Iterator first, Iterator last) {
        this->check_writable_();
        if constexpr (std::is_same_v<Iterator, const Char*>) {
            append(first, static_cast<size_type>(last - first));
        } else if constexpr (std::is_same_v<Iterator, Char*>) {
            insert(this->size(), basic_string(first, last, this->get_allocator()));
        } else if (const size_type count = measure_(first, last); count != 0) {
            store_(first, this->size(), this->length_plus_(count));
        }
        return *this;
    }

    void push_back(Char c) {
        // No allocator can deliver a text so long that one more character would overflow its length.
        const size_type length = this->size();
        Char* text = this->grow_(length + 1);
        text[length] = c;
        this->set_length_(text, length + 1);
    }

    basic_string& operator+=(const base& other) { return append(other); }
    basic_string& operator+=(const Char* text) { return append(text); }
    basic_string& operator+=(view_type text) { return append(text); }
    basic_string& operator+=(Char c) {
        push_back(c);
        return *this;
    }

    basic_string& insert(size_type pos, const base& other) { return replace(pos, 0, other); }
    basic_string& insert(size_type pos, const Char* text) { return replace(pos, 0, text); }
    basic_string& insert(size_type pos, const Char* text, size_type count) { return replace(pos, 0, text, count); }
    basic_string& insert(size_type pos, size_type count, Char c) { return replace(pos, 0, count, c); }
    /// Inserts `c` before `where` and returns its place in the now writable text.
    iterator insert(impl::pointer_into_text<Char> auto where, Char c) {
        const size_type pos = this->offset_of_(where);
        replace(pos, 0, 1, c);
        return begin() + pos;
    }

    basic_string& replace(size_type pos, size_type count, const base& other) {
        return replace(pos, count, other.data(), other.size());
    }
    basic_string& replace(size_type pos, size_type count, const base& other, size_type other_pos,
                          size_type other_count);
    basic_string& replace(size_type pos, size_type count, const Char* text) {
        return replace(pos, count, text, Traits::length(text));
    }
    basic_string& replace(size_type pos, size_type count, const Char* text, size_type text_count);
    basic_string& replace(size_type pos, size_type count, size_type fill_count, Char c);

    basic_string& erase(size_type pos, size_type count = npos);
    /// Returns the place of `first` in the now writable text.
    iterator erase(impl::pointer_into_text<Char> auto first, impl::pointer_into_text<Char> auto last) {
        const size_type pos = this->offset_of_(first);
        const size_type end_pos = this->offset_of_(last);
        this->check_writable_();
        this->check_position_(pos);
        this->check_position_(end_pos);
        return erase(pos, end_pos - pos).begin() + pos;
    }

    /// Empties the string. A block of its own is kept for the next text.
    void clear() { this->trim_(0); }
    void reserve(size_type count) { this->grow_(count); }
    void resize(size_type count, Char fill = Char());
    /// Sets the length and leaves new characters unset. With `shrink`, a text that fits inline gives up its block.
    void raw_resize(size_type count, bool shrink = false);

    /// Exchanges the texts; each string keeps its allocator. Between different allocators both texts are copied.
    void swap(basic_string& other);
    friend void swap(basic_string& a, basic_string& b) { a.swap(b); }

    // No index is checked.
    const Char& operator[](size_type pos) const noexcept { return this->data()[pos]; }
    Char& operator[](size_type pos) { return begin()[pos]; }
    const_iterator begin() const noexcept { return this->data(); }
    const_iterator end() const noexcept { return this->data() + this->size(); }
    iterator begin() { return this->grow_(0); }
    iterator end() { return begin() + this->size(); }

    /// The first position from `pos` on where the needle stands, or `npos`. An empty needle stands everywhere up to
    /// and including the length.
    size_type find(const Char* needle, size_type pos, size_type count) const noexcept;
    size_type find(const Char* needle, size_type pos = 0) const noexcept {
        return find(needle, pos, Traits::length(needle));
    }
    size_type find(view_type needle, size_type pos = 0) const noexcept {
        return find(needle.data(), pos, needle.size());
    }
    size_type find(Char c, size_type pos = 0) const noexcept { return find(&c, pos, 1); }

    /// Negative, zero or positive as this string comes before, equals or follows the other.
    int compare(view_type other) const noexcept { return base::compare_(this->view(), other); }
    int compare(const Char* other) const noexcept { return compare(base::view_of_(other)); }

protected:
    /// How many characters a pointer and a count stand for.
    static size_type count_at_(const Char* text, size_type count) noexcept { return text != nullptr ? count : 0; }

    /// A part of `text`, after checking `pos`.
    static view_type part_of_(const base& text, size_type pos, size_type count);

private:
    /// Gives an empty inline string the text of a chain.
    void fill_from_(const chain& parts);

    template <class Iterator>
    static size_type measure_(Iterator first, Iterator last) {
        size_type count = 0;
        for (; first != last; ++first) {
            ++count;
        }
        return count;
    }

    /// Fills the positions from `pos` up to the new `length` from `source`.
    template <class Iterator>
    void store_(Iterator source, size_type pos, size_type length) {
        Char* text = this->grow_(length);
        this->set_length_(text, length);
        for (; pos != length; ++pos, ++source) {
            text[pos] = static_cast<Char>(*source);
        }
    }
};

extern template class basic_string<char>;
extern template class basic_string<wchar_t>;

static_assert(sizeof(string) == 64 && sizeof(wstring) == 64);

/// Carries a string that is returned by value.
template <class Char, class Traits = char_traits<Char>>
class basic_string_retval : public string_base<Char, Traits> {
public:
    basic_string_retval(const string_base<Char, Traits>& text) noexcept : string_base<Char, Traits>(text) {}
};

/// Carries a string that is passed as an argument.
template <class Char, class Traits = char_traits<Char>>
class basic_string_funcarg : public string_base<Char, Traits> {
public:
    basic_string_funcarg(const string_base<Char, Traits>& text) noexcept : string_base<Char, Traits>(text) {}
};

/// Writes all characters, zeros included. The stream's width is neither used nor reset.
ostream& operator<<(ostream& stream, const string_base<char>& text);
/// Writes the text as UTF-8. A high surrogate without its partner is shown in hexadecimal, as in "@D8 00@".
ostream& operator<<(ostream& stream, const string_base<wchar_t>& text);
ostream& operator<<(ostream& stream, const impl::StringAdd<char>& parts);
ostream& operator<<(ostream& stream, const impl::StringAdd<wchar_t>& parts);

namespace impl {

/// Ends the process with a picture of how `count` characters of a shared text differ from what they should be.
void reportCopyOnWriteProblem(const char* expected, const char* current, std::size_t count);

}  // namespace impl

}  // namespace zemtc
