#pragma once

#include <cstdint>

namespace Corvane {

/// The codec for strings. Runs of UCS-2 units below 0x80 lose their high bytes.
///
///     stream = raw group, any number of (length of 2 to 253, so many low bytes, raw group), the last unit
///
/// The last raw group is left out when it is empty, and the last unit when it is the second of a run. An odd last byte
/// of the input is ignored. The operations are used as those of `FillCompress`.
class UCS2Compress {
public:
    static constexpr std::uint64_t maxGrowth(std::uint64_t length) noexcept {
        return length > 2 ? length / 508 + 1 : 0;
    }

    static std::uint64_t compress(const void* source, std::uint64_t length, void* target) noexcept;

    static std::uint64_t decompress(const void* source, std::uint64_t length, void* target, std::uint64_t capacity,
                                    bool otherByteOrder, const char*& error) noexcept;
};

}  // namespace Corvane
