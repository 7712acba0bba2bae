// The transport under every stream. Include it to derive a buffer or to use one directly.
#pragma once

#include "zemt/char_traits.hpp"
#include "zemt/ios_base.hpp"

namespace zemtc {
namespace impl {
struct StreambufAccess;
}

/// A get area and a put area over memory that a derived class owns, refills and drains. A buffer that overrides
/// nothing is empty, unwritable and unseekable. Failures are results (end-of-file, a short count, the position -1);
/// exceptions of overrides pass through. No lock. Exists for `char` and `wchar_t`.
template <class Char, class Traits>
class basic_streambuf {
public:
    using char_type = Char;
    using traits_type = Traits;
    using int_type = typename Traits::int_type;
    using pos_type = streampos;
    using off_type = streamoff;

    basic_streambuf() noexcept = default;
    basic_streambuf(const basic_streambuf&) = delete;
    basic_streambuf& operator=(const basic_streambuf&) = delete;
    virtual ~basic_streambuf() = default;

    /// Ends the object's life without freeing its storage.
    void destroy_() noexcept { this->~basic_streambuf(); }

    /// The global locale: a buffer has none of its own.
    locale getloc() const;

    basic_streambuf* pubsetbuf(Char* array, streamsize size) { return setbuf(array, size); }
    pos_type pubseekoff(off_type offset, ios_base::seekdir from,
                        ios_base::openmode which = ios_base::in | ios_base::out) {
        return seekoff(offset, from, which);
    }
    pos_type pubseekpos(pos_type position, ios_base::openmode which = ios_base::in | ios_base::out) {
        return seekpos(position, which);
    }
    int pubsync() { return sync(); }

    /// How many characters are known to be readable.
    streamsize in_avail() { return gptr_ != egptr_ ? egptr_ - gptr_ : showmanyc(); }
    /// The next character, left unread.
    int_type sgetc() { return gptr_ < egptr_ ? Traits::to_int_type(*gptr_) : underflow(); }
    /// Reads the next character.
    int_type sbumpc() { return gptr_ < egptr_ ? Traits::to_int_type(*gptr_++) : uflow(); }
    /// Skips one character and looks at the one after it.
    int_type snextc() { return sbumpc() == Traits::eof() ? Traits::eof() : sgetc(); }
    /// Skips one character.
    void stossc() { sbumpc(); }
    streamsize sgetn(Char* destination, streamsize count) { return xsgetn(destination, count); }

    int_type sputbackc(Char c) {
        return eback_ < gptr_ && gptr_[-1] == c ? Traits::to_int_type(*--gptr_) : pbackfail(Traits::to_int_type(c));
    }
    int_type sungetc() { return eback_ < gptr_ ? Traits::to_int_type(*--gptr_) : pbackfail(Traits::eof()); }

    /// Writes one character. Any result but end-of-file is success.
    int_type sputc(Char c) {
        return pptr_ < epptr_ ? Traits::to_int_type(*pptr_++ = c) : overflow(Traits::to_int_type(c));
    }
    streamsize sputn(const Char* source, streamsize count) { return xsputn(source, count); }

protected:
    Char* eback() const noexcept { return eback_; }
    Char* gptr() const noexcept { return gptr_; }
    Char* egptr() const noexcept { return egptr_; }
    Char* pbase() const noexcept { return pbase_; }
    Char* pptr() const noexcept { return pptr_; }
    Char* epptr() const noexcept { return epptr_; }

    void gbump(streamsize count) noexcept { gptr_ += count; }
    void pbump(streamsize count) noexcept { pptr_ += count; }
    void setg(Char* first, Char* next, Char* last) noexcept {
        eback_ = first;
        gptr_ = next;
        egptr_ = last;
    }
    /// Sets the put area, with the put position at its start.
    void setp(Char* first, Char* last) noexcept {
        pbase_ = first;
        pptr_ = first;
        epptr_ = last;
    }

    // The same four under the names that the library's own buffers use.
    void gbump_(streamsize count) noexcept { gbump(count); }
    void pbump_(streamsize count) noexcept { pbump(count); }
    void setg_(Char* first, Char* next, Char* last) noexcept { setg(first, next, last); }
    void setp_(Char* first, Char* last) noexcept { setp(first, last); }

    virtual basic_streambuf* setbuf(Char* array, streamsize size);
    virtual pos_type seekoff(off_type offset, ios_base::seekdir from, ios_base::openmode which);
    virtual pos_type seekpos(pos_type position, ios_base::openmode which);
    /// Hands on what waits in the put area; -1 on failure.
    virtual int sync();
    virtual streamsize showmanyc();
    /// Copies from the get area and calls `uflow` whenever that is empty.
    virtual streamsize xsgetn(Char* destination, streamsize count);
    /// Refills the get area and returns its next character without reading it.
    virtual int_type underflow();
    /// `underflow`, and the character is read.
    virtual int_type uflow();
    /// Puts `c` back where the get area can't; end-of-file asks for a plain step back.
    virtual int_type pbackfail(int_type c);
    /// Copies into the put area and calls `overflow` whenever that is full. The streams don't call this for a text
    /// that fits, so a buffer that must see every text here keeps no put area.
    virtual streamsize xsputn(const Char* source, streamsize count);
    /// Makes room and writes `c`, unless that is end-of-file. Any result but end-of-file is success.
    virtual int_type overflow(int_type c);

private:
    friend struct impl::StreambufAccess;

    Char* eback_ = nullptr;
    Char* gptr_ = nullptr;
    Char* egptr_ = nullptr;
    Char* pbase_ = nullptr;
    Char* pptr_ = nullptr;
    Char* epptr_ = nullptr;
};

extern template class basic_streambuf<char>;
extern template class basic_streambuf<wchar_t>;

namespace impl {

/// Lets the library's streams and number facets work on whole runs of a buffer's areas.
struct StreambufAccess {
    template <class Char, class Traits>
    static const Char* gptr(const basic_streambuf<Char, Traits>& buffer) noexcept {
        return buffer.gptr_;
    }
    /// Characters left in the get area.
    template <class Char, class Traits>
    static streamsize available(const basic_streambuf<Char, Traits>& buffer) noexcept {
        return buffer.egptr_ - buffer.gptr_;
    }
    template <class Char, class Traits>
    static void gbump(basic_streambuf<Char, Traits>& buffer, streamsize count) noexcept {
        buffer.gptr_ += count;
    }

    template <class Char, class Traits>
    static Char* pptr(const basic_streambuf<Char, Traits>& buffer) noexcept {
        return buffer.pptr_;
    }
    /// Free places in the put area.
    template <class Char, class Traits>
    static streamsize room(const basic_streambuf<Char, Traits>& buffer) noexcept {
        return buffer.epptr_ - buffer.pptr_;
    }
    template <class Char, class Traits>
    static void pbump(basic_streambuf<Char, Traits>& buffer, streamsize count) noexcept {
        buffer.pptr_ += count;
    }
};

}  // namespace impl
}  // namespace zemtc
