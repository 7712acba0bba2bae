// Integers with their most significant byte first, at any alignment.
#pragma once

#include <stdint.h>

static inline uint32_t loadBigEndian32(const uint8_t* bytes) {
    return (uint32_t)bytes[0] << 24 | (uint32_t)bytes[1] << 16 | (uint32_t)bytes[2] << 8 | bytes[3];
}

static inline uint64_t loadBigEndian64(const uint8_t* bytes) {
    return (uint64_t)loadBigEndian32(bytes) << 32 | loadBigEndian32(bytes + 4);
}

static inline void storeBigEndian32(uint8_t* bytes, uint32_t value) {
    bytes[0] = (uint8_t)(value >> 24);
    bytes[1] = (uint8_t)(value >> 16);
    bytes[2] = (uint8_t)(value >> 8);
    bytes[3] = (uint8_t)value;
}

static inline void storeBigEndian64(uint8_t* bytes, uint64_t value) {
    storeBigEndian32(bytes, (uint32_t)(value >> 32));
    storeBigEndian32(bytes + 4, (uint32_t)value);
}
