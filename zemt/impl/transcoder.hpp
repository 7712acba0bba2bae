// The loop under all text converters. Characters below U+0080 are the same in every encoding, so the loop copies
// them in blocks and a converter only says what becomes of any other character.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "zemt/impl/code_unit.hpp"
#include "zemt/impl/transcoder_blocks.hpp"
#include "zemt/unicode.hpp"

namespace zemtc::UC::impl {

/// A conversion in progress. Each `put` writes one whole character and takes `consumed` bytes off the source, or
/// changes nothing and returns `target_exhausted`.
struct Transcoder {
    const std::uint8_t* source;
    const std::uint8_t* sourceEnd;
    std::uint8_t* target;
    std::uint8_t* targetEnd;

    std::size_t available() const noexcept { return static_cast<std::size_t>(sourceEnd - source); }
    std::size_t room() const noexcept { return static_cast<std::size_t>(targetEnd - target); }

    /// Converts from units `From` to units `To`. `step(Transcoder&)` gets each character that isn't ASCII, with at
    /// least one whole unit available; the first result other than `success` ends the conversion.
    template <class From, class To, class Step>
    [[gnu::flatten]] conversion_result run(Step step) noexcept {
        Transcoder at = *this;  // a local stays in registers; stores through `target` could change a member
        conversion_result result = success;
        while (result == success && at.available() >= From::size) {
            result = From::load(at.source) < 0x80 ? at.copyAsciiRun<From, To>() : step(at);
        }
        *this = at;
        return result == success && available() != 0 ? source_exhausted : result;
    }

    /// As `run`, from units of 16 bits to UTF-8 or back. `step` must turn a unit that is no surrogate into one
    /// sequence, or a well-formed sequence of up to three bytes into one unit: most of those go in blocks, and it
    /// doesn't see them.
    template <class From, class To, class Step>
    [[gnu::flatten]] conversion_result runInBlocks(Step step) noexcept {
        constexpr std::size_t blockBytes = block_units * From::size;
        Transcoder at = *this;
        conversion_result result = success;
        while (result == success && at.available() >= blockBytes + block_lookahead && at.room() >= 2 * blockBytes) {
            if (copyAsciiBlock<From, To>(at.source, at.target)) {
                at.advance(blockBytes, block_units * To::size);
            } else if (!at.convertBlocks<From, To>()) {
                for (const std::uint8_t* const end = at.source + blockBytes; result == success && at.source < end;) {
                    const std::uint32_t unit = From::load(at.source);
                    result = unit < 0x80 ? at.putUnit<To>(unit, From::size) : step(at);
                }
            }
        }
        *this = at;
        return result == success ? run<From, To>(step) : result;
    }

    /// Decodes the UTF-8 sequence at the source and returns what `use(value, length)` does.
    template <class Use>
    conversion_result readUtf8(Use use) noexcept {
        // The two common lengths get branches of their own, in which everything that follows knows the length.
        const std::uint8_t lead = *source;
        if ((lead & 0xE0) == 0xC0 && available() >= 2) {
            return use(decodeUtf8(source, 2), 2U);
        }
        if ((lead & 0xF0) == 0xE0 && available() >= 3) {
            return use(decodeUtf8(source, 3), 3U);
        }
        const unsigned length = UTF8_element_size[lead];
        if (length == 0) {
            return source_corrupted;
        }
        return length > available() ? source_exhausted : use(decodeUtf8(source, length), length);
    }

    template <class To>
    conversion_result putUnit(std::uint32_t value, std::size_t consumed) noexcept {
        if (room() < To::size) {
            return target_exhausted;
        }
        To::store(target, value);
        return advance(consumed, To::size);
    }

    /// One unit, a surrogate pair, or U+FFFD for what no pair can hold.
    template <class To>
    conversion_result putUtf16(std::uint32_t value, std::size_t consumed) noexcept {
        if (value < first_supplementary) {
            return putUnit<To>(value, consumed);
        }
        if (value > last_code_point) {
            return putUnit<To>(replacement_character, consumed);
        }
        if (room() < 2 * To::size) {
            return target_exhausted;
        }
        To::store(target, highSurrogateOf(value));
        To::store(target + To::size, lowSurrogateOf(value));
        return advance(consumed, 2 * To::size);
    }

