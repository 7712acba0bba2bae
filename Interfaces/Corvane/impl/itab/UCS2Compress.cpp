#include "Interfaces/Corvane/impl/itab/UCS2Compress.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/itab/RawGroups.hpp"
#include "zemt/impl/transcoder_blocks.hpp"

namespace Corvane {
namespace {

using RawGroups::Cursor;
using zemtc::UC::impl::block_units;
using zemtc::UC::impl::Byte;
using zemtc::UC::impl::copyAsciiBlock;
using Unit = zemtc::UC::impl::Little16;

constexpr std::size_t UNIT_SIZE = 2;
constexpr std::size_t MIN_RUN = 2;
constexpr std::size_t MAX_RUN = 253;

bool isAscii(const unsigned char* unit) noexcept {
    return Unit::load(unit) < 0x80;
}

/// Copies the low bytes of the first units that are ASCII, at most `limit`, and returns their number.
std::size_t narrow(const unsigned char* units, std::size_t limit, unsigned char* target) noexcept {
    const auto copiesBlockAt = [&](std::size_t index) {
        return copyAsciiBlock<Unit, Byte>(units + index * UNIT_SIZE, target + index);
    };
    std::size_t count = 0;
    while (limit - count >= block_units && copiesBlockAt(count)) {
        count += block_units;
    }
    if (count != 0 && limit - count < block_units && copiesBlockAt(limit - block_units)) {
        return limit;  // the last block overlaps the one before it
    }
    for (; count < limit && isAscii(units + count * UNIT_SIZE); ++count) {
        target[count] = units[count * UNIT_SIZE];
    }
    return count;
}

/// A run from the server may hold bytes above 0x7F, which are widened like the others.
void widen(const unsigned char* bytes, std::size_t count, unsigned char* target) noexcept {
    const auto copiesBlockAt = [&](std::size_t index) {
        return copyAsciiBlock<Byte, Unit>(bytes + index, target + index * UNIT_SIZE);
    };
    std::size_t done = 0;
    while (count - done >= block_units && copiesBlockAt(done)) {
        done += block_units;
    }
    if (done != 0 && count - done < block_units && copiesBlockAt(count - block_units)) {
        return;
    }
    for (; done < count; ++done) {
        Unit::store(target + done * UNIT_SIZE, bytes[done]);
    }
}

/// The length byte is known to be there.
const char* expandRun(Cursor& cursor, bool otherByteOrder) noexcept {
    const std::size_t count = *cursor.take(1);
    if (count < MIN_RUN) {
        return "UD SrcCompressedLen";
    }
    if (const char* const error =
            cursor.check(count, count * UNIT_SIZE, {"UD SrcExhaustAscii", "UD DstExhaustAscii"})) {
        return error;
    }
    unsigned char* const units = cursor.put(count * UNIT_SIZE);
    widen(cursor.take(count), count, units);
    if (otherByteOrder) [[unlikely]] {
        // Such a producer has read the first pair with one load, and so has it the other way round.
        std::swap(units[0], units[UNIT_SIZE]);
        for (std::size_t index = 0; index < count; ++index) {
            std::swap(units[index * UNIT_SIZE], units[index * UNIT_SIZE + 1]);
        }
    }
    return nullptr;
}

const char* expand(Cursor& cursor, bool otherByteOrder) noexcept {
    while (cursor.sourceLeft() > UNIT_SIZE) {
        const char* error = cursor.copyGroup<UNIT_SIZE>({"UD SrcExhaustMaxUcs2", "UD DstExhaustMaxUcs2"},
                                                        {"UD SrcExhaustUcs2", "UD DstExhaustUcs2"});
        if (error == nullptr && cursor.sourceLeft() > UNIT_SIZE) {
            error = expandRun(cursor, otherByteOrder);
        }
        if (error != nullptr) {
            return error;
        }
    }
    return cursor.sourceLeft() != 0 ? cursor.copy(UNIT_SIZE, {"UD SrcExhaustUcs2Tail", "UD DstExhaustUcs2Tail"})
                                    : nullptr;
}

}  // namespace

std::uint64_t UCS2Compress::compress(const void* source, std::uint64_t length, void* target) noexcept {
    if (length < UNIT_SIZE) {
        return 0;
    }
    const auto* next = static_cast<const unsigned char*>(source);
    const unsigned char* const last = next + (length / UNIT_SIZE - 1) * UNIT_SIZE;
    auto* const start = static_cast<unsigned char*>(target);

    RawGroups::Writer<UNIT_SIZE> group(start);
    while (next < last) {
        if (!isAscii(next) || !isAscii(next + UNIT_SIZE)) {
            group.add(next);
            next += UNIT_SIZE;
            continue;
        }
        // A run takes the last unit only as its second.
        const std::size_t limit = std::clamp(static_cast<std::size_t>(last - next) / UNIT_SIZE, MIN_RUN, MAX_RUN);
        unsigned char* const run = group.close();
        run[1] = next[0];
        run[2] = next[UNIT_SIZE];
        const std::size_t count = MIN_RUN + narrow(next + MIN_RUN * UNIT_SIZE, limit - MIN_RUN, run + 1 + MIN_RUN);
        run[0] = static_cast<unsigned char>(count);
        group = RawGroups::Writer<UNIT_SIZE>(run + 1 + count);
        next += count * UNIT_SIZE;
    }
    return static_cast<std::uint64_t>(std::copy_n(last, next == last ? UNIT_SIZE : 0, group.closeUnlessEmpty()) -
                                      start);
}

std::uint64_t UCS2Compress::decompress(const void* source, std::uint64_t length, void* target, std::uint64_t capacity,
                                       bool otherByteOrder, const char*& error) noexcept {
    error = source == nullptr    ? "UD SrcNull"
            : length < UNIT_SIZE ? "UD SrcLen"
            : target == nullptr  ? "UD DstNull"
                                 : nullptr;
    if (error != nullptr) {
        return 0;
    }
    Cursor cursor(source, length, target, capacity);
    error = expand(cursor, otherByteOrder);
    return cursor.written();
}

}  // namespace Corvane
