// The registers of CRC-32 (IEEE 802.3) and CRC-32C (Castagnoli), callable from C.
//
// Each routine continues the raw register `crc` over `size` bytes at any alignment and inverts nothing: the usual
// checksum starts from all ones and inverts the result. Any thread may call them, also during static initialisation.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/// With the processor's instruction where it has one, else from tables.
uint32_t zemt_crc32_update(uint32_t crc, const void* data, size_t size);
uint32_t zemt_crc32c_update(uint32_t crc, const void* data, size_t size);

/// Always from tables.
uint32_t zemt_crc32_update_portable(uint32_t crc, const void* data, size_t size);
uint32_t zemt_crc32c_update_portable(uint32_t crc, const void* data, size_t size);

/// Whether `zemt_crc32c_update` uses the processor's instruction.
bool zemt_crc32c_accelerated(void);

#ifdef __cplusplus
}
#endif
