#include "Interfaces/Corvane/Text/EncodedString.hpp"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>
#include <utility>

#include "Interfaces/Corvane/Text/Cesu8Iterator.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace Corvane {
namespace {

using namespace support::UC;
namespace unicode = zemtc::UC::impl;

constexpr const char* SOURCE_FILE = "Interfaces/Corvane/impl/EncodedString";

/// Appending grows the buffer in powers of two between these sizes, and to the exact size beyond.
constexpr std::size_t SMALLEST_CAPACITY = 32;
constexpr std::size_t LARGEST_ROUNDED_CAPACITY = 131072;

/// No conversion makes a text longer than ASCII to UCS-4 does.
constexpr std::size_t LARGEST_EXPANSION = 4;

bool isUcs2(char_encoding encoding) noexcept {
    return encoding == UCS2 || encoding == UCS2Swapped;
}
bool isUcs4(char_encoding encoding) noexcept {
    return encoding == UCS4 || encoding == UCS4Swapped;
}
bool isKnown(char_encoding encoding) noexcept {
    return (encoding >= Ascii && encoding <= CESU8) || isUcs4(encoding);
}

void report(long long* out, long long value) noexcept {
    if (out != nullptr) {
        *out = value;
    }
}

/// As `visitCharacters`, for the operations that don't take UCS-4.
template <class Visitor>
auto visitComparable(const EncodedString& text, Visitor visit) {
    if (isUcs4(text.encoding()) || !isKnown(text.encoding())) {
        throwInvalidCharacterEncoding(SOURCE_FILE, __LINE__);
    }
    return visitCharacters(text.encoding(), text.buffer(), text.byteLength(), visit);
}

/// Reads one character for a length, which must not come out smaller than what the converters write. They pass a lone
/// surrogate in CESU-8 and go on, where the iterator would give up, and they may keep an overlong form as it is:
/// that reads as the least value which needs its bytes.
template <int N>
std::uint32_t readAsConverted(char_iterator<N>& at) noexcept {
    if constexpr (N == UTF8 || N == CESU8) {
        constexpr std::uint32_t LEAST_OF_LENGTH[] = {0, 0, 0x80, 0x800, 0x10000, 0x200000, 0x4000000};
        char_iterator<UTF8> plain(at.position(), at.limit());
        const std::uint32_t value = std::max(*plain, LEAST_OF_LENGTH[unicode::UTF8_element_size[*at.position()]]);
        const bool startsPair = N == CESU8 && unicode::isHighSurrogate(value) && *char_iterator<N>(at) != 0;
        if (!startsPair) {
            at = {(++plain).position(), at.limit()};
            return value;
        }
    }
    const std::uint32_t value = *at;
    ++at;
    return value;
}

template <class Length>
long long sumLengths(const EncodedString& text, Length lengthOf) {
    return visitCharacters(text.encoding(), text.buffer(), text.byteLength(), [&](auto at) {
        long long sum = 0;
        while (!at.atEnd()) {
            sum += lengthOf(readAsConverted(at));
        }
        return sum;
    });
}

constexpr std::uint32_t toLowerAscii(std::uint32_t c) noexcept {
    return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c;
}

/// Steps `at` over the characters of `bytes`; false at the first that differs or is missing.
template <int N>
bool skipMatching(char_iterator<N>& at, std::string_view bytes, bool ignoreCase) noexcept {
    for (const char byte : bytes) {
        const std::uint32_t wanted = static_cast<unsigned char>(byte);
        const std::uint32_t found = *at;  // 0 at the end, which matches no byte of a terminated text
        if (ignoreCase ? toLowerAscii(found) != toLowerAscii(wanted) : found != wanted) {
            return false;
        }
        ++at;
    }
    return true;
}

}  // namespace

EncodedString::EncodedString(const char* text, long long length, Encoding encoding, zemtc::allocator& allocator,
                             bool secure, bool strict)
    : EncodedString(encoding, allocator, secure, strict) {
    set(text, length, encoding);
}

EncodedString::EncodedString(const zemtc::string& text, zemtc::allocator& allocator, bool secure, bool strict)
    : EncodedString(text.c_str(), static_cast<long long>(text.size()), Ascii, allocator, secure, strict) {}