    /// `value` is at least 0x80.
    conversion_result putUtf8(std::uint32_t value, std::size_t consumed) noexcept {
        if (value < 0x800) {
            return putSequence(value, 2, consumed);
        }
        if (value < first_supplementary) {
            return putSequence(value, 3, consumed);
        }
        return putSequence(value, utf8Length(value), consumed);
    }

    /// A surrogate pair as two sequences of three bytes.
    conversion_result putCesu8Pair(std::uint32_t value, std::size_t consumed) noexcept {
        if (room() < 6) {
            return target_exhausted;
        }
        encodeUtf8(highSurrogateOf(value), 3, target);
        encodeUtf8(lowSurrogateOf(value), 3, target + 3);
        return advance(consumed, 6);
    }

    conversion_result putBytes(const std::uint8_t* bytes, std::size_t count, std::size_t consumed) noexcept {
        if (room() < count) {
            return target_exhausted;
        }
        std::memcpy(target, bytes, count);
        return advance(consumed, count);
    }

private:
    conversion_result putSequence(std::uint32_t value, unsigned length, std::size_t consumed) noexcept {
        if (room() < length) {
            return target_exhausted;
        }
        encodeUtf8(value, length, target);
        return advance(consumed, length);
    }

    conversion_result advance(std::size_t consumed, std::size_t written) noexcept {
        source += consumed;
        target += written;
        return success;
    }

    /// False when the block at the source is declined.
    template <class From, class To>
    bool convertBlocks() noexcept {
        BlockProgress done;
        if constexpr (From::size == 1) {
            done = decodeUtf8Blocks<To>({source, sourceEnd}, {target, targetEnd});
        } else {
            done = encodeUtf8Blocks<From>({source, sourceEnd}, {target, targetEnd});
        }
        advance(done.consumed, done.written);
        return done.consumed != 0;
    }

    /// Copies the ASCII character at the source and those that follow it.
    template <class From, class To>
    conversion_result copyAsciiRun() noexcept {
        const std::size_t limit = std::min(available() / From::size, room() / To::size);
        if (limit == 0) {
            return target_exhausted;
        }
        std::size_t count = 0;
        while (limit - count >= block_units &&
               copyAsciiBlock<From, To>(source + count * From::size, target + count * To::size)) {
            count += block_units;
        }
        for (; count < limit; ++count) {
            const std::uint32_t value = From::load(source + count * From::size);
            if (value >= 0x80) {
                break;
            }
            To::store(target + count * To::size, value);
        }
        return advance(count * From::size, count * To::size);
    }
};

/// What becomes of a high surrogate that no low one follows.
enum class LoneHighSurrogate { encode, refuse };

template <class From, LoneHighSurrogate Lone>
conversion_result utf16ToUtf8(Transcoder& transcoder) noexcept {
    return transcoder.runInBlocks<From, Byte>([](Transcoder& at) {
        const std::uint32_t unit = From::load(at.source);
        if (!isHighSurrogate(unit)) {
            return at.putUtf8(unit, 2);
        }
        if (at.available() < 4) {
            return source_exhausted;
        }
        const std::uint32_t next = From::load(at.source + 2);
        if (isLowSurrogate(next)) {
            return at.putUtf8(joinSurrogates(unit, next), 4);
        }
        return Lone == LoneHighSurrogate::encode ? at.putUtf8(unit, 2) : source_corrupted;
    });
}

template <class To>
conversion_result utf8ToUtf16(Transcoder& transcoder) noexcept {
    return transcoder.runInBlocks<Byte, To>([](Transcoder& at) {
        return at.readUtf8([&](std::uint32_t value, unsigned length) { return at.putUtf16<To>(value, length); });
    });
}

/// Each unit by itself as one UTF-8 sequence: ISO 8859-1 to UTF-8, UCS-2 to CESU-8.
template <class From>
conversion_result unitsToUtf8(Transcoder& transcoder) noexcept {
    const auto step = [](Transcoder& at) { return at.putUtf8(From::load(at.source), From::size); };
    if constexpr (From::size == 2) {
        return transcoder.runInBlocks<From, Byte>(step);
    } else {
        return transcoder.run<From, Byte>(step);
    }
}

}  // namespace zemtc::UC::impl
