#include "zemt/impl/string_base.hpp"

#include <algorithm>
#include <new>
#include <utility>

#include "zemt/stdexcept.hpp"
#include "zemt/throw.hpp"

namespace zemtc {

namespace {

constexpr const char* source_file = "zemt/string";

}  // namespace

template <class Char, class Traits>
Char* string_base<Char, Traits>::allocate_block_(size_type capacity) const {
    if (is_negative_(capacity)) {
        throw_underflow_();
    }
    constexpr size_type count_in_characters = sizeof(block_count) / sizeof(Char);
    constexpr size_type most_characters = (npos - 15) / sizeof(Char);
    if (capacity + count_in_characters > most_characters) {
        impl::throwBadAllocation(capacity + count_in_characters + 1);
    }
    const size_type bytes = (sizeof(block_count) + (capacity + 1) * sizeof(Char) + 7) & ~size_type{7};
    auto* count = ::new (allocator_->allocate(bytes)) block_count(1);
    return reinterpret_cast<Char*>(count + 1);
}

template <class Char, class Traits>
void string_base<Char, Traits>::release_block_(Char* text) const noexcept {
    block_count& count = count_of_(text);
    // Nobody can take a share from the only owner meanwhile, which spares it the atomic write.
    if (count.load(std::memory_order_acquire) <= 1 || count.fetch_sub(1) == 1) {
        allocator_->deallocate(&count);
    }
}

template <class Char, class Traits>
Char* string_base<Char, Traits>::start_block_(size_type count) {
    const size_type capacity = grown_capacity_(inline_capacity, count);
    area_.pointer = allocate_block_(capacity);
    capacity_ = capacity;
    return area_.pointer;
}

template <class Char, class Traits>
Char* string_base<Char, Traits>::enlarge_(size_type capacity) {
    Char* text = allocate_block_(capacity);
    Traits::copy(text, data(), length_);
    text[length_] = Char();
    if (is_heap_()) {
        release_block_(area_.pointer);
    }
    area_.pointer = text;
    capacity_ = capacity;
    return text;
}

template <class Char, class Traits>
Char* string_base<Char, Traits>::relocate_(size_type count) {
    check_writable_();
    const size_type needed = std::max(count, length_);
    if (needed > capacity_) {
        return enlarge_(grown_capacity_(capacity_, needed));
    }
    if (needed > inline_capacity) {
        return enlarge_(needed);
    }
    tidy_(length_);
    return area_.characters;
}

template <class Char, class Traits>
void string_base<Char, Traits>::tidy_(size_type count) noexcept {
    if (is_inline_()) {
        set_length_(area_.characters, count);
        return;
    }
    Char* block = area_.pointer;
    init_inline_(block, count);
    release_block_(block);
}

template <class Char, class Traits>
void string_base<Char, Traits>::unshare_without_(size_type pos, size_type count) {
    check_writable_();
    Char* shared = area_.pointer;
    const size_type length = length_ - count;
    Char* text = area_.characters;
    if (length > inline_capacity) {
        text = allocate_block_(length);
        area_.pointer = text;
    }
    capacity_ = std::max(length, inline_capacity);
    Traits::copy(text, shared, pos);
    Traits::copy(text + pos, shared + pos + count, length - pos);
    set_length_(text, length);
    release_block_(shared);
}

template <class Char, class Traits>
void string_base<Char, Traits>::move_(size_type pos, size_type count) {
    if (is_inline_() || owns_block_()) {
        open_gap_(pos, count, 0);
    } else {
        unshare_without_(pos, count);
    }
}

template <class Char, class Traits>
Char* string_base<Char, Traits>::open_gap_(size_type pos, size_type removed, size_type added) {
    const size_type length = added > removed ? length_plus_(added) - removed : length_ - (removed - added);
    Char* text = grow_(length);
    Traits::move(text + pos + added, text + pos + removed, length_ - pos - removed);
    set_length_(text, length);
    return text + pos;
}

template <class Char, class Traits>
void string_base<Char, Traits>::assign_(const string_base& other) {
    const bool is_long = other.length_ > inline_capacity;
    const bool same_allocator = allocator_ == other.allocator_;
    if (is_read_only()) {
        if (!is_long || !same_allocator || !other.is_read_only()) {
            throw_read_only_();
        }
        refer_to_text_of_(other);
        return;
    }
    if (this == &other) {
        return;
    }
    if (is_long && (!same_allocator || other.is_read_only())) {
        assign_(other, 0, other.length_);
        return;
    }
    Char* old_block = is_inline_() ? nullptr : area_.pointer;
    init_(other);
    if (old_block != nullptr) {
        release_block_(old_block);
    }
}

template <class Char, class Traits>
void string_base<Char, Traits>::assign_(const string_base& other, size_type pos, size_type count) {
    count = other.clamp_(pos, count);
    if (count == 0) {
        trim_(0);
    } else if (this == &other) {
        trim_(pos + count);
        move_(0, pos);
    } else {
        Char* text = grow_(count);
        Traits::copy(text, other.data() + pos, count);
        set_length_(text, count);
    }
}

template <class Char, class Traits>
void string_base<Char, Traits>::append_(size_type count, Char c) {
    if (count != 0) {
        Traits::assign(open_gap_(length_, 0, count), count, c);
    }
}

template <class Char, class Traits>
void string_base<Char, Traits>::replace_(size_type pos, size_type count, size_type source, size_type source_count) {
    count = clamp_(pos, count);
    source_count = clamp_(source, source_count);
    if (source_count <= count) {
        // The source is read before closing the gap can overwrite it.
        Char* text = grow_(length_);
        Traits::move(text + pos, text + source, source_count);
        open_gap_(pos + source_count, count - source_count, 0);
        return;
    }
    // Opening the gap shifts whatever part of the source lies after the replaced characters.
    Char* text = open_gap_(pos, count, source_count) - pos;
    const size_type unmoved = source < pos + count ? std::min(pos + count - source, source_count) : 0;
    Traits::move(text + pos, text + source, unmoved);
    if (unmoved < source_count) {
        const size_type shift = source_count - count;
        Traits::copy(text + pos + unmoved, text + source + unmoved + shift, source_count - unmoved);
    }
}

template <class Char, class Traits>
void string_base<Char, Traits>::replace_(size_type pos, size_type count, const Char* source, size_type source_count) {
    Traits::copy(open_gap_(pos, clamp_(pos, count), source_count), source, source_count);
}

template <class Char, class Traits>
void string_base<Char, Traits>::exchange_(string_base& other) noexcept {
    std::swap(area_, other.area_);
    std::swap(capacity_, other.capacity_);
    std::swap(length_, other.length_);
}

template <class Char, class Traits>
void string_base<Char, Traits>::throw_read_only_() const {
    impl::StringRvalueException<sizeof(Char) == 1>::template doThrow<Char>(__LINE__, data());
}

template <class Char, class Traits>
void string_base<Char, Traits>::throw_out_of_range_(size_type pos) const {
    throwOutOfRange(source_file, __LINE__, static_cast<std::int64_t>(pos), 0, static_cast<std::int64_t>(length_));
}

template <class Char, class Traits>
void string_base<Char, Traits>::throw_underflow_() {
    tThrow(underflow_error(source_file, __LINE__, "zemt::string integer underflow"));
}

template <class Char, class Traits>
void string_base<Char, Traits>::throw_overflow_() {
    tThrow(overflow_error(source_file, __LINE__, "zemt::string integer overflow"));
}

template class string_base<char>;
template class string_base<wchar_t>;

}  // namespace zemtc