EncodedString::EncodedString(const EncodedString& source, zemtc::allocator& allocator)
    : EncodedString(source.m_encoding, allocator, source.isSecure(), source.m_strict) {
    *this = source;
}

EncodedString::EncodedString(EncodedString&& source) noexcept
    : EncodedString(source.m_encoding, source.getAllocator(), source.isSecure(), source.m_strict) {
    m_buffer.swap(source.m_buffer);
    std::swap(m_byteLength, source.m_byteLength);
    std::swap(m_characterCount, source.m_characterCount);
    std::swap(m_isNull, source.m_isNull);
}

EncodedString& EncodedString::operator=(const EncodedString& source) {
    if (this == &source) {
        return *this;
    }
    m_buffer.setSecure(isSecure() || source.isSecure());
    if (source.m_isNull) {
        clear(source.m_encoding);
    } else {
        assignText(source);
    }
    return *this;
}

// No new scan: it would cut the text at a lone surrogate or a zero character that a conversion has put there.
void EncodedString::assignText(const EncodedString& other) {
    assignBytes(other.buffer(), {.characters = other.m_characterCount, .bytes = other.m_byteLength}, other.m_encoding);
}

StringInfo EncodedString::measure(const char* text, long long length, Encoding encoding) const {
    const std::size_t limit =
        length == ZERO_TERMINATED ? support::UC::ZERO_TERMINATED : static_cast<std::size_t>(length);
    const StringInfo info = stringInfo(encoding, text, limit, true);
    if (info.corrupted && m_strict) {
        throwInvalidCharacterEncoding(SOURCE_FILE, __LINE__);
    }
    if (info.bytes > MAX_BYTE_LENGTH) {
        zemtc::tThrow(zemtc::invalid_argument(SOURCE_FILE, __LINE__));
    }
    return info;
}

bool EncodedString::owns(const char* text) const noexcept {
    return reinterpret_cast<std::uintptr_t>(text) - reinterpret_cast<std::uintptr_t>(m_buffer.data()) < m_buffer.size();
}

void EncodedString::terminate() noexcept {
    terminateString(m_encoding, m_buffer.data() + m_byteLength);
}

void EncodedString::set(const char* text, long long length, Encoding encoding) {
    const StringInfo info = measure(text, length, encoding);
    if (owns(text)) {
        EncodedString copy(getAllocator(), isSecure());
        copy.assignBytes(text, info, encoding);
        assignBytes(copy.buffer(), info, encoding);
    } else {
        assignBytes(text, info, encoding);
    }
}

void EncodedString::assignBytes(const char* text, const StringInfo& info, Encoding encoding) {
    m_buffer.resize(info.bytes + terminatorSize(encoding));
    m_buffer.clear();
    if (text != nullptr) {
        std::memcpy(m_buffer.data(), text, info.bytes);
    }
    m_encoding = encoding;
    m_byteLength = info.bytes;
    m_characterCount = info.characters;
    m_isNull = text == nullptr;
    terminate();
}

void EncodedString::clear(Encoding encoding) noexcept {
    m_buffer.clear();
    m_encoding = encoding;
    m_byteLength = 0;
    m_characterCount = 0;
    m_isNull = true;
    if (m_buffer.size() >= terminatorSize(encoding)) {
        terminate();
    } else {
        m_buffer.freeBuffer();
    }
}

void EncodedString::expand(long long size) {
    reserve(static_cast<std::size_t>(std::max(size, 0LL)));
    m_isNull = false;
}

void EncodedString::reserve(std::size_t size) {
    if (size <= m_buffer.size()) {
        return;
    }
    if (size <= LARGEST_ROUNDED_CAPACITY) {
        try {
            m_buffer.resize(std::max(std::bit_ceil(size), SMALLEST_CAPACITY));
        } catch (const zemtc::bad_alloc&) {
            m_buffer.resize(std::max(size, terminatorSize(m_encoding)));
        }
    } else {
        m_buffer.resize(size);
    }
    terminate();
}

