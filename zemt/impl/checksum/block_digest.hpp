// The buffering and padding that MD5, SHA-1 and SHA-256 have in common.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "zemt/impl/byte_order.hpp"

namespace zemtc::impl {

/// A message on its way through a compression function that takes blocks of 64 bytes. `Order` is the byte order of
/// the length in the padding and of the words in the digest. A new object is all zero; its owner sets `state`.
template <std::size_t Words, void (*Compress)(std::uint32_t*, const void*, std::size_t), std::endian Order>
struct BlockDigest {
    static constexpr std::size_t block_size = 64;
    static constexpr std::size_t digest_size = Words * sizeof(std::uint32_t);

    void put(const void* bytes, std::size_t size) noexcept {
        const auto* next = static_cast<const unsigned char*>(bytes);
        const std::size_t waiting = count % block_size;
        count += size;
        if (waiting != 0) {
            const std::size_t taken = std::min(size, block_size - waiting);
            std::copy_n(next, taken, block + waiting);
            if (waiting + taken < block_size) {
                return;
            }
            Compress(state, block, 1);
            next += taken;
            size -= taken;
        }
        if (size >= block_size) {
            Compress(state, next, size / block_size);
        }
        const std::size_t rest = size % block_size;
        std::copy_n(next + (size - rest), rest, block);
    }

    /// Pads the message and writes the first `size` bytes of its digest, at most `digest_size`.
    void finish(void* digest, std::size_t size) noexcept {
        constexpr std::size_t lengthOffset = block_size - sizeof(count);
        std::size_t used = count % block_size;
        block[used++] = 0x80;
        if (used > lengthOffset) {
            std::fill(block + used, block + block_size, 0);
            Compress(state, block, 1);
            used = 0;
        }
        std::fill(block + used, block + lengthOffset, 0);
        store_(block + lengthOffset, count * 8);
        Compress(state, block, 1);

        for (std::size_t i = 0; i < Words; ++i) {
            store_(block + i * sizeof(*state), state[i]);
        }
        std::copy_n(block, std::min(size, digest_size), static_cast<unsigned char*>(digest));
    }

    std::uint64_t count = 0;            ///< Bytes put so far.
    std::uint32_t state[Words]{};       ///< The chaining values.
    unsigned char block[block_size]{};  ///< The first `count` mod 64 bytes wait for the rest of their block.

private:
    template <class Word>
    static void store_(unsigned char* bytes, Word word) noexcept {
        storeBigEndian(bytes, Order == std::endian::big ? word : reverseBytes(word));
    }
};

}  // namespace zemtc::impl
