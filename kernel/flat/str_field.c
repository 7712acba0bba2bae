#include "kernel/flat/str_field.h"

#include <stddef.h>
#include <string.h>

static size_t sizeOf(const char* field, int length) {
    return field != NULL && length > 0 ? (size_t)length : 0;
}

static size_t smaller(size_t a, size_t b) {
    return a < b ? a : b;
}

static int compareValues(const char* left, size_t leftLength, const char* right, size_t rightLength) {
    const size_t common = smaller(leftLength, rightLength);
    const int order = common > 0 ? memcmp(left, right, common) : 0;
    if (order != 0 || leftLength == rightLength) {
        return order;
    }
    return leftLength > rightLength ? (unsigned char)left[common] : -(unsigned char)right[common];
}

static int equalValues(const char* left, size_t leftLength, const char* right, size_t rightLength) {
    if (left == NULL || right == NULL) {
        return left == right;
    }
    return leftLength == rightLength && memcmp(left, right, leftLength) == 0;
}

static int firstCharacter(const char* field, int length) {
    return sizeOf(field, length) > 0 ? (unsigned char)field[0] : 0;
}

static void copyAsText(char* text, const char* field, size_t length) {
    if (length > 0) {
        memmove(text, field, length);
    }
    text[length] = '\0';
}

int strflen(const char* field, int length) {
    size_t used = sizeOf(field, length);
    while (used > 0 && field[used - 1] == ' ') {
        --used;
    }
    return (int)used;
}

int strfcmp(const char* field, const char* text, int length) {
    if (text == NULL) {
        return firstCharacter(field, length);
    }
    return compareValues(field, strflen(field, length), text, strlen(text));
}

int strffcmp(const char* field1, int length1, const char* field2, int length2) {
    if (field2 == NULL) {
        return firstCharacter(field1, length1);
    }
    return compareValues(field1, strflen(field1, length1), field2, strflen(field2, length2));
}

int strfeql(const char* field, const char* text, int length) {
    return equalValues(field, strflen(field, length), text, text != NULL ? strlen(text) : 0);
}

int strffeql(const char* field1, int length1, const char* field2, int length2) {
    return equalValues(field1, strflen(field1, length1), field2, strflen(field2, length2));
}

void strfcpy(char* field, const char* text, int length) {
    strffcpy(field, length, text, text != NULL ? (int)strnlen(text, sizeOf(field, length)) : 0);
}

void strffcpy(char* field, int length, const char* source, int sourceLength) {
    const size_t size = sizeOf(field, length);
    const size_t copied = smaller(size, sizeOf(source, sourceLength));
    if (copied > 0) {
        memmove(field, source, copied);
    }
    if (size > copied) {
        memset(field + copied, ' ', size - copied);
    }
}

int strfempty(const char* field, int length) {
    return strflen(field, length) == 0;
}

const char* strfchr(const char* field, char character, int length) {
    const size_t size = sizeOf(field, length);
    return size > 0 ? memchr(field, character, size) : NULL;
}

int strfall(const char* field, char character, int length) {
    for (size_t i = 0; i < sizeOf(field, length); ++i) {
        if (field[i] != character) {
            return 0;
        }
    }
    return 1;
}

int strfallR(const char* field, char character, int length) {
    return strfall(field, character, length);
}

void strzcpy(char* text, const char* field, int length) {
    copyAsText(text, field, strflen(field, length));
}

int strz2cpy(char* text, const char* field, int length) {
    size_t used = 0;
    while (used < sizeOf(field, length) && field[used] != '\0' && field[used] != ' ') {
        ++used;
    }
    copyAsText(text, field, used);
    return (int)used;
}

int strz2cpyR(char* text, const char* field, int length) {
    return strz2cpy(text, field, length);
}

void strz3cpy(char* text, int size, const char* field, int length, int* complete) {
    const int used = strflen(field, length);
    if (size > 0) {
        copyAsText(text, field, smaller(used, size - 1));
    }
    if (complete != NULL) {
        *complete = used < size;
    }
}

void strca_(char* text) {
    for (char* at = strchr(text, '_'); at != NULL; at = strchr(at, '_')) {
        *at = ' ';
    }
}

void strct_(char* text) {
    for (size_t end = strlen(text); end > 0 && text[end - 1] == '_'; --end) {
        text[end - 1] = ' ';
    }
}
