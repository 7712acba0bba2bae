// A second face of the string, for code written against the standard interface: no allocator has to be named.
#pragma once

#include <type_traits>

#include "zemt/string.hpp"

namespace zemtc {

using std::integral_constant;

}  // namespace zemtc

namespace zemtc_adp {

/// A `zemtc::basic_string` with more forms of each operation; its storage, rules and errors are those described there.
///
/// A constructor without an allocator binds the string to `adaptor_allocator()`, never to the allocator of its
/// source. Wherever a `text_type` is taken, an adapter string, a core string or one of its two carriers will do.
template <class Char, class Traits = zemtc::char_traits<Char>, class Enabled = zemtc::integral_constant<bool, true>>
class basic_string : public zemtc::basic_string<Char, Traits> {
    using allocator = zemtc::allocator;
    using core = zemtc::basic_string<Char, Traits>;

    static allocator& default_() noexcept { return allocator::adaptor_allocator(); }

public:
    using text_type = zemtc::string_base<Char, Traits>;
    using core::npos;
    using typename core::iterator;
    using typename core::size_type;
    using typename core::view_type;

    /// A place in a text. Unlike a pointer, it can't be confused with a position 0.
    struct const_place {
        template <zemtc::impl::pointer_into_text<Char> Pointer>
        const_place(Pointer at) noexcept : pointer(at) {}

        const Char* pointer;
    };

    basic_string() noexcept : core(default_()) {}
    explicit basic_string(allocator& memory) noexcept : core(memory) {}
    basic_string(const basic_string& other) : core(other, default_()) {}
    basic_string(const text_type& other, allocator& memory = default_()) : core(other, memory) {}
    basic_string(const text_type& other, size_type pos, size_type count, allocator& memory = default_())
        : core(other, pos, count, memory) {}
    basic_string(const Char* text, allocator& memory = default_()) : core(text, memory) {}
    basic_string(const Char* text, size_type count, allocator& memory = default_()) : core(text, count, memory) {}
    basic_string(const_place first, const_place last, allocator& memory = default_())
        : core(first.pointer, last.pointer, memory) {}
    basic_string(size_type count, Char c, allocator& memory = default_()) : core(count, c, memory) {}

    // The first operand followed by the second.
    basic_string(const text_type& a, const text_type& b) : basic_string(a.view(), b.view(), both_counted{}) {}
    basic_string(const Char* a, const text_type& b) : basic_string(core::view_of_(a), b.view(), both_counted{}) {}
    basic_string(const text_type& a, const Char* b) : basic_string(a.view(), core::view_of_(b), both_counted{}) {}
    basic_string(Char a, const text_type& b) : basic_string(view_type(&a, 1), b.view(), b.size()) {}
    basic_string(const text_type& a, Char b) : basic_string(a.view(), view_type(&b, 1), a.size()) {}

    ~basic_string() = default;

    /// The core string itself, seen as an adapter string.
    static basic_string& convert(core& text) noexcept { return static_cast<basic_string&>(text); }
    static const basic_string& convert(const core& text) noexcept { return static_cast<const basic_string&>(text); }

    basic_string& operator=(const basic_string& other) { return assign(other); }
    basic_string& operator=(const text_type& other) { return assign(other); }
    basic_string& operator=(const Char* text) { return assign(text); }
    /// Gives up any heap block.
    basic_string& operator=(Char c);

    basic_string& assign(const text_type& other) { return convert(core::assign(other)); }
    basic_string& assign(const text_type& other, size_type pos, size_type count) {
        return convert(core::assign(other, pos, count));
    }
    basic_string& assign(const Char* text) { return convert(core::assign(text)); }
    basic_string& assign(const Char* text, size_type count) { return convert(core::assign(text, count)); }
    basic_string& assign(const_place first, const_place last) { return assign(first.pointer, span_(first, last)); }
    basic_string& assign(size_type count, Char c) { return convert(core::assign(count, c)); }

    basic_string& append(const text_type& other) { return convert(core::append(other)); }
    basic_string& append(const text_type& other, size_type pos, size_type count) {
        return convert(core::append(other, pos, count));
    }
    basic_string& append(const Char* text) { return convert(core::append(text)); }
    basic_string& append(const Char* text, size_type count) { return convert(core::append(text, count)); }
    basic_string& append(size_type count, Char c) { return convert(core::append(count, c)); }
    basic_string& operator+=(const text_type& other) { return append(other); }
    basic_string& operator+=(const Char* text) { return append(text); }
    basic_string& operator+=(Char c) { return convert(core::operator+=(c)); }

