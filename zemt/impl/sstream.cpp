#include "zemt/sstream.hpp"

#include <algorithm>

#include "zemt/impl/seek_target.hpp"

namespace zemtc {

template <class Char, class Traits>
basic_stringbuf<Char, Traits>::basic_stringbuf(allocator& memory, ios_base::openmode mode)
    : text_(memory), mode_(mode) {}

template <class Char, class Traits>
basic_stringbuf<Char, Traits>::~basic_stringbuf() = default;

// The areas

template <class Char, class Traits>
void basic_stringbuf<Char, Traits>::place_areas_(Char* text, std::size_t length, std::size_t capacity,
                                                 std::size_t getOffset, std::size_t putOffset) noexcept {
    Char* const end = text + length;
    if (has_mode_(ios_base::in)) {
        this->setg_(text, text + getOffset, end);
    } else {
        this->setg_(end, end, end);  // Empty, but its end still serves as the high-water mark.
    }
    if (has_mode_(ios_base::out)) {
        this->setp_(text, text + capacity);
        this->pbump_(static_cast<streamsize>(putOffset));
    }
}

template <class Char, class Traits>
void basic_stringbuf<Char, Traits>::sync_(std::size_t getOffset, std::size_t putOffset) {
    // Only a buffer with `out` writes through this pointer, and its text is private.
    place_areas_(const_cast<Char*>(text_.data()), text_.size(), text_.is_read_only() ? text_.size() : text_.capacity(),
                 getOffset, putOffset);
}

template <class Char, class Traits>
void basic_stringbuf<Char, Traits>::restart_() {
    sync_(0, has_mode_(ios_base::app | ios_base::ate) ? text_.size() : 0);
}

template <class Char, class Traits>
bool basic_stringbuf<Char, Traits>::writes_into_text_() const noexcept {
    return this->pbase() == text_.data();
}

template <class Char, class Traits>
Char* basic_stringbuf<Char, Traits>::high_water_mark_() const noexcept {
    return this->pptr() != nullptr ? std::max(this->pptr(), this->egptr()) : this->egptr();
}

template <class Char, class Traits>
void basic_stringbuf<Char, Traits>::raise_high_water_mark_() noexcept {
    Char* const mark = high_water_mark_();
    if (has_mode_(ios_base::in)) {
        this->setg_(this->eback(), this->gptr(), mark);
    } else {
        this->setg_(mark, mark, mark);
    }
}

template <class Char, class Traits>
void basic_stringbuf<Char, Traits>::update_length_() {
    if (writes_into_text_()) {
        text_.raw_resize(static_cast<std::size_t>(high_water_mark_() - this->pbase()));
    }
}

// The text as a whole

template <class Char, class Traits>
auto basic_stringbuf<Char, Traits>::str(allocator& memory) -> string_type {
    string_type result(memory);
    update_length_();
    if (&memory == &text_.get_allocator()) {
        result.swap(text_);
    } else {
        result.assign(text_);
        text_.clear();
    }
    restart_();
    return result;
}

template <class Char, class Traits>
void basic_stringbuf<Char, Traits>::swap(string_type& text) {
    update_length_();
    // The put area will lie over the incoming text, so that must belong to no one else.
    if (has_mode_(ios_base::out) && (text.is_read_only() || text.use_count() > 1)) {
        string_type copy(text.view(), text.get_allocator());
        text.swap(copy);
    }
    text_.swap(text);
    restart_();
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_stringbuf<Char, Traits>::print(basic_ostream<Char, Traits>& stream) const {
    const bool hasPutArea = this->pbase() != nullptr;
    const Char* const first = hasPutArea ? this->pbase() : text_.data();
    const streamsize count = hasPutArea ? high_water_mark_() - first : static_cast<streamsize>(text_.size());
    if (count != 0 && stream.rdbuf() == this) {  // writing may move the text
        const string_type copy(first, static_cast<std::size_t>(count), text_.get_allocator());
        return impl::ostreamWrite(stream, copy.data(), count);
    }
    return count != 0 ? impl::ostreamWrite(stream, first, count) : stream;
}

template <class Char, class Traits>
basic_streambuf<Char, Traits>* basic_stringbuf<Char, Traits>::setbuf(Char* array, streamsize size) {
    if (array != nullptr && size >= 0) {
        text_.clear();
        place_areas_(array, static_cast<std::size_t>(size), static_cast<std::size_t>(size), 0, 0);
    }
    return this;
}

// Reading and writing

template <class Char, class Traits>
auto basic_stringbuf<Char, Traits>::overflow(int_type c) -> int_type {
    if (!has_mode_(ios_base::out)) {
        return Traits::eof();
    }
    if (c == Traits::eof()) {
        return 0;
    }
    if (this->pptr() < this->epptr()) {
        *this->pptr() = Traits::to_char_type(c);
        this->pbump_(1);
        return c;
    }
    if (this->pbase() != nullptr && !writes_into_text_()) {
        return Traits::eof();  // A caller's array never grows.
    }
    constexpr std::size_t leastCapacity = 512;
    const auto getOffset = static_cast<std::size_t>(this->gptr() - this->eback());
    const auto written = static_cast<std::size_t>(this->pptr() - this->pbase());
    string_type grown(std::max(2 * text_.capacity(), leastCapacity), text_.get_allocator());
    grown.append(this->pbase(), written);
    grown.push_back(Traits::to_char_type(c));
    text_.swap(grown);
    sync_(getOffset, written + 1);
    return c;
}

template <class Char, class Traits>
streamsize basic_stringbuf<Char, Traits>::showmanyc() {
    if (!has_mode_(ios_base::in)) {
        return -1;
    }
    raise_high_water_mark_();
    return this->egptr() - this->gptr();
}

template <class Char, class Traits>
auto basic_stringbuf<Char, Traits>::underflow() -> int_type {
    return basic_stringbuf::showmanyc() > 0 ? Traits::to_int_type(*this->gptr()) : Traits::eof();
}

template <class Char, class Traits>
auto basic_stringbuf<Char, Traits>::pbackfail(int_type c) -> int_type {
    if (this->gptr() == this->eback()) {
        return Traits::eof();
    }
    if (c != Traits::eof() && this->gptr()[-1] != Traits::to_char_type(c)) {
        if (!has_mode_(ios_base::out)) {
            return Traits::eof();
        }
        this->gptr()[-1] = Traits::to_char_type(c);
    }
    this->gbump_(-1);
    return c != Traits::eof() ? c : 0;
}

// Seeking

template <class Char, class Traits>
streampos basic_stringbuf<Char, Traits>::seekoff(streamoff offset, ios_base::seekdir from, ios_base::openmode which) {
    which &= ios_base::in | ios_base::out;
    const bool movesGet = (which & ios_base::in) != 0;
    const bool movesPut = (which & ios_base::out) != 0;
    if (which == 0 || (which & mode_) != which || (movesGet && movesPut && from == ios_base::cur)) {
        return -1;
    }
    raise_high_water_mark_();
    Char* const base = movesPut ? this->pbase() : this->eback();
    const streamoff current = (movesPut ? this->pptr() : this->gptr()) - base;
    const streamoff target = impl::seekTarget(offset, from, current, this->egptr() - base);
    if (target != -1 && movesGet) {
        this->setg_(base, base + target, this->egptr());
    }
    if (target != -1 && movesPut) {
        this->pbump_(target - current);
    }
    return target;
}

template <class Char, class Traits>
streampos basic_stringbuf<Char, Traits>::seekpos(streampos position, ios_base::openmode which) {
    // Unlike `seekoff`, this passes over a direction that the buffer lacks.
    return basic_stringbuf::seekoff(position, ios_base::beg, which & mode_) != -1 ? position : streampos(-1);
}

// The streams

template <class Char, class Traits>
basic_ostringstream<Char, Traits>::basic_ostringstream(allocator& memory) : string_buffer_(memory, ios_base::out) {
    this->init(&string_buffer_);
}

template <class Char, class Traits>
basic_ostringstream<Char, Traits>::~basic_ostringstream() = default;

template <class Char, class Traits>
basic_stringstream<Char, Traits>::basic_stringstream(allocator& memory) : string_buffer_(memory) {
    this->init(&string_buffer_);
}

template <class Char, class Traits>
basic_stringstream<Char, Traits>::~basic_stringstream() = default;

template class basic_stringbuf<char>;
template class basic_ostringstream<char>;
template class basic_stringstream<char>;

}  // namespace zemtc
