// The statement hash of `TraceFlags`. The client's encoded strings lie above this library, so the text is brought into
// CESU-8 here.

#include <limits>

#include "interfaces-common/TraceFlags.hpp"
#include "zemt/impl/checksum/md5.hpp"
#include "zemt/impl/code_unit.hpp"
#include "zemt/unicode.hpp"

namespace InterfacesCommon {
namespace {

namespace unicode = zemtc::UC::impl;
using Encodings = Corvane_StringEncodingType;

/// Reads the characters of a text; the halves of a surrogate pair count singly.
class CharacterReader {
public:
    CharacterReader(const char* text, long long length, Encodings::Encoding encoding)
        : m_next(reinterpret_cast<const std::uint8_t*>(text)),
          m_available(length < 0 ? std::numeric_limits<std::size_t>::max() : static_cast<std::size_t>(length)),
          m_encoding(encoding) {}

    /// 0 at the end of the text and for a malformed character.
    std::uint32_t read() {
        if (m_next == nullptr) {
            return 0;
        }
        switch (m_encoding) {
        case Encodings::Ascii: return readUnit<unicode::Byte>();
        case Encodings::UCS2: return readUnit<unicode::Big16>();
        case Encodings::UCS2Swapped: return readUnit<unicode::Little16>();
        case Encodings::UTF8:
        case Encodings::CESU8: return readSequence();
        case Encodings::UCS4: return readUnit<unicode::Big32>();
        case Encodings::UCS4Swapped: return readUnit<unicode::Little32>();
        }
        return 0;
    }

private:
    template <class Unit>
    std::uint32_t readUnit() {
        return m_available >= Unit::size ? Unit::load(take(Unit::size)) : 0;
    }

    std::uint32_t readSequence() {
        const unsigned length = m_available != 0 ? unicode::UTF8_element_size[*m_next] : 0;
        if (length == 0 || length > m_available) {
            return 0;
        }
        // One by one: a terminator is no continuation byte, and nothing behind it may be read.
        for (unsigned index = 1; index < length; ++index) {
            if (!unicode::isContinuation(m_next[index])) {
                return 0;
            }
        }
        return unicode::decodeUtf8(take(length), length);
    }

    const std::uint8_t* take(std::size_t bytes) {
        m_available -= bytes;
        m_next += bytes;
        return m_next - bytes;
    }

    const std::uint8_t* m_next;
    std::size_t m_available;
    Encodings::Encoding m_encoding;
};

void appendSequence(zemtc::string& text, std::uint32_t value) {
    std::array<std::uint8_t, 6> bytes{};
    const unsigned length = unicode::utf8Length(value);
    unicode::encodeUtf8(value, length, bytes.data());
    text.append(reinterpret_cast<const char*>(bytes.data()), length);
}

}  // namespace

void TraceFlags::calculateStatementHash(zemtc::string& out, const char* text, long long length,
                                        Encodings::Encoding encoding) {
    zemtc::string cesu8(zemtc::allocator::internal_global_allocator());
    CharacterReader reader(text, length, encoding);
    while (const std::uint32_t character = reader.read()) {
        if (character < unicode::first_supplementary) {
            appendSequence(cesu8, character);
        } else {
            appendSequence(cesu8, unicode::highSurrogateOf(character));
            appendSequence(cesu8, unicode::lowSurrogateOf(character));
        }
    }
    zemtc::MD5::checkSumHex(cesu8.data(), cesu8.size(), out);
}

}  // namespace InterfacesCommon