bool EncodedString::append(const EncodedString& other) {
    if (other.isEmpty()) {
        return true;
    }
    if (&other == this) {
        const EncodedString copy(other);
        return appendBytes(copy.buffer(), copy.m_byteLength, copy.m_characterCount, copy.m_encoding);
    }
    return appendBytes(other.buffer(), other.m_byteLength, other.m_characterCount, other.m_encoding);
}

bool EncodedString::append(const char* text, Encoding encoding, long long length) {
    if (owns(text)) {
        return append(EncodedString(text, length, encoding, getAllocator(), isSecure(), m_strict));
    }
    const StringInfo info = measure(text, length, encoding);
    return appendBytes(text, info.bytes, info.characters, encoding);
}

bool EncodedString::appendBytes(const char* text, std::size_t bytes, std::size_t characters, Encoding encoding) {
    if (bytes == 0) {
        return true;
    }
    const bool sameEncoding = encoding == m_encoding;
    const std::size_t room = sameEncoding ? bytes : LARGEST_EXPANSION * bytes;
    reserve(m_byteLength + room + terminatorSize(m_encoding));

    char* const end = m_buffer.data() + m_byteLength;
    std::size_t added = bytes;
    if (sameEncoding) {
        std::memcpy(end, text, bytes);
    } else if (convertString(m_encoding, end, room, &added, false, encoding, text, bytes, nullptr) != success) {
        terminate();
        return false;
    }
    const bool countsKnown = sameEncoding && m_characterCount != 0 && characters != 0;
    m_characterCount = countsKnown ? m_characterCount + characters : 0;
    m_byteLength += added;
    m_isNull = false;
    terminate();
    return true;
}

long long EncodedString::strlen() const noexcept {
    if (m_characterCount == 0 && m_byteLength != 0) {
        if (m_encoding == UTF8) {
            m_characterCount = countCharacters<UTF8>(buffer(), m_byteLength);
        } else if (m_encoding == CESU8) {
            m_characterCount = countCharacters<CESU8>(buffer(), m_byteLength);
        } else {
            const std::size_t unit = terminatorSize(m_encoding);
            m_characterCount = (m_byteLength + unit - 1) / unit;
        }
    }
    return static_cast<long long>(m_characterCount);
}

long long EncodedString::byteLengthInEncoding(Encoding encoding) const {
    const auto ownLength = static_cast<long long>(m_byteLength);
    if (encoding == m_encoding || (isUcs2(encoding) && isUcs2(m_encoding))) {
        return ownLength;
    }
    if (!isKnown(m_encoding)) {
        return UNKNOWN_LENGTH;
    }
    switch (encoding) {
    case Ascii: return strlen();
    case UTF8: return sumLengths(*this, [](std::uint32_t c) { return unicode::utf8Length(c); });
    case CESU8: return sumLengths(*this, [](std::uint32_t c) { return cesu8_character_length(c); });
    case UCS2:
    case UCS2Swapped:
        if (isUcs4(m_encoding)) {
            return UNKNOWN_LENGTH;
        }
        return sumLengths(*this, [](std::uint32_t c) { return c < unicode::first_supplementary ? 2 : 4; });
    case UCS4:
    case UCS4Swapped: return m_encoding == Ascii ? 4 * ownLength : UNKNOWN_LENGTH;
    }
    return UNKNOWN_LENGTH;
}

Corvane_Retcode EncodedString::copy(char* destination, Encoding& encoding, long long size,
                                    long long* length) const noexcept {
    const auto terminator = static_cast<long long>(terminatorSize(m_encoding));
    report(length, static_cast<long long>(m_byteLength));
    if (size < terminator) {
        return CORVANE_DATA_TRUNC;
    }
    const std::size_t count = std::min(m_byteLength, static_cast<std::size_t>(size - terminator));
    std::memcpy(destination, buffer(), count);
    terminateString(m_encoding, destination + count);
    encoding = m_encoding;
    return count == m_byteLength ? CORVANE_OK : CORVANE_DATA_TRUNC;
}

