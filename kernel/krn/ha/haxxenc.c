#include "kernel/krn/ha/haxxenc.h"

#include <pthread.h>
#include <stdbool.h>
#include <stdint.h>
#include <string.h>

const char haBase64Alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
static const char URL_ALPHABET[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

static bool isUrlSafe(int type) {
    return type == HA_BASE64URL_A7 || type == HA_BASE64URL_UTF8 || type == HA_BASE64URL_UC;
}

static bool isBase64SB(int type) {
    return type >= HA_BASE64_A7 && type <= HA_BASE64URL_UTF8;
}

static bool isBase64UC(int type) {
    return type == HA_BASE64_UC || type == HA_BASE64URL_UC;
}

// Encoding

static size_t divideRoundingUp(size_t value, size_t divisor) {
    return value / divisor + (value % divisor != 0);
}

/// Turns 1 to 3 bytes into four characters.
static void encodeGroup(const char* alphabet, const uint8_t* bytes, size_t count, char* output) {
    uint32_t bits = 0;
    for (size_t i = 0; i < count; ++i) {
        bits |= (uint32_t)bytes[i] << (16 - 8 * i);
    }
    for (size_t i = 0; i < 4; ++i) {
        output[i] = i <= count ? alphabet[bits >> (18 - 6 * i) & 0x3F] : '=';
    }
}

static int encode(const uint8_t* data, size_t length, int type, size_t lineLength, const char* separator, char* output,
                  size_t capacity, size_t* written) {
    if ((length != 0 && (data == NULL || output == NULL)) || (lineLength != 0 && separator == NULL) ||
        written == NULL) {
        return HA_ENC_MISSING_ARGUMENT;
    }
    const size_t groups = divideRoundingUp(length, 3);
    const size_t groupsPerLine = divideRoundingUp(lineLength, 4);
    const size_t lines = lineLength != 0 ? divideRoundingUp(groups, groupsPerLine) : 0;
    const size_t separatorLength = lineLength != 0 ? strlen(separator) : 0;
    if (groups > capacity / 4 || (lines != 0 && separatorLength > (capacity - 4 * groups) / lines)) {
        return HA_ENC_OUTPUT_FULL;
    }

    const char* const alphabet = isUrlSafe(type) ? URL_ALPHABET : haBase64Alphabet;
    size_t used = 0;
    for (size_t group = 0; group < groups; ++group) {
        const bool last = group + 1 == groups;
        encodeGroup(alphabet, data + 3 * group, last ? length - 3 * group : 3, output + used);
        used += 4;
        if (lineLength != 0 && (last || (group + 1) % groupsPerLine == 0)) {
            // NOLINTNEXTLINE(bugprone-not-null-terminated-result): the text has no terminator
            memcpy(output + used, separator, separatorLength);
            used += separatorLength;
        }
    }
    *written = used;
    return HA_ENC_OK;
}

int haEncBase64SB(const void* data, size_t length, int type, size_t lineLength, const char* separator, char* output,
                  size_t capacity, size_t* written) {
    return isBase64SB(type) ? encode(data, length, type, lineLength, separator, output, capacity, written)
                            : HA_ENC_WRONG_TYPE;
}

int haEncBase64UC(const void* data, size_t length, int type, size_t lineLength, const char* separator, char* output,
                  size_t capacity, size_t* written) {
    return isBase64UC(type) ? encode(data, length, type, lineLength, separator, output, capacity, written)
                            : HA_ENC_WRONG_TYPE;
}

// Decoding

/// What a character can be besides a digit's value, and the end of the text.
enum { WHITE_SPACE = 64, PAD, INVALID, END };

typedef struct Code {
    unsigned bitsPerDigit;
    unsigned digitsPerGroup;
    uint8_t meaning[256];
} Code;

static Code base64 = {6, 4, {0}};
static Code base64Url = {6, 4, {0}};
static Code base16 = {4, 2, {0}};

static void addDigits(Code* code, const char* alphabet) {
    for (uint8_t value = 0; alphabet[value] != '\0'; ++value) {
        code->meaning[(uint8_t)alphabet[value]] = value;
    }
}

static void buildTable(Code* code, const char* alphabet, uint8_t meaningOfPad) {
    memset(code->meaning, INVALID, sizeof code->meaning);
    code->meaning[' '] = code->meaning['\t'] = code->meaning['\r'] = code->meaning['\n'] = WHITE_SPACE;
    code->meaning['='] = meaningOfPad;
    addDigits(code, alphabet);
}

static void buildTables(void) {
    buildTable(&base64, haBase64Alphabet, PAD);
    buildTable(&base64Url, URL_ALPHABET, PAD);
    buildTable(&base16, "0123456789ABCDEF", INVALID);
    addDigits(&base16, "0123456789abcdef");
}

typedef struct Reader {
    const Code* code;
    const char* text;
    size_t length;
    size_t position;
    unsigned flags;
} Reader;

static bool isAllowed(const Reader* reader, unsigned flag) {
    return (reader->flags & HA_DEC_SKIP_WHITE_SPACE) != 0 && (reader->flags & flag) != 0;
}

/// Moves to the next character that counts, and tells what it is: a digit's value, PAD, INVALID or END.
static unsigned peek(Reader* reader) {
    for (; reader->position < reader->length; ++reader->position) {
        const unsigned meaning = reader->code->meaning[(uint8_t)reader->text[reader->position]];
        if (meaning != WHITE_SPACE && meaning != INVALID) {
            return meaning;
        }
        if (!isAllowed(reader, meaning == WHITE_SPACE ? HA_DEC_SKIP_WHITE_SPACE : HA_DEC_SKIP_INVALID)) {
            return INVALID;
        }
    }
    return END;
}

/// Reads one group with its padding: its digits into the low end of `bits`, and their number.
static int readGroup(Reader* reader, uint32_t* bits, unsigned* digits) {
    *bits = 0;
    *digits = 0;
    for (unsigned place = 0; place < reader->code->digitsPerGroup; ++place, ++reader->position) {
        const unsigned next = peek(reader);
        const bool holdsAByte = *digits >= 2;
        if (next == END) {
            return holdsAByte && isAllowed(reader, HA_DEC_PADDING_OPTIONAL) ? HA_ENC_OK : HA_ENC_INCOMPLETE_GROUP;
        }
        if (next < WHITE_SPACE && *digits == place) {
            *bits = *bits << reader->code->bitsPerDigit | next;
            ++*digits;
        } else if (next != PAD || !holdsAByte) {
            return HA_ENC_INVALID_CHARACTER;
        }
    }
    return HA_ENC_OK;
}

/// Leaves the reader at the first group that it has not decoded.
static int decodeGroups(Reader* reader, uint8_t* output, size_t capacity, size_t* written) {
    bool padded = false;
    while (peek(reader) != END) {
        if (padded) {
            return isAllowed(reader, HA_DEC_SKIP_WHITE_SPACE) ? HA_ENC_OK : HA_ENC_INVALID_CHARACTER;
        }
        Reader behindGroup = *reader;
        uint32_t bits;
        unsigned digits;
        const int rc = readGroup(&behindGroup, &bits, &digits);
        if (rc != HA_ENC_OK) {
            return rc;
        }
        unsigned bitCount = digits * reader->code->bitsPerDigit;
        if (bitCount / 8 > capacity - *written) {
            return HA_ENC_OUTPUT_FULL;
        }
        for (; bitCount >= 8; bitCount -= 8) {
            output[(*written)++] = (uint8_t)(bits >> (bitCount - 8));
        }
        padded = digits < reader->code->digitsPerGroup;
        *reader = behindGroup;
    }
    return HA_ENC_OK;
}

static int decode(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop) {
    if ((length != 0 && text == NULL) || (capacity != 0 && output == NULL) || written == NULL) {
        return HA_ENC_MISSING_ARGUMENT;
    }
    static pthread_once_t tablesBuilt = PTHREAD_ONCE_INIT;
    pthread_once(&tablesBuilt, buildTables);

    Reader reader = {type >= HA_BASE16_A7 ? &base16 : isUrlSafe(type) ? &base64Url : &base64, text, length, 0, flags};
    *written = 0;
    const int rc = decodeGroups(&reader, output, capacity, written);
    if (stop != NULL) {
        *stop = length != 0 ? text + reader.position : text;
    }
    return rc;
}

int haDecBase64SB(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop) {
    return isBase64SB(type) ? decode(text, length, type, flags, output, capacity, written, stop) : HA_ENC_WRONG_TYPE;
}

int haDecBase64UC(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop) {
    return isBase64UC(type) ? decode(text, length, type, flags, output, capacity, written, stop) : HA_ENC_WRONG_TYPE;
}

int haDecBase16SB(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop) {
    const bool known = type == HA_BASE16_A7 || type == HA_BASE16_UTF8;
    return known ? decode(text, length, type, flags, output, capacity, written, stop) : HA_ENC_WRONG_TYPE;
}

int haDecBase16UC(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop) {
    const bool known = type == HA_BASE16_UC;
    return known ? decode(text, length, type, flags, output, capacity, written, stop) : HA_ENC_WRONG_TYPE;
}
