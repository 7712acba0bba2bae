#include "zemt/ios.hpp"

#include <utility>

#include "zemt/ctype.hpp"
#include "zemt/locale.hpp"
#include "zemt/num_get.hpp"
#include "zemt/num_put.hpp"

namespace zemtc {
namespace {

template <class Facet>
const Facet* findFacet(const locale& source) {
    return static_cast<const Facet*>(source.getFacet_(Facet::id));
}

}  // namespace

template <class Char, class Traits>
void basic_ios<Char, Traits>::init(streambuf_type* buffer, iostate exceptionMask) {
    init_();
    cache_locale_(locale());
    exception_mask_ = exceptionMask;
    tie_ = nullptr;
    fill_ = 0;
    fill_set_ = false;
    buffer_ = buffer;
    state_ = buffer != nullptr ? goodbit : badbit;
    if (buffer == nullptr && exceptionMask != goodbit) {
        throwIOSFailure(impl::iosSourceName, 645, "zemt::basic_ios<Char,Traits>::init invalid buffer");
    }
}

template <class Char, class Traits>
basic_streambuf<Char, Traits>* basic_ios<Char, Traits>::rdbuf(streambuf_type* buffer) {
    streambuf_type* const previous = std::exchange(buffer_, buffer);
    clear();
    return previous;
}

template <class Char, class Traits>
basic_ios<Char, Traits>& basic_ios<Char, Traits>::copyfmt(const basic_ios& source) {
    if (&source == this) {
        return *this;
    }
    if (source.word_count() > inline_word_count) {
        WordAllocator block(source.word_count());
        exceptions(source.exception_mask_);
        copy_words_(source, block.release());
    } else {
        exceptions(source.exception_mask_);
        copy_words_(source, nullptr);
    }
    flags_ = source.flags_;
    width_ = source.width_;
    precision_ = source.precision_;
    tie_ = source.tie_;
    // Whether the fill counts as set stays this stream's own affair.
    fill_ = source.fill_set_ ? source.fill_ : Char(' ');
    cache_locale_(locale());
    return *this;
}

template <class Char, class Traits>
void basic_ios<Char, Traits>::swap_(basic_ios& other) noexcept {
    if (&other == this) {
        return;
    }
    swap_format_(other);
    std::swap(tie_, other.tie_);
    std::swap(fill_, other.fill_);
    std::swap(fill_set_, other.fill_set_);
    std::swap(ctype_, other.ctype_);
    std::swap(num_put_, other.num_put_);
    std::swap(num_get_, other.num_get_);
}

template <class Char, class Traits>
void basic_ios<Char, Traits>::cache_locale_(const locale& source) {
    ctype_ = findFacet<ctype_type>(source);
    num_put_ = findFacet<num_put_type>(source);
    num_get_ = findFacet<num_get_type>(source);
}

template <class Char, class Traits>
basic_ios<Char, Traits>::stream_guard::stream_guard(basic_ios& stream, iostate exceptionMask)
    : stream_(stream),
      fill_(stream.fill()),
      width_(stream.width_),
      precision_(stream.precision_),
      flags_(stream.flags_),
      exception_mask_(stream.exception_mask_) {
    stream.exceptions(exceptionMask);
}

template <class Char, class Traits>
basic_ios<Char, Traits>::stream_guard::~stream_guard() {
    stream_.fill_ = fill_;
    stream_.fill_set_ = true;
    stream_.width_ = width_;
    stream_.precision_ = precision_;
    stream_.flags_ = flags_;
    stream_.exception_mask_ = exception_mask_;
}

template <class Char, class Traits>
basic_ios<Char, Traits>::exception_switch::exception_switch(basic_ios& stream, iostate bits) noexcept
    : stream_(stream), exception_mask_(std::exchange(stream.exception_mask_, bits)) {
    if (stream.buffer_ != nullptr) {
        stream.state_ = bits;
    }
}

template <class Char, class Traits>
basic_ios<Char, Traits>::exception_switch::~exception_switch() {
    stream_.exception_mask_ |= exception_mask_;
    if (stream_.buffer_ != nullptr) {
        stream_.state_ |= exception_mask_;
    }
}

template <class Char, class Traits>
basic_ios<Char, Traits>::WordAllocator::WordAllocator(int count) : block_(allocate_words_(count)) {
    if (block_ == nullptr) {
        throwIOSFailure(impl::iosSourceName, 106, "WordAllocator: zemt::ios_base::grow_words_ allocation failed");
    }
}

template <class Char, class Traits>
basic_ios<Char, Traits>::WordAllocator::~WordAllocator() {
    if (block_ != nullptr) {
        deallocate_words_(block_);
    }
}

template class basic_ios<char>;
template class basic_ios<wchar_t>;

}  // namespace zemtc
