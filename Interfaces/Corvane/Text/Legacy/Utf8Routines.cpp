#include "Interfaces/Corvane/Text/Legacy/Utf8Routines.hpp"

#include <cstring>

#include "Interfaces/Corvane/Text/Legacy/Transcode.hpp"
#include "Interfaces/Corvane/Text/Legacy/UcsRoutines.hpp"

namespace support::legacy {
namespace {

using namespace zemtc::UC;
using namespace zemtc::UC::impl;

enum class Form { Utf8, Cesu8 };

constexpr unsigned PAIR_LENGTH = 6;

/// Whether two bytes begin a high surrogate.
bool startsHighSurrogate(const std::uint8_t* sequence) noexcept {
    return sequence[0] == 0xED && (sequence[1] & 0xF0) == 0xA0;
}

/// Whether `byte` may stand at `index` of a sequence, or of a surrogate pair.
bool mayFollow(std::uint8_t byte, unsigned index, bool inPair) noexcept {
    if (inPair && index == 3) {
        return byte == 0xED;
    }
    return inPair && index == 4 ? (byte & 0xF0) == 0xB0 : isContinuation(byte);
}

/// The length of the character at `sequence`, or 0 with the reason in `info`. Reads byte by byte, so that it stops at
/// a terminator even when `available` promises more.
template <Form Kind>
unsigned checkCharacter(const std::uint8_t* sequence, std::size_t available, UC::StringInfo& info) noexcept {
    unsigned length = UTF8_element_size[sequence[0]];
    info.corrupted = length == 0;
    bool inPair = false;
    for (unsigned i = 1; i < length; ++i) {
        if (i == available) {
            info.exhausted = true;
            return 0;
        }
        if (!mayFollow(sequence[i], i, inPair)) {
            info.corrupted = true;
            return 0;
        }
        if (Kind == Form::Cesu8 && i == 1 && startsHighSurrogate(sequence)) {
            inPair = true;
            length = PAIR_LENGTH;
        }
    }
    return length;
}

/// How many of `size` bytes are ASCII from the start, in whole words.
std::size_t asciiWords(const std::uint8_t* text, std::size_t size) noexcept {
    std::size_t count = 0;
    for (std::uint64_t word = 0; size - count >= sizeof(word); count += sizeof(word)) {
        std::memcpy(&word, text + count, sizeof(word));
        if ((word & 0x8080808080808080) != 0) {
            break;
        }
    }
    return count;
}

template <Form Kind>
bool scan(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& result) noexcept {
    result = {};
    if (text == nullptr) {
        return false;
    }
    const auto* const bytes = static_cast<const std::uint8_t*>(text);
    const bool countsCharacters = !lengthInBytes && length != UC::ZERO_TERMINATED;
    const std::size_t byteLimit = countsCharacters ? UC::ZERO_TERMINATED : length;
    // Words are read only from bytes that are known to be there.
    const std::size_t known = countsCharacters ? 0 : bytesBeforeZero(text, length);

    UC::StringInfo info;
    while ((countsCharacters ? info.characters : info.bytes) < length) {
        const std::uint8_t* const next = bytes + info.bytes;
        if (*next == 0) {
            info.terminated = true;
            break;
        }
        if (*next < 0x80) {
            const std::size_t run = 1 + (info.bytes < known ? asciiWords(next + 1, known - info.bytes - 1) : 0);
            info.bytes += run;
            info.characters += run;
            continue;
        }
        const unsigned size = checkCharacter<Kind>(next, byteLimit - info.bytes, info);
        if (size == 0) {
            break;
        }
        info.bytes += size;
        ++info.characters;
    }
    result = info;
    return info.exhausted || info.corrupted;
}

/// One character, ASCII too, to its byte.
template <Form Kind>
conversion_result putSingleByte(Transcoder& at, char replacement, std::size_t& replaced,
                                const tsp81_CodePage* codePage) noexcept {
    if (at.room() == 0) {
        return target_exhausted;
    }
    const std::uint8_t lead = *at.source;
    const bool pair = Kind == Form::Cesu8 && at.available() >= 2 && startsHighSurrogate(at.source);
    const unsigned length = pair ? PAIR_LENGTH : UTF8_element_size[lead];
    if (length == 0 || length > at.available()) {
        return source_corrupted;
    }
    if (codePage != nullptr) {
        std::uint8_t byte = 0;
        const std::uint32_t value = pair ? first_supplementary : decodeUtf8(at.source, length);
        if (value < first_supplementary &&
            sp81IsUCS2MappedIntoCodePage(static_cast<std::uint16_t>(value), *codePage, byte)) {
            return at.putUnit<Byte>(byte, length);
        }
    } else if (lead <= 0xC3) {
        const std::uint8_t leastLead = Kind == Form::Cesu8 ? 0xC1 : 0xC2;
        const bool sound = lead >= leastLead && isContinuation(at.source[1]);
        return sound ? at.putUnit<Byte>(decodeUtf8(at.source, 2), 2) : source_corrupted;
    }
    ++replaced;
    return at.putUnit<Byte>(static_cast<unsigned char>(replacement), length);
}

template <Form Kind>
Conversion toSingleBytes(Target target, Source source, char replacement, std::size_t& replaced,
                         const tsp81_CodePage* codePage) noexcept {
    replaced = 0;
    const auto step = [&](Transcoder& at) { return putSingleByte<Kind>(at, replacement, replaced, codePage); };
    if (codePage == nullptr) {
        return transcode<Byte, Byte>(target, source, step);
    }
    return transcode(target, source, [&](Transcoder& at) {
        conversion_result result = success;
        while (result == success && at.available() != 0) {
            result = step(at);
        }
        return result;
    });
}

/// As `Transcoder::readUtf8`, but a high surrogate of three bytes is joined with the low one that has to follow.
template <class Use>
conversion_result readCesu8(Transcoder& at, Use use) noexcept {
    return at.readUtf8([&](std::uint32_t value, unsigned length) {
        if (length != 3 || !isHighSurrogate(value)) {
            return use(value, length, false);
        }
        if (at.available() > 3 && UTF8_element_size[at.source[3]] != 3) {
            return source_corrupted;
        }
        if (at.available() < PAIR_LENGTH) {
            return source_exhausted;
        }
        const std::uint32_t low = decodeUtf8(at.source + 3, 3);
        return isLowSurrogate(low) ? use(joinSurrogates(value, low), PAIR_LENGTH, true) : source_corrupted;
    });
}

}  // namespace

std::size_t bytesBeforeZero(const void* text, std::size_t limit) noexcept {
    const auto* const characters = static_cast<const char*>(text);
    return limit > PTRDIFF_MAX ? std::strlen(characters) : strnlen(characters, limit);
}

bool sp83UTF8StringInfo(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept {
    return scan<Form::Utf8>(text, length, lengthInBytes, info);
}

bool sp83CESU8StringInfo(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept {
    return scan<Form::Cesu8>(text, length, lengthInBytes, info);
}

bool sp83UTF8StringComplete(const void* text, std::size_t length, std::size_t& completeLength) noexcept {
    const auto* const bytes = static_cast<const std::uint8_t*>(text);
    std::size_t behindLead = length;
    while (behindLead != 0 && isContinuation(bytes[behindLead - 1])) {
        --behindLead;
    }
    completeLength = 0;
    if (behindLead != 0) {
        const std::size_t lead = behindLead - 1;
        const std::size_t needed = UTF8_element_size[bytes[lead]];
        completeLength = length - lead < needed ? lead : lead + needed;
    }
    return completeLength != length;
}

bool sp83UTF8fromASCII(std::uint8_t*& position, std::size_t& room, const char* text, std::size_t length) noexcept {
    const Conversion done =
        sp83UTF8ConvertFromASCII({position, room}, {reinterpret_cast<const std::uint8_t*>(text), length});
    position += done.written;
    room -= done.written;
    return done.result != ConversionResult::Ok;
}

Conversion sp83UTF8ConvertFromASCII(Target target, Source source) noexcept {
    return transcode(target, source, unitsToUtf8<Byte>);
}

Conversion sp83UTF8toASCII(Target target, Source source, char replacement, std::size_t& replaced,
                           const tsp81_CodePage* codePage) noexcept {
    return toSingleBytes<Form::Utf8>(target, source, replacement, replaced, codePage);
}

Conversion sp83CESU8toASCII(Target target, Source source, char replacement, std::size_t& replaced,
                            const tsp81_CodePage* codePage) noexcept {
    return toSingleBytes<Form::Cesu8>(target, source, replacement, replaced, codePage);
}

Conversion sp83UTF8ConvertFromUCS2(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint16_t>(order, [&]<class Unit>(Unit) {
        return transcode(target, source, utf16ToUtf8<Unit, LoneHighSurrogate::refuse>);
    });
}

Conversion sp83CESU8ConvertFromUCS2(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint16_t>(order,
                                   [&]<class Unit>(Unit) { return transcode(target, source, unitsToUtf8<Unit>); });
}

Conversion sp83UTF8ConvertToUCS2(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint16_t>(order,
                                   [&]<class Unit>(Unit) { return transcode(target, source, utf8ToUtf16<Unit>); });
}

Conversion sp83CESU8ConvertToUCS2(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint16_t>(order, [&]<class Unit>(Unit) {
        const auto step = [](Transcoder& at) {
            return at.readUtf8([&](std::uint32_t value, unsigned length) {
                return at.putUnit<Unit>(value <= last_code_point ? value : replacement_character, length);
            });
        };
        return transcode(target, source, [&](Transcoder& all) { return all.runInBlocks<Byte, Unit>(step); });
    });
}

Conversion sp83UTF8ConvertFromUCS4(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint32_t>(order, [&]<class Unit>(Unit) {
        return transcode<Unit, Byte>(target, source, [](Transcoder& at) {
            const std::uint32_t value = Unit::load(at.source);
            return value < 0x7FFFFFFF ? at.putUtf8(value, Unit::size) : source_corrupted;
        });
    });
}

Conversion sp83CESU8ConvertFromUCS4(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint32_t>(order, [&]<class Unit>(Unit) {
        return transcode<Unit, Byte>(target, source, [](Transcoder& at) {
            const std::uint32_t value = Unit::load(at.source);
            return value < first_supplementary ? at.putUtf8(value, Unit::size) : at.putCesu8Pair(value, Unit::size);
        });
    });
}

Conversion sp83UTF8ConvertToUCS4(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint32_t>(order, [&]<class Unit>(Unit) {
        return transcode<Byte, Unit>(target, source, [](Transcoder& at) {
            return at.readUtf8([&](std::uint32_t value, unsigned length) {
                return isLowSurrogate(value) ? source_corrupted : at.putUnit<Unit>(value, length);
            });
        });
    });
}

Conversion sp83CESU8ConvertToUCS4(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint32_t>(order, [&]<class Unit>(Unit) {
        return transcode<Byte, Unit>(target, source, [](Transcoder& at) {
            return readCesu8(at, [&](std::uint32_t value, unsigned length, bool /*pair*/) {
                return isSurrogate(value) ? source_corrupted : at.putUnit<Unit>(value, length);
            });
        });
    });
}

Conversion sp83UTF8ConvertToCESU8(Target target, Source source) noexcept {
    if (target.empty()) {
        return {ConversionResult::TargetExhausted};
    }
    return transcode<Byte, Byte>(target, source, [](Transcoder& at) {
        return at.readUtf8([&](std::uint32_t value, unsigned length) {
            unsigned followingBits = 0;
            for (unsigned i = 1; i < length; ++i) {
                followingBits |= at.source[i];
            }
            if (length > 4 || (followingBits & 0x40) != 0) {
                return source_corrupted;
            }
            return length == 4 ? at.putCesu8Pair(value, length) : at.putBytes(at.source, length, length);
        });
    });
}

Conversion sp83CESU8ConvertToUTF8(Target target, Source source) noexcept {
    if (target.empty()) {
        return {ConversionResult::TargetExhausted};
    }
    return transcode<Byte, Byte>(target, source, [](Transcoder& at) {
        return readCesu8(at, [&](std::uint32_t value, unsigned length, bool pair) {
            if (pair) {
                return at.putUtf8(value, length);
            }
            return length > 3 ? source_corrupted : at.putBytes(at.source, length, length);
        });
    });
}

}  // namespace support::legacy
