// Translating, searching and copying bytes.
#pragma once

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

/// Replaces each byte by its entry in `table`. Two-byte characters of the current locale stay as they are.
void memtr(void* buffer, size_t length, const unsigned char table[256]);

/// Writes each source byte's entry in `table` to the target.
void memctr(void* target, const void* source, size_t length, const unsigned char table[256]);

/// The first occurrence of the pattern, or null.
const void* MemFindMem(const void* memory, size_t length, const void* pattern, size_t patternLength);
const char* UcaFindUca(const char* memory, size_t length, const char* pattern, size_t patternLength);

/// The last occurrence of the pattern, or null. An empty pattern is found at the end.
const void* MemFindRevMem(const void* memory, size_t length, const void* pattern, size_t patternLength);
const char* UcsFindRevUcs(const char* text, const char* pattern);

/// `memcpy`; the caller's file and line are not used.
void* memcpyRChk(void* target, const void* source, size_t length, const char* file, int line);
void* memcpyUChk(void* target, const void* source, size_t length, const char* file, int line);

#ifdef __cplusplus
}
#endif
