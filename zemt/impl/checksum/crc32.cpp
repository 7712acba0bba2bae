#include "zemt/impl/checksum/crc32.hpp"

#include <algorithm>
#include <array>

#include "zemt/message_argument.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

/// A linear map of the register over GF(2): row i is the image of bit i.
using Operator = std::array<std::uint32_t, 32>;

std::uint32_t applyTo(const Operator& map, std::uint32_t bits) noexcept {
    std::uint32_t image = 0;
    for (std::size_t row = 0; bits != 0; ++row, bits >>= 1) {
        image ^= (bits & 1) != 0 ? map[row] : 0;
    }
    return image;
}

Operator squared(const Operator& map) noexcept {
    Operator square{};
    std::transform(map.begin(), map.end(), square.begin(), [&](std::uint32_t row) { return applyTo(map, row); });
    return square;
}

}  // namespace

std::uint32_t crc32(std::uint32_t crc, const char* text, std::size_t count) noexcept {
    static constexpr unsigned char filler[3] = {0xFF, 0xFF, 0xFF};
    return zemt_crc32c_update(zemt_crc32c_update(crc, text, count), filler, (4 - count % 4) % 4);
}

std::uint32_t crc32_u64(std::uint32_t crc, const std::uint64_t* first, const std::uint64_t* last, std::size_t take,
                        std::size_t skip, std::size_t offset) {
    if (const auto misalignment = static_cast<int>(reinterpret_cast<std::uintptr_t>(first) % 8); misalignment != 0) {
        tThrow(runtime_error("zemt/impl/checksum/crc32", __LINE__, zemt__ERR_ZEMT_BUF_UNALIGNED().value(),
                             "Invalid alignment $ALM$ (8 expected)")
               << message_argument("ALM", misalignment));
    }
    const auto words = static_cast<std::size_t>(last - first);
    if (take == 0 || take > words || skip > words - take) {
        return crc;
    }
    const std::size_t stride = take + skip;
    const std::size_t end = words - words % stride - skip;
    for (std::size_t start = offset; start < end; start += stride) {
        crc = crc32_u64(crc, first + start, first + std::min(start + take, words));
    }
    return crc;
}

std::uint32_t crc32_combine(std::uint32_t crc1, std::uint32_t crc2, std::uint64_t length2,
                            std::uint32_t polynomial) noexcept {
    if (length2 == 0) {
        return crc1;
    }
    Operator zeroBit{polynomial};
    for (std::size_t row = 1; row < zeroBit.size(); ++row) {
        zeroBit[row] = std::uint32_t{1} << (row - 1);
    }
    // Feeds `length2` zero bytes to the first register, a power of two at a time.
    Operator zeros = squared(squared(zeroBit));
    std::uint32_t shifted = ~crc1;
    for (; length2 != 0; length2 >>= 1) {
        zeros = squared(zeros);
        if ((length2 & 1) != 0) {
            shifted = applyTo(zeros, shifted);
        }
    }
    return shifted ^ crc2;
}

}  // namespace zemtc
