#include "kernel/flat/str_ascii.h"

#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

enum { SUBSTITUTE = '#' };

static atomic_int errorCount;

static bool isAscii(char character) {
    return (unsigned char)character < 0x80;
}

/// Copies the leading ASCII bytes and returns their number.
static size_t copyWhileAscii(char* target, const char* source, size_t count) {
    size_t copied = 0;
    for (; copied < count && isAscii(source[copied]); ++copied) {
        target[copied] = source[copied];
    }
    return copied;
}

char B8ToA7(char character) {
    if (isAscii(character)) {
        return character;
    }
    ++errorCount;
    return SUBSTITUTE;
}

char UcToA7(char character) {
    return B8ToA7(character);
}

int UcsToA7s_ErrCnt(void) {
    return errorCount;
}

void UcsToA7s_ErrReset(void) {
    errorCount = 0;
}

void A7sToUcs(char* target, const char* text) {
    A7nToUcn(target, text, strlen(text) + 1);
}

void A7nToUcn(char* target, const char* source, size_t count) {
    if (count > 0) {
        memmove(target, source, count);
    }
}

int UcsToA7sCheck(char* target, const char* text) {
    const size_t length = strlen(text);
    const size_t copied = copyWhileAscii(target, text, length);
    target[copied] = '\0';
    return copied < length;
}

int UcnToA7nCheck(char* target, const char* source, size_t count) {
    return copyWhileAscii(target, source, count) < count;
}

void UcsToA7sSubst(char* target, const char* text, char substitute) {
    UcnToA7nSubst(target, text, strlen(text) + 1, substitute);
}

void UcnToA7nSubst(char* target, const char* source, size_t count, char substitute) {
    const char replacement = isAscii(substitute) ? substitute : SUBSTITUTE;
    for (size_t i = 0; i < count; ++i) {
        target[i] = isAscii(source[i]) ? source[i] : replacement;
    }
}

void UcnToA7n(char* target, const char* source, size_t count) {
    UcnToA7nSubst(target, source, count, SUBSTITUTE);
}
