#include "kernel/flat/mem_bytes.h"

#include <stdbool.h>
#include <stdlib.h>
#include <string.h>
#include <wchar.h>

static bool startsTwoByteCharacter(const unsigned char* bytes, size_t available) {
    mbstate_t state = {0};
    return bytes[0] >= 0x80 && mbrlen((const char*)bytes, available, &state) == 2;
}

void memtr(void* buffer, size_t length, const unsigned char table[256]) {
    unsigned char* const bytes = buffer;
    const bool multibyte = MB_CUR_MAX >= 2;
    for (size_t i = 0; i < length; ++i) {
        if (multibyte && startsTwoByteCharacter(bytes + i, length - i)) {
            ++i;
        } else {
            bytes[i] = table[bytes[i]];
        }
    }
}

void memctr(void* target, const void* source, size_t length, const unsigned char table[256]) {
    for (size_t i = 0; i < length; ++i) {
        ((unsigned char*)target)[i] = table[((const unsigned char*)source)[i]];
    }
}

const void* MemFindMem(const void* memory, size_t length, const void* pattern, size_t patternLength) {
    for (size_t at = 0; length - at >= patternLength; ++at) {
        if (memcmp((const char*)memory + at, pattern, patternLength) == 0) {
            return (const char*)memory + at;
        }
    }
    return NULL;
}

const char* UcaFindUca(const char* memory, size_t length, const char* pattern, size_t patternLength) {
    return MemFindMem(memory, length, pattern, patternLength);
}

const void* MemFindRevMem(const void* memory, size_t length, const void* pattern, size_t patternLength) {
    for (size_t end = length; end >= patternLength; --end) {
        const char* const candidate = (const char*)memory + (end - patternLength);
        if (memcmp(candidate, pattern, patternLength) == 0) {
            return candidate;
        }
    }
    return NULL;
}

const char* UcsFindRevUcs(const char* text, const char* pattern) {
    return MemFindRevMem(text, strlen(text), pattern, strlen(pattern));
}

void* memcpyRChk(void* target, const void* source, size_t length, const char* file, int line) {
    (void)file;
    (void)line;
    return memcpy(target, source, length);
}

void* memcpyUChk(void* target, const void* source, size_t length, const char* file, int line) {
    return memcpyRChk(target, source, length, file, line);
}
