#include "zemt/streambuf.hpp"

#include <algorithm>

#include "zemt/locale.hpp"

namespace zemtc {

template <class Char, class Traits>
locale basic_streambuf<Char, Traits>::getloc() const {
    return {};
}

template <class Char, class Traits>
basic_streambuf<Char, Traits>* basic_streambuf<Char, Traits>::setbuf(Char* /*array*/, streamsize /*size*/) {
    return this;
}

template <class Char, class Traits>
streampos basic_streambuf<Char, Traits>::seekoff(off_type /*offset*/, ios_base::seekdir /*from*/,
                                                 ios_base::openmode /*which*/) {
    return -1;
}

template <class Char, class Traits>
streampos basic_streambuf<Char, Traits>::seekpos(pos_type /*position*/, ios_base::openmode /*which*/) {
    return -1;
}

template <class Char, class Traits>
int basic_streambuf<Char, Traits>::sync() {
    return 0;
}

template <class Char, class Traits>
streamsize basic_streambuf<Char, Traits>::showmanyc() {
    return 0;
}

template <class Char, class Traits>
streamsize basic_streambuf<Char, Traits>::xsgetn(Char* destination, streamsize count) {
    streamsize done = 0;
    while (done < count) {
        if (gptr_ < egptr_) {
            const streamsize run = std::min<streamsize>(egptr_ - gptr_, count - done);
            Traits::copy(destination + done, gptr_, static_cast<std::size_t>(run));
            gptr_ += run;
            done += run;
        } else if (const int_type c = uflow(); c != Traits::eof()) {
            destination[done++] = Traits::to_char_type(c);
        } else {
            break;
        }
    }
    return done;
}

template <class Char, class Traits>
auto basic_streambuf<Char, Traits>::underflow() -> int_type {
    return Traits::eof();
}

template <class Char, class Traits>
auto basic_streambuf<Char, Traits>::uflow() -> int_type {
    return underflow() == Traits::eof() ? Traits::eof() : Traits::to_int_type(*gptr_++);
}

template <class Char, class Traits>
auto basic_streambuf<Char, Traits>::pbackfail(int_type /*c*/) -> int_type {
    return Traits::eof();
}

template <class Char, class Traits>
streamsize basic_streambuf<Char, Traits>::xsputn(const Char* source, streamsize count) {
    streamsize done = 0;
    while (done < count) {
        if (pptr_ < epptr_) {
            const streamsize run = std::min<streamsize>(epptr_ - pptr_, count - done);
            Traits::copy(pptr_, source + done, static_cast<std::size_t>(run));
            pptr_ += run;
            done += run;
        } else if (overflow(Traits::to_int_type(source[done])) != Traits::eof()) {
            ++done;
        } else {
            break;
        }
    }
    return done;
}

template <class Char, class Traits>
auto basic_streambuf<Char, Traits>::overflow(int_type /*c*/) -> int_type {
    return Traits::eof();
}

template class basic_streambuf<char>;
template class basic_streambuf<wchar_t>;

}  // namespace zemtc
