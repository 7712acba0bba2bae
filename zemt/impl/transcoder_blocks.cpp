// Both directions work alike: every lane of a vector computes what its character would become, and one shuffle, looked
// up by the kinds of the characters, packs the bytes that count.
#include "zemt/impl/transcoder_blocks.hpp"

#include <algorithm>
#include <array>
#include <bit>

#if defined(__x86_64__)
#include <emmintrin.h>
#elif defined(__aarch64__)
#include <arm_neon.h>
#endif

#include "zemt/impl/processor_features.hpp"
#include "zemt/unicode.hpp"

namespace zemtc::UC::impl {
namespace {

static_assert(std::endian::native == std::endian::little, "the low byte of a lane comes first");

// Operators work lane by lane; a comparison sets all bits of the lanes for which it holds.
using Bytes [[gnu::vector_size(16)]] = std::uint8_t;
using Units [[gnu::vector_size(16)]] = std::uint16_t;

template <class Vector>
Vector load(const std::uint8_t* bytes) noexcept {
    Vector vector;
    std::memcpy(&vector, bytes, sizeof(vector));
    return vector;
}

// `topBits` has the top bit of byte i as its bit i. `shuffle` has `bytes[indexes[i]]` as its byte i.
#if defined(__x86_64__)

template <class Vector>
unsigned topBits(Vector vector) noexcept {
    return static_cast<unsigned>(_mm_movemask_epi8(std::bit_cast<__m128i>(vector)));
}

Bytes shuffle(Bytes bytes, Bytes indexes) noexcept {
    asm volatile("pshufb %1, %0" : "+x"(bytes) : "x"(indexes));  // its intrinsic isn't for the plain architecture
    return bytes;
}

#elif defined(__aarch64__)

template <class Vector>
unsigned topBits(Vector vector) noexcept {
    const Bytes bits = (std::bit_cast<Bytes>(vector) >> 7) << Bytes{0, 1, 2, 3, 4, 5, 6, 7, 0, 1, 2, 3, 4, 5, 6, 7};
    return vaddv_u8(vget_low_u8(bits)) | unsigned{vaddv_u8(vget_high_u8(bits))} << 8;
}

Bytes shuffle(Bytes bytes, Bytes indexes) noexcept {
    return vqtbl1q_u8(bytes, indexes);
}

#endif

/// For each key of eight bits, moves the bytes of a vector for which `keeps(key, byte)` holds to its front.
class Packer {
public:
    template <class Keeps>
    explicit constexpr Packer(Keeps keeps) noexcept {
        for (unsigned key = 0; key < counts_.size(); ++key) {
            for (unsigned byte = 0; byte < sizeof(Bytes); ++byte) {
                if (keeps(key, byte)) {
                    indexes_[key][counts_[key]++] = static_cast<std::uint8_t>(byte);
                }
            }
        }
    }

    /// Packs two vectors, by the low and the high byte of `keys`. Stores them whole, and returns where the bytes that
    /// count end.
    std::uint8_t* pack(const Bytes (&vectors)[2], unsigned keys, std::uint8_t* to) const noexcept {
        return pack_(vectors[1], keys >> 8, pack_(vectors[0], keys & 0xFF, to));
    }

private:
    std::uint8_t* pack_(Bytes vector, unsigned key, std::uint8_t* to) const noexcept {
        const Bytes packed = shuffle(vector, load<Bytes>(indexes_[key].data()));
        std::memcpy(to, &packed, sizeof(packed));
        return to + counts_[key];
    }

