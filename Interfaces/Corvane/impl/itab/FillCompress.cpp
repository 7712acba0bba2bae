#include "Interfaces/Corvane/impl/itab/FillCompress.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/itab/RawGroups.hpp"
#include "protocol/Layout.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::loadLittleEndian;
using Communication::Protocol::storeLittleEndian;
using RawGroups::Cursor;

constexpr std::size_t WORD_SIZE = 4;
constexpr std::size_t MAX_REPEATS = 255;
constexpr std::uint32_t BLANK_BITS = 0x00200020;
constexpr unsigned MAX_CODE = 3;

/// By code, in our byte order and in the other.
constexpr std::uint32_t FILL_WORDS[2][MAX_CODE + 1] = {{0, 0x00000020, 0x00200000, 0x00200020},
                                                       {0, 0x20000000, 0x00002000, 0x20002000}};

constexpr unsigned char codeOf(std::uint32_t fillWord) noexcept {
    return static_cast<unsigned char>((fillWord >> 5 & 1) | (fillWord >> 20 & 2));
}

/// Returns the end of the words from `start` on that equal `word`, which the first one does.
const unsigned char* endOfRun(const unsigned char* start, const unsigned char* end, std::uint32_t word) noexcept {
    end = start + std::min(static_cast<std::size_t>(end - start), MAX_REPEATS * WORD_SIZE);
    const unsigned char* next = start + WORD_SIZE;
    const std::uint64_t pair = std::uint64_t{word} << 32 | word;
    for (; static_cast<std::size_t>(end - next) >= sizeof pair; next += sizeof pair) {
        if (const std::uint64_t difference = loadLittleEndian<std::uint64_t>(next) ^ pair; difference != 0) {
            return next + (static_cast<std::uint32_t>(difference) == 0 ? WORD_SIZE : 0);
        }
    }
    return next != end && loadLittleEndian<std::uint32_t>(next) == word ? end : next;
}

void fill(unsigned char* target, std::size_t length, std::uint32_t word) noexcept {
    for (std::size_t offset = 0; offset < length; offset += WORD_SIZE) {
        storeLittleEndian(target + offset, word);
    }
}

const char* expandFill(Cursor& cursor, bool otherByteOrder) noexcept {
    if (cursor.sourceLeft() < 2) {
        return "FD SrcExhaustBlankLen";
    }
    const std::size_t length = *cursor.take(1) * WORD_SIZE;
    const unsigned code = *cursor.take(1);
    if (length == 0 || code > MAX_CODE) {
        return length == 0 ? "FD SrcBlankLen" : "FD SrcBlankCode";
    }
    const std::uint32_t word = FILL_WORDS[otherByteOrder ? 1 : 0][code];
    if (length <= Cursor::BLOCK_SIZE && cursor.targetLeft() >= Cursor::BLOCK_SIZE) [[likely]] {
        fill(cursor.put(length), Cursor::BLOCK_SIZE, word);
    } else if (length <= cursor.targetLeft()) {
        fill(cursor.put(length), length, word);
    } else {
        return "FD DstExhaustBlank";
    }
    return nullptr;
}

/// The cursor's source ends before the tail.
const char* expand(Cursor& cursor, std::size_t tailLength, bool otherByteOrder) noexcept {
    while (cursor.sourceLeft() != 0) {
        const char* error = cursor.copyGroup<WORD_SIZE>({"FD SrcExhaustMaxInt", "FD DstExhaustMaxInt"},
                                                        {"FD SrcExhaustInt", "FD DstExhaustInt"});
        if (error == nullptr && cursor.sourceLeft() != 0) {
            error = expandFill(cursor, otherByteOrder);
        }
        if (error != nullptr) {
            return error;
        }
    }
    cursor.extendSource(tailLength);
    return cursor.copy(tailLength, {"FD SrcExhaustTail", "FD DstExhaustTail"});
}

}  // namespace

std::uint64_t FillCompress::compress(const void* source, std::uint64_t length, void* target) noexcept {
    const std::size_t tailLength = length % WORD_SIZE;
    const auto* next = static_cast<const unsigned char*>(source);
    const unsigned char* const end = next + (length - tailLength);
    auto* const start = static_cast<unsigned char*>(target);
    *start = static_cast<unsigned char>(tailLength);

    RawGroups::Writer<WORD_SIZE> group(start + 1);
    while (next != end) {
        const auto word = loadLittleEndian<std::uint32_t>(next);
        if ((word & ~BLANK_BITS) != 0) {
            group.add(next);
            next += WORD_SIZE;
            continue;
        }
        const unsigned char* const runEnd = endOfRun(next, end, word);
        unsigned char* const record = group.close();
        record[0] = static_cast<unsigned char>(static_cast<std::size_t>(runEnd - next) / WORD_SIZE);
        record[1] = codeOf(word);
        group = RawGroups::Writer<WORD_SIZE>(record + 2);
        next = runEnd;
    }
    return static_cast<std::uint64_t>(std::copy_n(end, tailLength, group.closeUnlessEmpty()) - start);
}

std::uint64_t FillCompress::decompress(const void* source, std::uint64_t length, void* target, std::uint64_t capacity,
                                       bool otherByteOrder, const char*& error) noexcept {
    const auto* const bytes = static_cast<const unsigned char*>(source);
    error = bytes == nullptr        ? "FD SrcNull"
            : length == 0           ? "FD SrcLen"
            : target == nullptr     ? "FD DstNull"
            : bytes[0] >= WORD_SIZE ? "FD SrcTailLen"
            : bytes[0] >= length    ? "FD SrcExhaustTail"
                                    : nullptr;
    if (error != nullptr) {
        return 0;
    }
    const std::size_t tailLength = bytes[0];
    Cursor cursor(bytes + 1, length - 1 - tailLength, target, capacity);
    error = expand(cursor, tailLength, otherByteOrder);
    return cursor.written();
}

}  // namespace Corvane
