#include "Interfaces/Corvane/Text/Legacy/UcsRoutines.hpp"

#include <algorithm>
#include <cstring>

#include "Interfaces/Corvane/Text/Legacy/CaseMaps.hpp"
#include "Interfaces/Corvane/Text/Legacy/Transcode.hpp"

namespace support::legacy {
namespace {

using namespace zemtc::UC;
using namespace zemtc::UC::impl;

constexpr std::endian SWAPPED_ORDER = std::endian::native == std::endian::big ? std::endian::little : std::endian::big;

template <class Unit>
std::uint32_t unitAt(const void* text, std::size_t index) noexcept {
    return Unit::load(static_cast<const std::uint8_t*>(text) + index * Unit::size);
}

/// Units before the first zero unit, at most `limit`.
template <class Unit>
std::size_t unitsBeforeZero(const void* text, std::size_t limit) noexcept {
    std::size_t count = 0;
    while (count < limit && unitAt<Unit>(text, count) != 0) {
        ++count;
    }
    return count;
}

template <class Unit>
bool scan(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept {
    info = {};
    if (text != nullptr) {
        const bool countsBytes = lengthInBytes && length != UC::ZERO_TERMINATED;
        const std::size_t limit = countsBytes ? length / Unit::size : length;
        info.characters = unitsBeforeZero<Unit>(text, limit);
        info.bytes = info.characters * Unit::size;
        info.terminated = info.characters < limit;
        info.exhausted = countsBytes && length % Unit::size != 0;
    }
    return info.exhausted;
}

template <class Word>
void fillUnits(std::uint8_t*& position, std::size_t& room, std::size_t count, char character,
               std::endian order) noexcept {
    withUnit<Word>(order, [&]<class Unit>(Unit) {
        for (; count != 0 && room >= Unit::size; --count, position += Unit::size, room -= Unit::size) {
            Unit::store(position, static_cast<unsigned char>(character));
        }
    });
}

template <class Word>
std::size_t widenBytes(Target target, Source source, std::endian order, const tsp81_CodePage* codePage) noexcept {
    return withUnit<Word>(order, [&]<class Unit>(Unit) {
        if (codePage == nullptr) {
            const auto step = [](Transcoder& at) { return at.putUnit<Unit>(*at.source, 1); };
            return transcode<Byte, Unit>(target, source, step).consumed;
        }
        const std::size_t count = std::min(source.size(), target.size() / Unit::size);
        for (std::size_t i = 0; i < count; ++i) {
            Unit::store(target.data() + i * Unit::size, codePage->map[source[i]]);
        }
        return count;
    });
}

template <class From, class To>
Conversion resizeUnits(Target target, Source source) noexcept {
    Conversion done = transcode<From, To>(target, source, [](Transcoder& at) {
        const std::uint32_t value = From::load(at.source);
        const bool refused = value >= first_supplementary || value >> 8 == 0xD8;
        return refused && at.room() >= To::size ? source_corrupted : at.putUnit<To>(value, From::size);
    });
    if (done.result == ConversionResult::SourceCorrupted) {
        done.result = ConversionResult::SourceNotConvertible;
    }
    return done;
}

void toUpper(void* text, std::size_t length, std::endian order, bool keepQuoted) noexcept {
    withUnit<std::uint16_t>(order, [&]<class Unit>(Unit) {
        std::uint32_t openQuote = 0;
        for (std::size_t i = 0; i < length / Unit::size; ++i) {
            const auto unit = static_cast<std::uint16_t>(unitAt<Unit>(text, i));
            if (openQuote != 0) {
                openQuote = unit == openQuote ? 0 : openQuote;
            } else if (keepQuoted && (unit == '\'' || unit == '"')) {
                openQuote = unit;
            } else {
                Unit::store(static_cast<std::uint8_t*>(text) + i * Unit::size, mapCase(sp81UCS2UpperCaseMap, unit));
            }
        }
    });
}

}  // namespace

bool sp81UCS2StringInfo(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept {
    return scan<Native16>(text, length, lengthInBytes, info);
}

bool sp81UCS4StringInfo(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept {
    return scan<Native32>(text, length, lengthInBytes, info);
}

void sp81UCS2FillString(std::uint8_t*& position, std::size_t& room, std::size_t count, char character,
                        std::endian order) noexcept {
    fillUnits<std::uint16_t>(position, room, count, character, order);
}

void sp81UCS4FillString(std::uint8_t*& position, std::size_t& room, std::size_t count, char character,
                        std::endian order) noexcept {
    fillUnits<std::uint32_t>(position, room, count, character, order);
}

std::size_t sp81AnyASCIItoUCS2(Target target, Source source, std::endian order,
                               const tsp81_CodePage* codePage) noexcept {
    return widenBytes<std::uint16_t>(target, source, order, codePage);
}

std::size_t sp81AnyASCIItoUCS4(Target target, Source source, std::endian order,
                               const tsp81_CodePage* codePage) noexcept {
    return widenBytes<std::uint32_t>(target, source, order, codePage);
}

Conversion sp81UCS2toASCII(Target target, Source source, std::endian order) noexcept {
    return withUnit<std::uint16_t>(order, [&]<class Unit>(Unit) {
        return transcode<Unit, Byte>(target, source, [](Transcoder& at) {
            const std::uint32_t unit = Unit::load(at.source);
            const bool pair = isSurrogate(unit) && at.available() >= 4 && isSurrogate(Unit::load(at.source + 2));
            return at.putUnit<Byte>(unit <= 0xFF ? unit : '?', pair ? 4 : 2);
        });
    });
}

Conversion sp81AnyUCS2toASCII(Target target, Source source, std::endian order,
                              const tsp81_CodePage* codePage) noexcept {
    if (codePage == nullptr) {
        return sp81UCS2toASCII(target, source, order);
    }
    return withUnit<std::uint16_t>(order, [&]<class Unit>(Unit) {
        Conversion done;
        for (; source.size() - done.consumed >= Unit::size; done.consumed += Unit::size, ++done.written) {
            if (done.written == target.size()) {
                done.result = ConversionResult::TargetExhausted;
                break;
            }
            const auto unit = static_cast<std::uint16_t>(Unit::load(source.data() + done.consumed));
            if (!sp81IsUCS2MappedIntoCodePage(unit, *codePage, target[done.written])) {
                done.result = ConversionResult::SourceNotConvertible;
                break;
            }
        }
        return done;
    });
}

bool sp81IsUCS2MappedIntoCodePage(std::uint16_t unit, const tsp81_CodePage& codePage, std::uint8_t& byte) noexcept {
    const std::uint16_t* const found = std::find(std::begin(codePage.map), std::end(codePage.map), unit);
    if (found == std::end(codePage.map)) {
        return false;
    }
    byte = static_cast<std::uint8_t>(found - codePage.map);
    return true;
}

Conversion sp81UCS2toUCS4(Target target, Source source, std::endian order) noexcept {
    return order == std::endian::big ? resizeUnits<Big16, Big32>(target, source)
                                     : resizeUnits<Little16, Little32>(target, source);
}

Conversion sp81UCS4toUCS2(Target target, Source source, std::endian order) noexcept {
    return order == std::endian::big ? resizeUnits<Big32, Big16>(target, source)
                                     : resizeUnits<Little32, Little16>(target, source);
}

Conversion sp81UCS2Swap(Target target, Source source) noexcept {
    const std::size_t units = std::min(source.size(), target.size()) / 2;
    for (std::size_t i = 0; i < units; ++i) {
        Big16::store(target.data() + 2 * i, unitAt<Little16>(source.data(), i));
    }
    return {units < source.size() / 2 ? ConversionResult::TargetExhausted : ConversionResult::Ok, 2 * units, 2 * units};
}

std::size_t sp81UCS2strlen(const void* text) noexcept {
    return text != nullptr ? unitsBeforeZero<Native16>(text, UC::ZERO_TERMINATED) : 0;
}

void* sp81UCS2strcpy(void* destination, const void* source) noexcept {
    return std::memcpy(destination, source, (sp81UCS2strlen(source) + 1) * Native16::size);
}

void* sp81UCS2strncpy(void* destination, const void* source, std::size_t count) noexcept {
    const std::size_t copied = unitsBeforeZero<Native16>(source, count) * Native16::size;
    std::memcpy(destination, source, copied);
    std::memset(static_cast<char*>(destination) + copied, 0, count * Native16::size - copied);
    return destination;
}

void* sp81UCS2strcat(void* destination, const void* source) noexcept {
    sp81UCS2strcpy(static_cast<char*>(destination) + sp81UCS2strlen(destination) * Native16::size, source);
    return destination;
}

int sp81UCS2strcmp(const void* left, const void* right) noexcept {
    for (std::size_t i = 0;; ++i) {
        const auto fromLeft = static_cast<int>(unitAt<Native16>(left, i));
        const auto fromRight = static_cast<int>(unitAt<Native16>(right, i));
        if (fromLeft != fromRight || fromLeft == 0) {
            return fromLeft - fromRight;
        }
    }
}

const void* sp81UCS2strchr(const void* text, std::uint16_t unit) noexcept {
    for (const auto* at = static_cast<const std::uint8_t*>(text);; at += Native16::size) {
        if (Native16::load(at) == unit) {
            return at;
        }
        if (Native16::load(at) == 0) {
            return nullptr;
        }
    }
}

void sp81UCS2StringToupper(void* text, std::size_t length) noexcept {
    toUpper(text, length, std::endian::native, false);
}

void sp81UCS2SwappedStringToupper(void* text, std::size_t length) noexcept {
    toUpper(text, length, SWAPPED_ORDER, false);
}

void sp81AnyUCS2QuotedStringToupper(void* text, std::size_t length, std::endian order) noexcept {
    toUpper(text, length, order, true);
}

void sp81UCS2QuotesContainingStringToupper(void* text, std::size_t length) noexcept {
    sp81AnyUCS2QuotedStringToupper(text, length, std::endian::native);
}

void sp81UCS2QuotesContainingSwappedStringToupper(void* text, std::size_t length) noexcept {
    sp81AnyUCS2QuotedStringToupper(text, length, SWAPPED_ORDER);
}

}  // namespace support::legacy
