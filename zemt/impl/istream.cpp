#include "zemt/istream.hpp"

#include <algorithm>
#include <limits>

#include "zemt/ctype.hpp"
#include "zemt/impl/failure_guard.hpp"
#include "zemt/locale.hpp"
#include "zemt/num_get.hpp"
#include "zemt/streambuf_iterator.hpp"
#include "zemt/string.hpp"

namespace zemtc {
namespace {

using Access = impl::StreambufAccess;

constexpr streamsize unlimited = std::numeric_limits<streamsize>::max();

/// What follows the characters that `transfer` took; it is still unread.
enum class Next { EndOfInput, Boundary, OtherCharacter };

/// Takes up to `limit` characters from `buffer`, stopping before a boundary, and looks at what follows.
///
/// `findBoundary(run, length)` returns the number of characters before the first boundary in a run, and
/// `take(run, length)` receives what is read. Runs are as long as the get area allows; a buffer without one gives
/// its characters one by one.
template <class Char, class Traits, class FindBoundary, class Take>
Next transfer(basic_streambuf<Char, Traits>& buffer, streamsize limit, FindBoundary findBoundary, Take take) {
    while (true) {
        const auto next = buffer.sgetc();
        if (next == Traits::eof()) {
            return Next::EndOfInput;
        }
        if (const streamsize length = std::min(Access::available(buffer), limit); length >= 2) {
            const Char* const run = Access::gptr(buffer);
            const streamsize taken = findBoundary(run, length);
            take(run, taken);
            Access::gbump(buffer, taken);
            if (taken < length) {
                return Next::Boundary;
            }
            limit -= taken;
            continue;
        }
        const Char c = Traits::to_char_type(next);
        if (findBoundary(&c, 1) == 0) {
            return Next::Boundary;
        }
        if (limit < 1) {
            return Next::OtherCharacter;
        }
        take(&c, 1);
        --limit;
        if (buffer.sbumpc() == Traits::eof()) {
            return Next::EndOfInput;
        }
    }
}

template <class Traits, class Char>
auto delimitedBy(Char delimiter) {
    return [delimiter](const Char* run, streamsize length) -> streamsize {
        const Char* const found = Traits::find(run, static_cast<std::size_t>(length), delimiter);
        return found != nullptr ? found - run : length;
    };
}

ios_base::iostate eofbitIf(bool condition) noexcept {
    return condition ? ios_base::eofbit : ios_base::goodbit;
}

ios_base::iostate failbitIf(bool condition) noexcept {
    return condition ? ios_base::failbit : ios_base::goodbit;
}

/// Hands the next word, of at most `limit` characters, to `take` and resets the width. Returns the state bits.
template <class Take>
ios_base::iostate readWord(istream& stream, streamsize limit, Take take) {
    const auto& classes = use_facet<ctype<char>>(locale());
    const auto findSpace = [&](const char* run, streamsize length) -> streamsize {
        return classes.scan_is(ctype_base::space, run, run + length) - run;
    };
    stream.width(0);
    return impl::tryGuarded(
        stream, [&] { return eofbitIf(transfer(*stream.rdbuf(), limit, findSpace, take) == Next::EndOfInput); });
}

}  // namespace

template <class Char, class Traits>
basic_istream<Char, Traits>::basic_istream() {
    this->init(nullptr);
}

template <class Char, class Traits>
basic_istream<Char, Traits>::basic_istream(streambuf_type* buffer, ios_base::iostate exceptionMask) {
    this->init(buffer, exceptionMask);
}

template <class Char, class Traits>
basic_istream<Char, Traits>::~basic_istream() = default;

template <class Char, class Traits>
bool basic_istream<Char, Traits>::sentry(bool noskipws) {
    if (this->tie() != nullptr && this->good()) {
        this->tie()->flush();
    }
    if (!this->good()) {
        this->setstate(ios_base::failbit);
        return false;
    }
    if (noskipws || (this->flags() & ios_base::skipws) == 0 || skip_white_space_()) {
        return true;
    }
    this->setstate(ios_base::eofbit | ios_base::failbit);
    return false;
}

template <class Char, class Traits>
bool basic_istream<Char, Traits>::skip_white_space_() {
    const ctype<Char>& classes = impl::checkFacet(this->cached_ctype());
    streambuf_type& buffer = *this->rdbuf();
    for (int_type c = buffer.sgetc(); c != Traits::eof(); c = buffer.snextc()) {
        if (!classes.is(ctype_base::space, Traits::to_char_type(c))) {
            return true;
        }
    }
    return false;
}

template <class Char, class Traits>
[[gnu::flatten]] basic_istream<Char, Traits>& basic_istream<Char, Traits>::getline(Char* line, streamsize size,
                                                                                   Char delimiter) {
    gcount_ = 0;
    streamsize stored = 0;
    ios_base::iostate bits = ios_base::goodbit;
    if (sentry(true)) {
        const auto store = [&](const Char* run, streamsize length) {
            Traits::copy(line + stored, run, static_cast<std::size_t>(length));
            stored += length;
            gcount_ = stored;
        };
        bits = impl::tryGuarded(*this, [&] {
            streambuf_type& buffer = *this->rdbuf();
            const Next next = transfer(buffer, size > 0 ? size - 1 : 0, delimitedBy<Traits>(delimiter), store);
            if (next == Next::Boundary) {
                ++gcount_;
                buffer.stossc();
            }
            return eofbitIf(next == Next::EndOfInput) | failbitIf(next == Next::OtherCharacter);
        });
    }
    if (size > 0) {
        line[stored] = Char();
    }
    impl::addState(*this, bits | failbitIf(gcount_ == 0));
    return *this;
}

template <class Char, class Traits>
basic_istream<Char, Traits>& basic_istream<Char, Traits>::ignore(streamsize count) {
    return ignore(count, Traits::eof());
}

template <class Char, class Traits>
basic_istream<Char, Traits>& basic_istream<Char, Traits>::ignore(streamsize count, int_type delimiter) {
    if (count <= 0) {
        return *this;
    }
    gcount_ = 0;
    if (!sentry(true)) {
        return *this;
    }
    impl::runGuarded(*this, [&] {
        streambuf_type& buffer = *this->rdbuf();
        if (count == 1 && delimiter == Traits::eof()) {
            // No look at what follows, so this never waits for more input than it skips.
            gcount_ = buffer.sbumpc() == Traits::eof() ? 0 : 1;
            return eofbitIf(gcount_ == 0);
        }
        // A value such as -23 is no character, although its low bits are one.
        const Char character = Traits::to_char_type(delimiter);
        const bool isCharacter = delimiter != Traits::eof() && Traits::to_int_type(character) == delimiter;
        const auto findDelimiter = [&](const Char* run, streamsize length) {
            return isCharacter ? delimitedBy<Traits>(character)(run, length) : length;
        };
        const auto tally = [&](const Char* /*run*/, streamsize length) {
            gcount_ += std::min(length, unlimited - gcount_);
        };
        Next next = transfer(buffer, count, findDelimiter, tally);
        while (next == Next::OtherCharacter && count == unlimited) {
            next = transfer(buffer, count, findDelimiter, tally);
        }
        if (next == Next::Boundary && (gcount_ < count || count == unlimited)) {
            tally(&character, 1);
            buffer.stossc();
        }
        return eofbitIf(next == Next::EndOfInput);
    });
    return *this;
}

template <class Char, class Traits>
basic_istream<Char, Traits>& basic_istream<Char, Traits>::read(Char* destination, streamsize count) {
    gcount_ = 0;
    if (sentry(true)) {
        impl::runGuarded(*this, [&] {
            gcount_ = this->rdbuf()->sgetn(destination, count);
            return gcount_ == count ? ios_base::goodbit : ios_base::eofbit | ios_base::failbit;
        });
    }
    return *this;
}

template <class Char, class Traits>
template <class Value>
[[gnu::flatten]] void basic_istream<Char, Traits>::extract_number_(Value& value) {
    if (!sentry(false)) {
        return;
    }
    const auto& facet = impl::checkFacet(this->cached_num_get());
    impl::runGuarded(*this, [&] {
        using Iterator = istreambuf_iterator<Char, Traits>;
        ios_base::iostate bits = ios_base::goodbit;
        facet.get(Iterator(this->rdbuf()), Iterator(), *this, bits, value);
        return bits;
    });
}

template <class Char, class Traits>
basic_istream<Char, Traits>& basic_istream<Char, Traits>::operator>>(int& value) {
    long wide = 0;
    extract_number_(wide);
    if (this->fail()) {
        return *this;
    }
    if (wide < std::numeric_limits<int>::min() || wide > std::numeric_limits<int>::max()) {
        this->setstate(ios_base::failbit);
    } else {
        value = static_cast<int>(wide);
    }
    return *this;
}

template <class Char, class Traits>
basic_istream<Char, Traits>& basic_istream<Char, Traits>::operator>>(long& value) {
    extract_number_(value);
    return *this;
}

template <class Char, class Traits>
basic_istream<Char, Traits>& basic_istream<Char, Traits>::operator>>(unsigned long& value) {
    extract_number_(value);
    return *this;
}

template <class Char, class Traits>
basic_istream<Char, Traits>& basic_istream<Char, Traits>::operator>>(double& value) {
    extract_number_(value);
    return *this;
}

template <class Char, class Traits>
basic_iostream<Char, Traits>::basic_iostream() = default;

template <class Char, class Traits>
basic_iostream<Char, Traits>::basic_iostream(streambuf_type* buffer, ios_base::iostate exceptionMask)
    : basic_istream<Char, Traits>(buffer, exceptionMask), basic_ostream<Char, Traits>(buffer, exceptionMask) {}

template <class Char, class Traits>
basic_iostream<Char, Traits>::~basic_iostream() = default;

template <class Char, class Traits>
[[gnu::flatten]] basic_istream<Char, Traits>& getline(basic_istream<Char, Traits>& stream,
                                                      basic_string<Char, Traits>& line, Char delimiter) {
    if (!stream.sentry(true)) {
        return stream;
    }
    line.clear();
    bool delimiterRead = false;
    const ios_base::iostate bits = impl::tryGuarded(stream, [&] {
        const auto append = [&](const Char* run, streamsize length) {
            line.append(run, static_cast<std::size_t>(length));
        };
        const Next next = transfer(*stream.rdbuf(), unlimited, delimitedBy<Traits>(delimiter), append);
        if (next == Next::Boundary) {
            delimiterRead = true;
            stream.rdbuf()->stossc();
        }
        return eofbitIf(next == Next::EndOfInput) | failbitIf(next == Next::OtherCharacter);
    });
    impl::addState(stream, bits | failbitIf(line.empty() && !delimiterRead));
    return stream;
}

istream& impl::istreamGetWord(istream& stream, char* word, streamsize size) {
    if (!stream.sentry(false)) {
        return stream;
    }
    const streamsize limit = stream.width() > 0 ? std::min(stream.width(), size) : size;
    char* end = word;
    const ios_base::iostate bits =
        readWord(stream, limit - 1, [&](const char* run, streamsize length) { end = std::copy_n(run, length, end); });
    *end = '\0';
    addState(stream, bits | failbitIf(end == word));
    return stream;
}

istream& getstring(istream& stream, string& word) {
    if (!stream.sentry(false)) {
        return stream;
    }
    word.clear();
    const ios_base::iostate bits =
        readWord(stream, stream.width() > 0 ? stream.width() : unlimited,
                 [&](const char* run, streamsize length) { word.append(run, static_cast<std::size_t>(length)); });
    impl::addState(stream, bits | failbitIf(word.empty()));
    return stream;
}

template class basic_istream<char>;
template class basic_istream<wchar_t>;
template class basic_iostream<char>;
template class basic_iostream<wchar_t>;
template istream& getline(istream&, basic_string<char>&, char);
template wistream& getline(wistream&, basic_string<wchar_t>&, wchar_t);

}  // namespace zemtc
