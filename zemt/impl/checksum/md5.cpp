#include "zemt/impl/checksum/md5.hpp"

#include <algorithm>
#include <bit>

#include "zemt/string.hpp"

namespace zemtc {

static_assert(std::endian::native == std::endian::little, "length and digest are taken as they lie in memory");

void MD5::putblock(const void* bytes, std::size_t size) noexcept {
    const auto* next = static_cast<const unsigned char*>(bytes);
    const std::size_t waiting = count_ % sizeof(block_);
    count_ += size;
    if (waiting != 0) {
        const std::size_t taken = std::min(size, sizeof(block_) - waiting);
        std::copy_n(next, taken, block_ + waiting);
        if (waiting + taken < sizeof(block_)) {
            return;
        }
        zemt_md5_compress(state_, block_, 1);
        next += taken;
        size -= taken;
    }
    const std::size_t rest = size % sizeof(block_);
    zemt_md5_compress(state_, next, size / sizeof(block_));
    std::copy_n(next + (size - rest), rest, block_);
}

MD5::digest_type MD5::finalize() noexcept {
    static constexpr unsigned char padding[sizeof(block_)] = {0x80};
    const std::uint64_t bits = count_ * 8;
    putblock(padding, sizeof(block_) - (count_ + sizeof(bits)) % sizeof(block_));
    putblock(&bits, sizeof(bits));
    return std::bit_cast<digest_type>(state_);
}

void MD5::checkSumHex(const void* bytes, std::size_t size, basic_string<char>& text) {
    static constexpr char digits[] = "0123456789abcdef";
    MD5 md5;
    md5.putblock(bytes, size);
    char hex[2 * ZEMT_MD5_DIGEST_SIZE];
    char* next = hex;
    for (const unsigned char byte : md5.finalize()) {
        *next++ = digits[byte >> 4];
        *next++ = digits[byte & 0x0F];
    }
    text.assign(hex, sizeof(hex));
}

}  // namespace zemtc
