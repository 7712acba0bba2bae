#include "zemt/ostream.hpp"

#include "zemt/impl/failure_guard.hpp"
#include "zemt/num_put.hpp"
#include "zemt/streambuf_iterator.hpp"

namespace zemtc {
namespace {

template <class Char, class Traits>
bool writeFill(basic_streambuf<Char, Traits>& buffer, Char fill, streamsize count) {
    for (; count > 0; --count) {
        if (buffer.sputc(fill) == Traits::eof()) {
            return false;
        }
    }
    return true;
}

}  // namespace

template <class Char, class Traits>
basic_ostream<Char, Traits>::basic_ostream() {
    this->init(nullptr);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>::basic_ostream(streambuf_type* buffer, ios_base::iostate exceptionMask) {
    this->init(buffer, exceptionMask);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>::~basic_ostream() = default;

template <class Char, class Traits>
bool basic_ostream<Char, Traits>::sentry() {
    if (this->tie() != nullptr && this->good()) {
        this->tie()->flush();
    }
    if (this->good()) [[likely]] {
        return true;
    }
    this->setstate(ios_base::failbit);
    return false;
}

template <class Char, class Traits>
ios_base::iostate basic_ostream<Char, Traits>::sync_unit_() {
    const bool failed = (this->flags() & ios_base::unitbuf) != 0 && this->rdbuf()->pubsync() == -1;
    return failed ? ios_base::badbit : ios_base::goodbit;
}

template <class Char, class Traits>
void basic_ostream<Char, Traits>::unitsync() {
    if (this->rdbuf() != nullptr) {
        impl::addState(*this, sync_unit_());
    }
}

template <class Char, class Traits>
bool basic_ostream<Char, Traits>::do_write(const Char* text, streamsize count) {
    if (this->rdbuf() != nullptr && this->rdbuf()->sputn(text, count) == count) {
        return true;
    }
    this->setstate(ios_base::badbit);
    return false;
}

template <class Char, class Traits>
template <class Value>
[[gnu::flatten]] basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::insert_number_(Value value) {
    if (sentry()) {
        impl::runGuarded(*this, [&] {
            const num_put_type& facet = get_num_type();
            const ostreambuf_iterator<Char, Traits> start(this->rdbuf());
            return facet.put(start, *this, this->fill(), value).failed() ? ios_base::badbit : sync_unit_();
        });
    }
    return *this;
}

template <class Char, class Traits>
bool basic_ostream<Char, Traits>::shows_bits_() const noexcept {
    const ios_base::fmtflags base = this->flags() & ios_base::basefield;
    return base == ios_base::oct || base == ios_base::hex;
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(bool value) {
    return insert_number_(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(short value) {
    return insert_number_(shows_bits_() ? long{static_cast<unsigned short>(value)} : long{value});
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(int value) {
    return insert_number_(shows_bits_() ? static_cast<long>(static_cast<unsigned int>(value)) : long{value});
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(long value) {
    return insert_number_(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(long long value) {
    return insert_number_(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(unsigned short value) {
    return insert_number_<unsigned long>(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(unsigned int value) {
    return insert_number_<unsigned long>(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(unsigned long value) {
    return insert_number_(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(unsigned long long value) {
    return insert_number_(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(float value) {
    return insert_number_(static_cast<double>(value));
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(double value) {
    return insert_number_(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(long double value) {
    return insert_number_(value);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(const void* address) {
    return insert_number_(address);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::operator<<(streambuf_type* source) {
    if (source == nullptr) {
        this->setstate(ios_base::badbit);
    } else if (sentry()) {
        impl::runGuarded(*this, [&] {
            bool copied = false;
            for (auto c = source->sgetc(); c != Traits::eof(); c = source->snextc()) {
                if (this->rdbuf()->sputc(Traits::to_char_type(c)) == Traits::eof()) {
                    break;
                }
                copied = true;
            }
            return copied ? sync_unit_() : ios_base::failbit;
        });
    }
    return *this;
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::put_(Char c) {
    if (sentry()) {
        impl::runGuarded(*this,
                         [&] { return this->rdbuf()->sputc(c) == Traits::eof() ? ios_base::badbit : sync_unit_(); });
    }
    return *this;
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::write(const Char* text, streamsize count) {
    if (!store_directly_(text, count) && sentry()) {
        impl::runGuarded(*this,
                         [&] { return this->rdbuf()->sputn(text, count) != count ? ios_base::badbit : sync_unit_(); });
    }
    return *this;
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::insert(const Char* text, streamsize count) {
    return this->width() == 0 && store_directly_(text, count) ? *this : insert_padded_(text, count);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::insert_padded_(const Char* text, streamsize count) {
    if (!sentry()) {
        return *this;
    }
    impl::runGuarded(*this, [&] {
        streambuf_type& buffer = *this->rdbuf();
        const streamsize width = this->width(0);
        const streamsize padding = count >= 0 && width > count ? width - count : 0;
        const Char fill = padding > 0 ? this->fill() : Char();
        const streamsize before = (this->flags() & ios_base::adjustfield) == ios_base::left ? 0 : padding;
        const bool written = writeFill(buffer, fill, before) && buffer.sputn(text, count) == count &&
                             writeFill(buffer, fill, padding - before);
        return sync_unit_() | (written ? ios_base::goodbit : ios_base::badbit);
    });
    return *this;
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::flush() {
    if (streambuf_type* const buffer = this->rdbuf()) {
        impl::runGuarded(*this, [&] { return buffer->pubsync() == -1 ? ios_base::badbit : ios_base::goodbit; });
    }
    return *this;
}

template <class Char, class Traits>
streampos basic_ostream<Char, Traits>::tellp() {
    streampos position = -1;
    if (!this->fail()) {
        impl::runGuarded(*this, [&] {
            position = this->rdbuf()->pubseekoff(0, ios_base::cur, ios_base::out);
            return ios_base::goodbit;
        });
    }
    return position;
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::seekp(streampos position) {
    if (!this->fail()) {
        impl::runGuarded(*this, [&] {
            return this->rdbuf()->pubseekpos(position, ios_base::out) == -1 ? ios_base::failbit : ios_base::goodbit;
        });
    }
    return *this;
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& basic_ostream<Char, Traits>::seekp(streamoff offset, ios_base::seekdir from) {
    if (!this->fail()) {
        impl::runGuarded(*this, [&] {
            return this->rdbuf()->pubseekoff(offset, from, ios_base::out) == -1 ? ios_base::failbit : ios_base::goodbit;
        });
    }
    return *this;
}

template class basic_ostream<char>;
template class basic_ostream<wchar_t>;

}  // namespace zemtc
