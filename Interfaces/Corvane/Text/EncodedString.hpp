// The text type of the client library: owned bytes that know their encoding.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/Text/CharEncoding.hpp"
#include "include/Corvane.h"
#include "interfaces-common/MemoryBuffer.hpp"
#include "zemt/iosfwd.hpp"
#include "zemt/string_fwd.hpp"

namespace Corvane {

/// A text in one of the seven encodings, always followed by a terminator of that encoding, or the null value, which
/// reads as the empty text. Lengths are bytes unless they are called characters.
///
/// A `secure` string wipes its memory before it lets go of it, and is not shown in traces. A `strict` string throws
/// `support::UC::invalid_character_encoding` on malformed input, where any other keeps the text before it.
///
/// Used by one thread at a time. To share a constant string between threads, call `strlen` first: it fills a cache.
class EncodedString {
public:
    using Encoding = Corvane_StringEncodingType::Encoding;

    /// In place of a length: the text ends at its terminator.
    static constexpr long long ZERO_TERMINATED = -3;
    /// What `byteLengthInEncoding` returns when it can't tell.
    static constexpr long long UNKNOWN_LENGTH = -4;
    static constexpr std::size_t MAX_BYTE_LENGTH = 0x3FFFFFFF;

    /// The null value, in ASCII or in `encoding`. Allocates nothing.
    explicit EncodedString(zemtc::allocator& allocator, bool secure = false, bool strict = false) noexcept
        : EncodedString(Encoding::Ascii, allocator, secure, strict) {}
    EncodedString(Encoding encoding, zemtc::allocator& allocator, bool secure = false, bool strict = false) noexcept
        : m_buffer(allocator, secure), m_encoding(encoding), m_strict(strict) {}

    /// As by `set`; a `basic_string` is taken as ASCII.
    EncodedString(const char* text, Encoding encoding, zemtc::allocator& allocator, bool secure = false,
                  bool strict = false)
        : EncodedString(text, ZERO_TERMINATED, encoding, allocator, secure, strict) {}
    EncodedString(const char* text, long long length, Encoding encoding, zemtc::allocator& allocator,
                  bool secure = false, bool strict = false);
    EncodedString(const zemtc::string& text, zemtc::allocator& allocator, bool secure = false, bool strict = false);

    /// A copy has memory of its own, and the bytes, encoding and flags of its source.
    EncodedString(const EncodedString& source, zemtc::allocator& allocator);
    EncodedString(const EncodedString& source) : EncodedString(source, source.getAllocator()) {}
    /// Leaves the source null.
    EncodedString(EncodedString&& source) noexcept;

    /// Takes over text and encoding, keeps its allocator, and becomes secure if the source is.
    EncodedString& operator=(const EncodedString& source);

    /// The terminated text; never null.
    const char* buffer() const noexcept { return m_buffer.size() != 0 ? m_buffer.data() : EMPTY_TEXT; }
    /// Without the terminator.
    std::size_t byteLength() const noexcept { return m_byteLength; }
    std::size_t capacity() const noexcept { return m_buffer.size(); }
    Encoding encoding() const noexcept { return m_encoding; }
    bool isNull() const noexcept { return m_isNull; }
    bool isEmpty() const noexcept { return m_byteLength == 0; }
    bool isSecure() const noexcept { return m_buffer.isSecure(); }
    zemtc::allocator& getAllocator() const noexcept { return m_buffer.getAllocator(); }

    /// Replaces text and encoding; a null `text` makes the string null. The text ends at its first zero character even
    /// within `length`, and a last character that `length` cuts is dropped. Throws `zemtc::invalid_argument` above
    /// `MAX_BYTE_LENGTH`. A failure leaves the string as it was.
    void set(const char* text, long long length, Encoding encoding);

    /// Makes the string null, in its own or in another encoding. Keeps the memory.
    void clear() noexcept { clear(m_encoding); }
    void clear(Encoding encoding) noexcept;

    /// Makes the capacity at least `size` bytes. A null string becomes the empty one.
    void expand(long long size);

    /// Appends a text, converted to this string's encoding (in ASCII, characters above U+00FF become '?'); a pointer
    /// is read as `set` reads it. False, with nothing appended, when the text can't be converted.
    bool append(const EncodedString& other);
    bool append(const char* text, Encoding encoding, long long length);