    std::array<std::array<std::uint8_t, sizeof(Bytes)>, 256> indexes_{};
    std::array<std::uint8_t, 256> counts_{};
};

/// Eight units, with a bit of the key for each that counts.
constexpr Packer unitPacker([](unsigned key, unsigned byte) { return (key >> byte / 2 & 1) != 0; });

/// Four sequences in four bytes each, with two bits of the key for each: whether it has a second and a third byte.
constexpr Packer sequencePacker([](unsigned key, unsigned byte) {
    return static_cast<int>(byte % 4) <= std::popcount(key >> byte / 4 * 2 & 3);
});

/// Writes eight units as UTF-8 and returns the end; null when one is a surrogate.
template <class From>
std::uint8_t* encodeVector(const std::uint8_t* from, std::uint8_t* to) noexcept {
    Units unit = load<Units>(from);
    if constexpr (From::order == std::endian::big) {
        unit = unit << 8 | unit >> 8;
    }
    if (topBits((unit & 0xF800) == 0xD800) != 0) {
        return nullptr;
    }
    const auto fitsOne = unit >> 7 == 0;
    const auto fitsTwo = unit >> 11 == 0;
    const Units last = 0x80 | (unit & 0x3F);
    const Units ofTwo = 0xC0 | unit >> 6 | last << 8;
    const Units ofThree = 0x80E0 | unit >> 12 | (unit & 0xFC0) << 2;
    const Units firstTwo = fitsOne ? unit : fitsTwo ? ofTwo : ofThree;
    return sequencePacker.pack(
        {std::bit_cast<Bytes>(__builtin_shufflevector(firstTwo, last, 0, 8, 1, 9, 2, 10, 3, 11)),
         std::bit_cast<Bytes>(__builtin_shufflevector(firstTwo, last, 4, 12, 5, 13, 6, 14, 7, 15))},
        topBits(~((fitsOne & 0xFF) | fitsTwo << 8)), to);
}

/// Writes the units of the characters that start in 16 bytes and returns the end; null unless each has up to three
/// bytes, and just the continuation bytes that it announces. Looks three bytes further.
template <class To>
std::uint8_t* decodeVector(const std::uint8_t* from, std::uint8_t* to) noexcept {
    const auto continuesAt = [from](std::size_t offset) { return (load<Bytes>(from + offset) & 0xC0) == 0x80; };
    const Bytes lead = load<Bytes>(from);
    const auto starts = ~continuesAt(0);
    const auto hasSecond = continuesAt(1);
    const auto hasThird = hasSecond & continuesAt(2);
    const auto hasFourth = hasThird & continuesAt(3);
    if (topBits(starts & ((hasSecond ^ (lead >= 0xC0)) | (hasThird ^ (lead >= 0xE0)) | hasFourth | (lead >= 0xF0))) !=
        0) {
        return nullptr;
    }
    const Bytes last = hasThird ? load<Bytes>(from + 2) : load<Bytes>(from + 1);
    const Bytes beforeLast = hasThird ? load<Bytes>(from + 1) : lead;
    Bytes low = hasSecond ? beforeLast << 6 | (last & 0x3F) : lead;
    Bytes high = (hasThird ? lead << 4 : 0) | (hasSecond ? (beforeLast & 0x3F) >> 2 : 0);
    if constexpr (To::order == std::endian::big) {
        std::swap(low, high);
    }
    return unitPacker.pack(
        {__builtin_shufflevector(low, high, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23),
         __builtin_shufflevector(low, high, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31)},
        topBits(starts), to);
}

/// Converts vector after vector, up to one that is declined. A vector becomes at most two, and is stored with spare
/// bytes, so the output is collected aside.
template <auto ConvertVector>
[[gnu::flatten]] BlockProgress convertVectors(std::span<const std::uint8_t> source,
                                              std::span<std::uint8_t> target) noexcept {
    if (!zemtc::impl::processorFeatures().byteShuffle) {
        return {};
    }
    std::uint8_t output[1024];
    const std::size_t count = std::min((source.size() - block_lookahead) / sizeof(Bytes),
                                       std::min(target.size(), sizeof(output)) / (2 * sizeof(Bytes)));
    BlockProgress done;
    for (; done.consumed < count * sizeof(Bytes); done.consumed += sizeof(Bytes)) {
        const std::uint8_t* const end = ConvertVector(source.data() + done.consumed, output + done.written);
        if (end == nullptr) {
            break;
        }
        done.written = static_cast<std::size_t>(end - output);
    }
    std::memcpy(target.data(), output, done.written);
    return done;
}

}  // namespace

template <class From>
BlockProgress encodeUtf8Blocks(std::span<const std::uint8_t> source, std::span<std::uint8_t> target) noexcept {
    return convertVectors<encodeVector<From>>(source, target);
}

template <class To>
BlockProgress decodeUtf8Blocks(std::span<const std::uint8_t> source, std::span<std::uint8_t> target) noexcept {
    if (isContinuation(source.front())) {
        return {};
    }
    BlockProgress done = convertVectors<decodeVector<To>>(source, target);
    while (isContinuation(source[done.consumed])) {
        ++done.consumed;  // the rest of the last character
    }
    return done;
}

template BlockProgress encodeUtf8Blocks<Big16>(std::span<const std::uint8_t>, std::span<std::uint8_t>) noexcept;
template BlockProgress encodeUtf8Blocks<Little16>(std::span<const std::uint8_t>, std::span<std::uint8_t>) noexcept;
template BlockProgress decodeUtf8Blocks<Big16>(std::span<const std::uint8_t>, std::span<std::uint8_t>) noexcept;
template BlockProgress decodeUtf8Blocks<Little16>(std::span<const std::uint8_t>, std::span<std::uint8_t>) noexcept;

}  // namespace zemtc::UC::impl