Corvane_Retcode EncodedString::convert(char* destination, Encoding encoding, long long size, long long* length,
                                       bool terminate) const {
    const std::size_t terminator = terminatorSize(encoding);
    const auto room = static_cast<std::size_t>(std::max(size, 0LL));
    if (terminate && room < terminator) {
        report(length, byteLengthInEncoding(encoding));
        return CORVANE_DATA_TRUNC;
    }
    if (encoding == m_encoding) {
        if (terminate || size < static_cast<long long>(m_byteLength)) {
            return copy(destination, encoding, size, length);
        }
        std::copy_n(buffer(), m_byteLength, destination);
        report(length, static_cast<long long>(m_byteLength));
        return CORVANE_OK;
    }

    std::size_t written = 0;
    switch (
        convertString(encoding, destination, room, &written, terminate, m_encoding, buffer(), m_byteLength, nullptr)) {
    case success: report(length, static_cast<long long>(terminate ? written - terminator : written)); return CORVANE_OK;
    case target_exhausted:
        std::fill(destination + (room - std::min(room, terminator)), destination + room, '\0');
        report(length, byteLengthInEncoding(encoding));
        return CORVANE_DATA_TRUNC;
    default: return CORVANE_NOT_OK;
    }
}

bool EncodedString::convert(EncodedString& destination, Encoding encoding) const {
    if (&destination == this) {
        const EncodedString copy(*this);
        return copy.convert(destination, encoding);
    }
    if (encoding == m_encoding) {
        if (destination.m_strict) {
            destination.measure(buffer(), static_cast<long long>(m_byteLength), encoding);  // refuses malformed text
        }
        destination.assignText(*this);
        return true;
    }
    destination.clear(encoding);
    return destination.append(*this);
}

void EncodedString::convert(zemtc::string& destination, Encoding encoding) const {
    if (encoding == m_encoding) {
        destination.assign(buffer(), m_byteLength);
        return;
    }
    EncodedString converted(encoding, getAllocator(), isSecure(), m_strict);
    converted.append(*this);
    destination.assign(converted.buffer(), converted.m_byteLength);
}

int EncodedString::compare(const EncodedString& left, const EncodedString& right) {
    if (left.m_encoding == Ascii && right.m_encoding == Ascii) {
        return std::strcmp(left.buffer(), right.buffer());
    }
    if (left.m_encoding == right.m_encoding && equalTo(left, right)) {  // as when a map has found its key
        return 0;
    }
    return visitComparable(left, [&](auto l) {
        return visitComparable(right, [&](auto r) {
            for (; !l.atEnd() && !r.atEnd(); ++l, ++r) {
                const std::uint32_t fromLeft = *l;
                const std::uint32_t fromRight = *r;
                if (fromLeft != fromRight) {
                    return fromLeft < fromRight ? -1 : 1;
                }
            }
            return int{r.atEnd()} - int{l.atEnd()};
        });
    });
}

bool EncodedString::equalTo(const EncodedString& left, const EncodedString& right) {
    if (left.m_encoding == right.m_encoding) {
        return std::string_view(left.buffer(), left.m_byteLength) ==
               std::string_view(right.buffer(), right.m_byteLength);
    }
    return left.strlen() == right.strlen() && compare(left, right) == 0;
}

std::uint32_t EncodedString::hashCode() const noexcept {
    std::uint32_t hash = 0;
    for (const char c : std::string_view(buffer(), m_byteLength)) {
        if (const auto byte = static_cast<unsigned char>(c); byte != 0 && byte < 0x80) {
            hash = hash * 31 + byte;
        }
    }
    return hash;
}

bool EncodedString::startsWith(const char* prefix) const {
    return visitComparable(*this, [&](auto at) { return skipMatching(at, prefix, false); });
}

bool EncodedString::endsWith(const char* suffix, bool ignoreCase) const {
    const std::string_view wanted(suffix);
    return visitComparable(*this, [&](auto at) {
        const long long skipped = strlen() - static_cast<long long>(wanted.size());
        if (skipped < 0) {
            return false;
        }
        std::advance(at, skipped);
        return skipMatching(at, wanted, ignoreCase) && at.atEnd();
    });
}

}  // namespace Corvane