    /// The number of characters. A surrogate pair is one in CESU-8, but two in UCS-2.
    long long strlen() const noexcept;

    /// Bytes that suffice for the text in `encoding`, without a terminator. `UNKNOWN_LENGTH` from any encoding but
    /// ASCII to UCS-4, and from UCS-4 to UCS-2.
    long long byteLengthInEncoding(Encoding encoding) const;

    /// Copies the bytes and a terminator, and reports the encoding and the full length. CORVANE_DATA_TRUNC when they
    /// don't fit; the copy may then end in half a character.
    Corvane_Retcode copy(char* destination, Encoding& encoding, long long size, long long* length) const noexcept;

    /// Converts into a buffer of `size` bytes; `length` (optional) gets the length without the terminator. Returns
    /// CORVANE_NOT_OK when the text can't be converted, and CORVANE_DATA_TRUNC with the length needed when it doesn't
    /// fit. Cut output ends in a terminator even when none was asked for.
    Corvane_Retcode convert(char* destination, Encoding encoding, long long size, long long* length,
                            bool terminate) const;

    /// Converts into another string, or this one. In a different encoding, an empty text and a failure (false) leave
    /// the destination null.
    bool convert(EncodedString& destination, Encoding encoding) const;

    /// Converts into plain bytes; a failure leaves `destination` empty. Nobody wipes that copy: not for secrets.
    void convert(zemtc::string& destination, Encoding encoding) const;

    /// Orders by code points, across encodings: negative, 0 or positive. Comparing, and the tests for a prefix or a
    /// suffix, throw `support::UC::invalid_character_encoding` for UCS-4.
    static int compare(const EncodedString& left, const EncodedString& right);

    /// The same bytes in one encoding, the same code points in two. The null value equals the empty text.
    static bool equalTo(const EncodedString& left, const EncodedString& right);
    bool equalTo(const EncodedString& other) const { return equalTo(*this, other); }

    /// Made of the bytes 0x01 to 0x7F, so that ASCII text has the same hash in every encoding.
    std::uint32_t hashCode() const noexcept;

    /// Each byte of `prefix` or `suffix` is one character. Only the case of A to Z is ignored.
    bool startsWith(const char* prefix) const;
    bool endsWith(const char* suffix, bool ignoreCase = false) const;
    /// False for every encoding but ASCII.
    bool endsWithAsciiCaseInsensitive(const char* suffix) const {
        return m_encoding == Encoding::Ascii && endsWith(suffix, true);
    }

    /// For use as the key of a map or, with `Hash`, of a hash table.
    friend bool operator<(const EncodedString& left, const EncodedString& right) { return compare(left, right) < 0; }
    friend bool operator==(const EncodedString& left, const EncodedString& right) { return equalTo(left, right); }
    struct Hash {
        std::size_t operator()(const EncodedString& text) const noexcept { return text.hashCode(); }
    };

private:
    /// The empty text in every encoding.
    alignas(4) static constexpr char EMPTY_TEXT[4] = {};

    support::UC::StringInfo measure(const char* text, long long length, Encoding encoding) const;
    bool owns(const char* text) const noexcept;
    void reserve(std::size_t size);
    void terminate() noexcept;
    void assignBytes(const char* text, const support::UC::StringInfo& info, Encoding encoding);
    void assignText(const EncodedString& other);
    bool appendBytes(const char* text, std::size_t bytes, std::size_t characters, Encoding encoding);

    InterfacesCommon::MemoryBuffer m_buffer;  ///< Empty, or at least the text and its terminator.
    std::size_t m_byteLength = 0;
    Encoding m_encoding;
    mutable std::size_t m_characterCount = 0;  ///< 0 until counted.
    bool m_isNull = true;
    bool m_strict;
};

/// Writes the text as UTF-8, or "***" for a secure string.
zemtc::ostream& operator<<(zemtc::ostream& stream, const EncodedString& text);

/// Writes the encoding's name, such as "UCS2 (BE)".
zemtc::ostream& operator<<(zemtc::ostream& stream, Corvane_StringEncodingType::Encoding encoding);

}  // namespace Corvane
