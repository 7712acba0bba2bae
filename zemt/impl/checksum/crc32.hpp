// CRC-32 (IEEE 802.3) and CRC-32C (Castagnoli). Mind the two forms: a *finished* value is inverted on the way in and
// out, as the published checksums are; a *raw* register is not. All functions are reentrant.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zemt/impl/checksum/crc32_core.h"

namespace zemtc {

/// A running CRC-32 in the finished form. From the start value 0 it is the standard checksum.
class CRC32 {
public:
    explicit constexpr CRC32(std::uint32_t start = 0) noexcept : value_(start) {}

    void putblock(const void* bytes, std::size_t count) noexcept { value_ = ~zemt_crc32_update(~value_, bytes, count); }

    constexpr std::uint32_t value() const noexcept { return value_; }

private:
    std::uint32_t value_;
};

/// Continues a finished CRC-32C. From 0 it is the checksum of RFC 3720.
inline std::uint32_t crc32C_iSCSI(std::uint32_t crc, const void* bytes, std::size_t count) noexcept {
    return ~zemt_crc32c_update(~crc, bytes, count);
}

/// Continues a raw CRC-32C over a text that is filled up with FF bytes to a multiple of four.
std::uint32_t crc32(std::uint32_t crc, const char* text, std::size_t count) noexcept;

/// Continues a raw CRC-32C over wide characters, one word, or a range of words, each as it lies in memory.
inline std::uint32_t crc32(std::uint32_t crc, const wchar_t* text, std::size_t count) noexcept {
    return zemt_crc32c_update(crc, text, count * sizeof(wchar_t));
}
inline std::uint32_t crc32(std::uint32_t crc, std::uint32_t word) noexcept {
    return zemt_crc32c_update(crc, &word, sizeof(word));
}
inline std::uint32_t crc32_u32(std::uint32_t crc, const std::uint32_t* first, const std::uint32_t* last) noexcept {
    return zemt_crc32c_update(crc, first, static_cast<std::size_t>(last - first) * sizeof(*first));
}
inline std::uint32_t crc32_u64(std::uint32_t crc, const std::uint64_t* first, const std::uint64_t* last) noexcept {
    return zemt_crc32c_update(crc, first, static_cast<std::size_t>(last - first) * sizeof(*first));
}

/// Continues a raw CRC-32C over whole records of `take + skip` words: of each, `take` words from word `offset` on.
/// Throws `runtime_error` unless `first` is aligned to 8 bytes.
std::uint32_t crc32_u64(std::uint32_t crc, const std::uint64_t* first, const std::uint64_t* last, std::size_t take,
                        std::size_t skip, std::size_t offset);

/// The raw register of two blocks in a row, from the raw registers of each, all started from all ones. `length2` is
/// the size of the second block in bytes, `polynomial` the reflected one.
std::uint32_t crc32_combine(std::uint32_t crc1, std::uint32_t crc2, std::uint64_t length2,
                            std::uint32_t polynomial) noexcept;

/// Whether CRC-32C is computed by the processor's instruction. The results are the same either way.
inline bool crc32_supported() noexcept {
    return zemt_crc32c_accelerated();
}

}  // namespace zemtc
