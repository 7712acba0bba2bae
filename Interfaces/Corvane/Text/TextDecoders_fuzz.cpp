// Reads any bytes as text of each of the seven encodings, with every decoder of the character layer. All buffers have
// their exact size, so that the address sanitizer sees a step beyond them.
#include <algorithm>
#include <vector>

#include "Interfaces/Corvane/Text/Cesu8Iterator.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/Text/HostDataLength.hpp"
#include "Interfaces/Corvane/Text/TraceEncodedString.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "testing/require.hpp"
#include "zemt/allocator.hpp"
#include "zemt/sstream.hpp"

namespace {

using namespace support::UC;
using Corvane::EncodedString;
using Bytes = std::vector<char>;
using testing::require;

constexpr char_encoding ENCODINGS[] = {Ascii, UCS2, UCS2Swapped, UTF8, CESU8, UCS4, UCS4Swapped};

/// Nothing is written behind the output, and a smaller target gets the beginning of what a large one gets.
void convert(char_encoding from, const Bytes& text, char_encoding to) {
    Bytes whole(4 * text.size() + 1);
    std::size_t written = 0;
    std::size_t consumed = 0;
    const conversion_result result =
        convertString(to, whole.data(), whole.size(), &written, false, from, text.data(), text.size(), &consumed);
    require(result != target_exhausted && (result != success || consumed == text.size()));
    require(std::all_of(whole.data() + written, whole.data() + whole.size(), [](char byte) { return byte == 0; }));

    Bytes part(written / 2 + 1);
    std::size_t partWritten = 0;
    convertString(to, part.data(), part.size(), &partWritten, false, from, text.data(), text.size(), &consumed);
    require(consumed <= text.size() && partWritten <= written);
    require(std::equal(part.data(), part.data() + partWritten, whole.data()));
}

/// The scan ends at the same place whether a length or a terminator bounds it.
void scan(char_encoding encoding, const Bytes& text) {
    const StringInfo info = stringInfo(encoding, text.data(), text.size(), true);
    require(info.characters <= info.bytes && info.bytes <= text.size());
    require(stringInfo(encoding, text.data(), info.characters, false).bytes == info.bytes);

    const std::size_t unit = terminatorSize(encoding);
    Bytes terminated(text.size() / unit * unit + unit);
    std::copy_n(text.begin(), terminated.size() - unit, terminated.begin());
    require(stringInfo(encoding, terminated.data(), ZERO_TERMINATED, true).bytes == info.bytes);

    Bytes formatted(32);
    require(snprintf_unicode(UTF8, formatted.data(), formatted.size(), "%=9s", int{encoding}, terminated.data()) < 32);
}

void iterate(char_encoding encoding, const Bytes& text) {
    const auto length = visitCharacters(encoding, text.data(), text.size(), []<int N>(char_iterator<N> first) {
        const cesu8_iterator<N> bytes(first, first.end());
        return static_cast<std::size_t>(std::distance(bytes, bytes.end()));
    });
    if (terminatorSize(encoding) != 4 && encoding != CESU8) {
        require(length == cesu8ByteLength(encoding, text.data(), text.size()));
    }
    zemtc::ostringstream trace(zemtc::allocator::global_allocator());
    trace << Corvane::traceencodedstring{encoding, text.data(), std::ssize(text)};
}

/// The length that a string announces is enough to convert it.
void hold(char_encoding encoding, const Bytes& text) {
    const EncodedString string(text.data(), std::ssize(text), encoding, zemtc::allocator::global_allocator());
    require(terminatorSize(encoding) == 4 || EncodedString::compare(string, string) == 0);
    for (const char_encoding to : ENCODINGS) {
        if (const long long length = string.byteLengthInEncoding(to); length >= 0) {
            Bytes target(static_cast<std::size_t>(length) + terminatorSize(to));
            require(string.convert(target.data(), to, std::ssize(target), nullptr, true) != CORVANE_DATA_TRUNC);
        }
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const Bytes text(data, data + size);
    for (const char_encoding encoding : ENCODINGS) {
        for (const char_encoding to : ENCODINGS) {
            convert(encoding, text, to);
        }
        scan(encoding, text);
        iterate(encoding, text);
        hold(encoding, text);
    }
    for (const auto measure : {Corvane::Conversion::ucs2_datalength, Corvane::Conversion::ucs4_datalength}) {
        long long length = 0;
        require(size == 0 ||
                (measure(data, nullptr, std::ssize(text), length, true, true, true) && length <= std::ssize(text)));
    }
    return 0;
}
