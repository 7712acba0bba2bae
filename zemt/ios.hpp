// The virtual base of input and output streams: buffer, state rule, fill character, tie and cached facets.
#pragma once

#include "zemt/char_traits.hpp"
#include "zemt/ios_base.hpp"

namespace zemtc {
namespace impl {

/// Lets a `T` stand as a condition without becoming a number.
template <class T>
struct boolean_check {
    using type = void (boolean_check::*)() const;
    void prevent_comparison() const {}
};

}  // namespace impl

/// The state rule, which every change of the state obeys: a stream without a buffer is always bad, and a state that
/// shares a bit with the exception mask is stored and then throws `ios_base::failure`.
///
/// A stream has no locale. It keeps three facets of the locale that was global when it was initialised; a missing
/// one throws `null_pointer` when it is needed. Exists for `char` and `wchar_t`.
template <class Char, class Traits>
class basic_ios : public ios_base {
public:
    using char_type = Char;
    using traits_type = Traits;
    using int_type = typename Traits::int_type;
    using pos_type = streampos;
    using off_type = streamoff;
    using streambuf_type = basic_streambuf<Char, Traits>;
    using ostream_type = basic_ostream<Char, Traits>;
    using ctype_type = ctype<Char>;
    using num_put_type = num_put<Char, ostreambuf_iterator<Char, Traits>>;
    using num_get_type = num_get<Char, istreambuf_iterator<Char, Traits>>;

    class stream_guard;
    class exception_switch;
    class WordAllocator;

    /// `init` must follow before the stream is used.
    basic_ios() noexcept = default;
    explicit basic_ios(streambuf_type* buffer, iostate exceptionMask = goodbit) { init(buffer, exceptionMask); }

    /// Makes this a fresh stream over `buffer`, which it doesn't own. A null buffer gives a bad stream, or throws
    /// when the mask holds any bit.
    void init(streambuf_type* buffer, iostate exceptionMask = goodbit);

    iostate rdstate() const noexcept { return state_; }
    bool good() const noexcept { return state_ == goodbit; }
    bool eof() const noexcept { return (state_ & eofbit) != goodbit; }
    bool fail() const noexcept { return (state_ & (badbit | failbit)) != goodbit; }
    bool bad() const noexcept { return (state_ & badbit) != goodbit; }
    bool is_valid() const noexcept { return !fail(); }

    /// As a condition, a stream is `is_valid()`.
    operator typename impl::boolean_check<basic_ios>::type() const noexcept {  // NOLINT(google-explicit-constructor)
        return fail() ? nullptr : &impl::boolean_check<basic_ios>::prevent_comparison;
    }
    bool operator==(const basic_ios&) const = delete;

    void clear(iostate state = goodbit) {
        state_ = buffer_ != nullptr ? state : state | badbit;
        if ((state_ & exception_mask_) != goodbit) [[unlikely]] {
            throwIOSFailure(impl::iosSourceName, 212, "basic_ios::clear");
        }
    }
    void setstate(iostate bits) { clear(state_ | bits); }
    /// Adds `badbit` without throwing, and tells whether the mask asks for an exception.
    bool set_badbit() noexcept {
        state_ |= badbit;
        return (exception_mask_ & badbit) != goodbit;
    }

    iostate exceptions() const noexcept { return exception_mask_; }
    /// Sets the mask; throws at once when the present state meets it.
    void exceptions(iostate mask) {
        exception_mask_ = mask;
        clear(state_);
    }

    /// Sets the mask without holding it against the state, and returns the previous one.
    iostate replace_exceptions(iostate mask) noexcept { return replace_(exception_mask_, mask); }

    /// The stream that is flushed before each input and output operation of this one; not owned.
    ostream_type* tie() const noexcept { return tie_; }
    ostream_type* tie(ostream_type* stream) noexcept { return replace_(tie_, stream); }

    streambuf_type* rdbuf() const noexcept { return buffer_; }
    /// Replaces the buffer, clears the state and returns the previous buffer.
    streambuf_type* rdbuf(streambuf_type* buffer);

    /// The padding character; a space until it is set.
    Char fill() const {
        if (!fill_set_) {
            fill_ = widen(' ');
            fill_set_ = true;
        }
        return fill_;
    }
    Char fill(Char c) {
        const Char previous = fill();
        fill_ = c;
        return previous;
    }

    /// The byte of a character below 256, else `otherwise`.
    char narrow(Char c, char otherwise) const {
        impl::checkFacet(ctype_);
        return static_cast<std::uint32_t>(Traits::to_int_type(c)) < 256 ? static_cast<char>(c) : otherwise;
    }
    Char widen(char c) const {
        impl::checkFacet(ctype_);
        return static_cast<Char>(static_cast<unsigned char>(c));
    }

    /// Takes over mask, words, format, tie and fill of `source`, and the facets of the global locale. The mask comes
    /// first: when it meets this stream's state, the call throws and nothing else changes.
    basic_ios& copyfmt(const basic_ios& source);
    /// Exchanges everything but the states and the buffers.
    void swap_(basic_ios& other) noexcept;
    /// Keeps the facets of `source`, which must outlive their use; those of every locale do.
    void cache_locale_(const locale& source);

protected:
    const ctype_type* cached_ctype() const noexcept { return ctype_; }
    const num_put_type* cached_num_put() const noexcept { return num_put_; }
    const num_get_type* cached_num_get() const noexcept { return num_get_; }

private:
    ostream_type* tie_ = nullptr;
    mutable Char fill_ = 0;  ///< Meaningless until `fill_set_`.
    mutable bool fill_set_ = false;
    streambuf_type* buffer_ = nullptr;
    const ctype_type* ctype_ = nullptr;
    const num_put_type* num_put_ = nullptr;
    const num_get_type* num_get_ = nullptr;
};

/// Sets an exception mask for a scope; at its end fill, width, precision, flags and mask are as before. The restored
/// mask is not held against the state, so the destructor never throws.
template <class Char, class Traits>
class basic_ios<Char, Traits>::stream_guard {
public:
    explicit stream_guard(basic_ios& stream, iostate exceptionMask = goodbit);
    stream_guard(const stream_guard&) = delete;
    stream_guard& operator=(const stream_guard&) = delete;
    ~stream_guard();

private:
    basic_ios& stream_;
    Char fill_;
    streamsize width_;
    streamsize precision_;
    fmtflags flags_;
    iostate exception_mask_;
};

/// Makes `bits` the mask for a scope and adds the former mask to it at the end. On a stream with a buffer the state
/// undergoes the same two steps. Never throws.
template <class Char, class Traits>
class basic_ios<Char, Traits>::exception_switch {
public:
    exception_switch(basic_ios& stream, iostate bits) noexcept;
    exception_switch(const exception_switch&) = delete;
    exception_switch& operator=(const exception_switch&) = delete;
    ~exception_switch();

private:
    basic_ios& stream_;
    iostate exception_mask_;
};

/// Owns a block of user words until a stream takes it. Throws `ios_base::failure` when memory runs out.
template <class Char, class Traits>
class basic_ios<Char, Traits>::WordAllocator {
public:
    explicit WordAllocator(int count);
    WordAllocator(const WordAllocator&) = delete;
    WordAllocator& operator=(const WordAllocator&) = delete;
    ~WordAllocator();

    PIWords* release() noexcept { return replace_<PIWords*>(block_, nullptr); }

private:
    PIWords* block_;
};

extern template class basic_ios<char>;
extern template class basic_ios<wchar_t>;

}  // namespace zemtc
