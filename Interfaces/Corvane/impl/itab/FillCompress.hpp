#pragma once

#include <cstdint>

namespace Corvane {

/// The codec for rows and boxes. It counts the 32-bit words that consist of zeros and UCS-2 blanks.
///
///     stream = T (0 to 3), raw group, any number of (repeat count, code, raw group), the last T bytes of the input
///
/// The last raw group is left out when it is empty. Bit 0 of a code says that the word's first half is a blank, and
/// bit 1 that its second is.
class FillCompress {
public:
    /// The most that `compress` adds to `length`.
    static constexpr std::uint64_t maxGrowth(std::uint64_t length) noexcept { return length / 1016 + 2; }

    /// Returns the bytes written. The target must have room for `length` and its `maxGrowth`.
    static std::uint64_t compress(const void* source, std::uint64_t length, void* target) noexcept;

    /// Returns the bytes written, after a failure those before the failing step. `error` becomes null or a constant
    /// text. Touches nothing outside source and capacity, but may change the target's bytes after the result.
    static std::uint64_t decompress(const void* source, std::uint64_t length, void* target, std::uint64_t capacity,
                                    bool otherByteOrder, const char*& error) noexcept;
};

}  // namespace Corvane