    basic_string& insert(size_type pos, const text_type& other) { return replace(pos, 0, other); }
    basic_string& insert(size_type pos, const text_type& other, size_type other_pos, size_type count) {
        return replace(pos, 0, other, other_pos, count);
    }
    basic_string& insert(size_type pos, const Char* text) { return replace(pos, 0, text); }
    basic_string& insert(size_type pos, const Char* text, size_type count) { return replace(pos, 0, text, count); }
    basic_string& insert(size_type pos, size_type count, Char c) { return replace(pos, 0, count, c); }
    basic_string& insert(const_place where, size_type count, Char c) { return insert(pos_(where), count, c); }
    /// Returns the place of the new character.
    iterator insert(const_place where, Char c = Char()) { return core::insert(where.pointer, c); }

    basic_string& erase(size_type pos = 0, size_type count = npos) { return convert(core::erase(pos, count)); }
    // These two return the same place in the now writable text.
    iterator erase(const_place where);
    iterator erase(const_place first, const_place last) { return core::erase(first.pointer, last.pointer); }
    /// An empty string raises `out_of_range` for the index -1.
    void pop_back();

    basic_string& replace(size_type pos, size_type count, const text_type& other) {
        return convert(core::replace(pos, count, other));
    }
    basic_string& replace(size_type pos, size_type count, const text_type& other, size_type other_pos,
                          size_type other_count) {
        return convert(core::replace(pos, count, other, other_pos, other_count));
    }
    basic_string& replace(size_type pos, size_type count, const Char* text) {
        return convert(core::replace(pos, count, text));
    }
    basic_string& replace(size_type pos, size_type count, const Char* text, size_type text_count) {
        return convert(core::replace(pos, count, text, text_count));
    }
    basic_string& replace(size_type pos, size_type count, size_type fill_count, Char c) {
        return convert(core::replace(pos, count, fill_count, c));
    }
    basic_string& replace(const_place first, const_place last, const text_type& other) {
        return replace(pos_(first), span_(first, last), other);
    }
    basic_string& replace(const_place first, const_place last, const Char* text) {
        return replace(pos_(first), span_(first, last), text);
    }
    basic_string& replace(const_place first, const_place last, const Char* text, size_type text_count) {
        return replace(pos_(first), span_(first, last), text, text_count);
    }
    basic_string& replace(const_place first, const_place last, size_type fill_count, Char c) {
        return replace(pos_(first), span_(first, last), fill_count, c);
    }
    basic_string& replace(const_place first, const_place last, const_place other_first, const_place other_last) {
        return replace(first, last, other_first.pointer, span_(other_first, other_last));
    }

    /// A new string on `adaptor_allocator()`.
    basic_string substr(size_type pos = 0, size_type count = npos) const { return basic_string(*this, pos, count); }
    /// Assigns the part to `out`, which may be this string, and returns `out`.
    basic_string& substr(basic_string& out, size_type pos, size_type count) const {
        return out.assign(*this, pos, count);
    }

    // `pos` and `count` choose a part of this string, `other_pos` and `other_count` a part of the other.
    int compare(const text_type& other) const noexcept { return core::compare(other.view()); }
    int compare(const Char* text) const noexcept { return core::compare(text); }
    int compare(size_type pos, size_type count, const text_type& other) const {
        return compare_part_(pos, count, other.view());
    }
    int compare(size_type pos, size_type count, const text_type& other, size_type other_pos,
                size_type other_count) const {
        return compare_part_(pos, count, core::part_of_(other, other_pos, other_count));
    }
    int compare(size_type pos, size_type count, const Char* text) const {
        return compare_part_(pos, count, core::view_of_(text));
    }
    int compare(size_type pos, size_type count, const Char* text, size_type text_count) const {
        return compare_part_(pos, count, {text, core::count_at_(text, text_count)});
    }
    int compare(size_type pos, size_type count, const Char* text, size_type other_pos, size_type other_count) const;

private:
    struct both_counted {};

    /// `a` followed by `b`, after reserving a little more than `counted` characters.
    basic_string(view_type a, view_type b, size_type counted);
    basic_string(view_type a, view_type b, both_counted /*tag*/) : basic_string(a, b, a.size() + b.size()) {}

    size_type pos_(const_place where) const noexcept { return this->offset_of_(where.pointer); }

    static size_type span_(const_place first, const_place last) noexcept {
        return static_cast<size_type>(last.pointer - first.pointer);
    }

    int compare_part_(size_type pos, size_type count, view_type other) const {
        return core::compare_(core::part_of_(*this, pos, count), other);
    }
};

extern template class basic_string<char>;
extern template class basic_string<wchar_t>;

using string = basic_string<char>;
using wstring = basic_string<wchar_t>;

static_assert(sizeof(string) == sizeof(zemtc::string));

}  // namespace zemtc_adp
