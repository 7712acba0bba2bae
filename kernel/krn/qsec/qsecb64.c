#include "kernel/krn/qsec/qsecb64.h"

#include <string.h>

#include "kernel/krn/ha/haxxenc.h"

int qseceb64l_encbase64_length(size_t length, size_t* result) {
    if (length == 0) {
        return 1;
    }
    if (result == NULL) {
        return 2;
    }
    *result = ((length - 1) / 3 + 1) * 4;
    return 0;
}

int qseceb64_encode_base64(char* buffer, size_t length, size_t capacity, size_t* result) {
    if (buffer == NULL || capacity < 4) {
        return 1;
    }
    size_t textLength = 0;
    if (capacity < length || qseceb64l_encbase64_length(length, &textLength) != 0) {
        return 2;
    }
    if (capacity < textLength) {
        return 3;
    }
    // From the end of the buffer the bytes stay ahead of the text.
    const char* const bytes = memmove(buffer + capacity - length, buffer, length);
    haEncBase64SB(bytes, length, HA_BASE64_A7, 0, NULL, buffer, capacity, result != NULL ? result : &textLength);
    return 0;
}

int qsecdb64l_decbase64_length(size_t length, const char* text, size_t* result) {
    if (length < 4) {
        return 1;
    }
    if (text == NULL) {
        return 2;
    }
    if (result == NULL) {
        return 3;
    }
    const size_t padding = text[length - 1] != '=' ? 0 : text[length - 2] != '=' ? 1 : 2;
    *result = length / 4 * 3 + length % 4 * 3 / 4 - padding;
    return 0;
}

int qsecdb64_decode_base64(char* text, size_t length, size_t* result) {
    if (text == NULL || length < 4) {
        return 1;
    }
    if (result == NULL) {
        return 2;
    }
    size_t digits = 0;
    for (; digits < length && text[digits] != '\0' && text[digits] != '='; ++digits) {
        if (strchr(haBase64Alphabet, text[digits]) == NULL) {
            return 3;
        }
    }
    qsecdb64l_decbase64_length(length, text, result);

    // All that the decoder can still object to is a lone last digit, which holds no byte.
    size_t written;
    haDecBase64SB(text, digits, HA_BASE64_A7, HA_DEC_SKIP_WHITE_SPACE | HA_DEC_PADDING_OPTIONAL, text, length, &written,
                  NULL);
    return 0;
}
