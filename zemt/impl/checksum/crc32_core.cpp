#include "zemt/impl/checksum/crc32_core.h"

#include <array>
#include <bit>
#include <cstring>
#include <initializer_list>

#include "zemt/impl/processor_features.hpp"

namespace {

static_assert(std::endian::native == std::endian::little, "words are fed in memory order");

constexpr uint32_t reflectedPolynomial(std::initializer_list<int> exponents) {
    uint32_t polynomial = 0;
    for (const int exponent : exponents) {
        polynomial |= uint32_t{1} << (31 - exponent);
    }
    return polynomial;
}

constexpr uint32_t crc32Polynomial = reflectedPolynomial({0, 1, 2, 4, 5, 7, 8, 10, 11, 12, 16, 22, 23, 26});
constexpr uint32_t crc32cPolynomial =
    reflectedPolynomial({0, 6, 8, 9, 10, 11, 13, 14, 18, 19, 20, 22, 23, 25, 26, 27, 28});
static_assert(crc32Polynomial == 0xEDB88320 && crc32cPolynomial == 0x82F63B78);

/// Slicing by 8: table k holds the effect of a byte that k more bytes follow.
using Tables = std::array<std::array<uint32_t, 256>, 8>;

constexpr Tables makeTables(uint32_t polynomial) {
    Tables tables{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        uint32_t crc = byte;
        for (int bit = 0; bit < 8; ++bit) {
            crc = (crc >> 1) ^ ((crc & 1) != 0 ? polynomial : 0);
        }
        tables[0][byte] = crc;
    }
    for (size_t k = 1; k < tables.size(); ++k) {
        for (size_t byte = 0; byte < 256; ++byte) {
            const uint32_t previous = tables[k - 1][byte];
            tables[k][byte] = tables[0][previous & 0xFF] ^ (previous >> 8);
        }
    }
    return tables;
}

constexpr Tables crc32Tables = makeTables(crc32Polynomial);
constexpr Tables crc32cTables = makeTables(crc32cPolynomial);

template <class WordStep, class ByteStep>
uint32_t update(uint32_t crc, const void* data, size_t size, WordStep wordStep, ByteStep byteStep) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    for (; size >= sizeof(uint64_t); size -= sizeof(uint64_t), bytes += sizeof(uint64_t)) {
        uint64_t word = 0;
        std::memcpy(&word, bytes, sizeof(word));
        crc = wordStep(crc, word);
    }
    for (; size != 0; --size, ++bytes) {
        crc = byteStep(crc, *bytes);
    }
    return crc;
}

uint32_t updateFromTables(const Tables& t, uint32_t start, const void* data, size_t size) {
    const auto wordStep = [&t](uint32_t crc, uint64_t word) {
        const auto high = static_cast<uint32_t>(word >> 32);
        const auto low = static_cast<uint32_t>(word) ^ crc;
        // The upper half doesn't depend on the register, so it is looked up while the previous step still runs.
        return (t[3][high & 0xFF] ^ t[2][(high >> 8) & 0xFF] ^ t[1][(high >> 16) & 0xFF] ^ t[0][high >> 24]) ^
               (t[7][low & 0xFF] ^ t[6][(low >> 8) & 0xFF]) ^ (t[5][(low >> 16) & 0xFF] ^ t[4][low >> 24]);
    };
    const auto byteStep = [&t](uint32_t crc, uint8_t byte) { return t[0][(crc ^ byte) & 0xFF] ^ (crc >> 8); };
    return update(start, data, size, wordStep, byteStep);
}

// The instructions are spelled out because their intrinsics can't be inlined into code for the plain architecture.
#if defined(__x86_64__)

uint32_t crc32cWithInstruction(uint32_t start, const void* data, size_t size) {
    const auto wordStep = [](uint64_t crc, uint64_t word) {
        asm volatile("crc32q %1, %0" : "+r"(crc) : "r"(word));
        return static_cast<uint32_t>(crc);
    };
    const auto byteStep = [](uint32_t crc, uint8_t byte) {
        asm volatile("crc32b %1, %0" : "+r"(crc) : "r"(byte));
        return crc;
    };
    return update(start, data, size, wordStep, byteStep);
}

#elif defined(__aarch64__)

uint32_t crc32cWithInstruction(uint32_t start, const void* data, size_t size) {
    const auto wordStep = [](uint32_t crc, uint64_t word) {
        asm volatile(".arch_extension crc\n\tcrc32cx %w0, %w0, %x1" : "+r"(crc) : "r"(word));
        return crc;
    };
    const auto byteStep = [](uint32_t crc, uint8_t byte) {
        asm volatile(".arch_extension crc\n\tcrc32cb %w0, %w0, %w1" : "+r"(crc) : "r"(byte));
        return crc;
    };
    return update(start, data, size, wordStep, byteStep);
}

uint32_t crc32WithInstruction(uint32_t start, const void* data, size_t size) {
    const auto wordStep = [](uint32_t crc, uint64_t word) {
        asm volatile(".arch_extension crc\n\tcrc32x %w0, %w0, %x1" : "+r"(crc) : "r"(word));
        return crc;
    };
    const auto byteStep = [](uint32_t crc, uint8_t byte) {
        asm volatile(".arch_extension crc\n\tcrc32b %w0, %w0, %w1" : "+r"(crc) : "r"(byte));
        return crc;
    };
    return update(start, data, size, wordStep, byteStep);
}

#endif

}  // namespace

uint32_t zemt_crc32_update_portable(uint32_t crc, const void* data, size_t size) {
    return updateFromTables(crc32Tables, crc, data, size);
}

uint32_t zemt_crc32c_update_portable(uint32_t crc, const void* data, size_t size) {
    return updateFromTables(crc32cTables, crc, data, size);
}

uint32_t zemt_crc32_update(uint32_t crc, const void* data, size_t size) {
#if defined(__aarch64__)
    if (zemtc::impl::processorFeatures().crc32) {
        return crc32WithInstruction(crc, data, size);
    }
#endif
    return zemt_crc32_update_portable(crc, data, size);
}

uint32_t zemt_crc32c_update(uint32_t crc, const void* data, size_t size) {
#if defined(__x86_64__) || defined(__aarch64__)
    if (zemtc::impl::processorFeatures().crc32c) {
        return crc32cWithInstruction(crc, data, size);
    }
#endif
    return zemt_crc32c_update_portable(crc, data, size);
}

bool zemt_crc32c_accelerated() {
    return zemtc::impl::processorFeatures().crc32c;
}
