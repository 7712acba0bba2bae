#include "zemt/string.hpp"

#include <algorithm>

#include "zemt/throw.hpp"

namespace zemtc {

namespace {

/// Skips runs of candidates none of which has both the needle's first and its last character. Where the first one is
/// common, this is much quicker than stopping at each; the compiler tests a whole run with vector instructions.
template <class Char>
const Char* skip_hopeless(const Char* candidate, const Char* end, const Char* needle, std::size_t count) noexcept {
    constexpr std::ptrdiff_t run = 32;
    for (; end - candidate >= run; candidate += run) {
        const Char* last = candidate + count - 1;
        std::make_unsigned_t<Char> hits = 0;
        for (std::ptrdiff_t i = 0; i < run; ++i) {
            hits |= (candidate[i] == needle[0] ? 1 : 0) & (last[i] == needle[count - 1] ? 1 : 0);
        }
        if (hits != 0) {
            break;
        }
    }
    return candidate;
}

}  // namespace

template <class Char, class Traits>
auto basic_string<Char, Traits>::part_of_(const base& text, size_type pos, size_type count) -> view_type {
    if (pos > text.size()) {
        throwOutOfRange("zemt/string", __LINE__, static_cast<std::int64_t>(pos), 0,
                        static_cast<std::int64_t>(text.size()));
    }
    return {text.data() + pos, std::min(count, text.size() - pos)};
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::assign(const base& other, size_type pos, size_type count) -> basic_string& {
    this->check_writable_();
    this->assign_(other, pos, part_of_(other, pos, count).size());
    return *this;
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::assign(const Char* text, size_type count) -> basic_string& {
    this->check_writable_();
    if (text == nullptr || count == 0) {
        clear();
    } else if (const size_type offset = this->offset_of_(text); offset <= this->size()) {
        this->assign_(*this, offset, count);
    } else {
        Char* target = this->grow_(count);
        Traits::copy(target, text, count);
        this->set_length_(target, count);
    }
    return *this;
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::assign(size_type count, Char c) -> basic_string& {
    if (count == 0) {
        clear();
    } else {
        this->set_length_(Traits::assign(this->grow_(count), count, c), count);
    }
    return *this;
}

template <class Char, class Traits>
void basic_string<Char, Traits>::fill_from_(const chain& parts) {
    const size_type length = parts.size();
    Char* text = this->start_text_(length);
    parts.copy_before(text + length);
    this->set_length_(text, length);
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::append(const base& other, size_type pos, size_type count) -> basic_string& {
    this->check_writable_();
    if (count != npos) {
        this->check_length_(count);
    }
    this->append_(other, pos, part_of_(other, pos, count).size());
    return *this;
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::replace(size_type pos, size_type count, const base& other, size_type other_pos,
                                         size_type other_count) -> basic_string& {
    this->check_writable_();
    this->check_position_(pos);
    const view_type part = part_of_(other, other_pos, other_count);
    return replace(pos, count, part.data(), part.size());
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::replace(size_type pos, size_type count, const Char* text, size_type text_count)
    -> basic_string& {
    this->check_writable_();
    this->check_position_(pos);
    if (const size_type offset = this->offset_of_(text); offset <= this->size()) {
        this->replace_(pos, count, offset, text_count);
    } else if (text != nullptr && text_count != 0) {
        this->replace_(pos, count, text, text_count);
    } else if (count != 0) {
        erase(pos, count);
    }
    return *this;
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::replace(size_type pos, size_type count, size_type fill_count, Char c)
    -> basic_string& {
    this->check_writable_();
    this->check_position_(pos);
    if (fill_count != 0) {
        Traits::assign(this->open_gap_(pos, this->clamp_(pos, count), fill_count), fill_count, c);
    } else if (count != 0) {
        erase(pos, count);
    }
    return *this;
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::erase(size_type pos, size_type count) -> basic_string& {
    this->check_writable_();
    this->check_position_(pos);
    if (count >= this->size() - pos) {
        this->trim_(pos);
    } else {
        this->move_(pos, count);
    }
    return *this;
}

template <class Char, class Traits>
void basic_string<Char, Traits>::resize(size_type count, Char fill) {
    const size_type old_length = this->size();
    raw_resize(count);
    if (count > old_length) {
        Traits::assign(begin() + old_length, count - old_length, fill);
    }
}

template <class Char, class Traits>
void basic_string<Char, Traits>::raw_resize(size_type count, bool shrink) {
    this->check_writable_();
    // What is after the end of a shared text is not this string's to take.
    if (shrink && count <= base::inline_capacity && (count <= this->size() || this->use_count() <= 1)) {
        this->tidy_(count);
    } else if (count <= this->size()) {
        this->trim_(count);
    } else {
        this->set_length_(this->grow_(count), count);
    }
}

template <class Char, class Traits>
void basic_string<Char, Traits>::swap(basic_string& other) {
    if (&this->get_allocator() == &other.get_allocator()) {
        this->exchange_(other);
        return;
    }
    this->check_writable_();
    other.check_writable_();
    basic_string for_other(*this, other.get_allocator());
    basic_string for_this(other, this->get_allocator());
    this->exchange_(for_this);
    other.exchange_(for_other);
}

template <class Char, class Traits>
auto basic_string<Char, Traits>::find(const Char* needle, size_type pos, size_type count) const noexcept -> size_type {
    count = count_at_(needle, count);
    if (pos > this->size() || count > this->size() - pos) {
        return npos;
    }
    if (count == 0) {
        return pos;
    }
    const Char* text = this->data();
    const Char* candidates_end = text + (this->size() - count + 1);
    for (const Char* candidate = text + pos;;) {
        candidate = Traits::find(candidate, static_cast<size_type>(candidates_end - candidate), needle[0]);
        if (candidate == nullptr) {
            return npos;
        }
        if (Traits::compare(candidate + 1, needle + 1, count - 1) == 0) {
            return static_cast<size_type>(candidate - text);
        }
        candidate = skip_hopeless(candidate + 1, candidates_end, needle, count);
    }
}

template class basic_string<char>;
template class basic_string<wchar_t>;

}  // namespace zemtc
