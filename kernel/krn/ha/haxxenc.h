// Base64 and Base16 (RFC 4648). The functions return an `HA_ENC_` code, write no terminator and nothing beyond the
// capacity. Each group is read before it is written, so output may follow input through one buffer.
#pragma once

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

/// Text types. The three kinds of text (7-bit, UTF-8, platform characters) are all bytes; the "SB" functions take the
/// first two, the "UC" functions the third.
enum {
    HA_BASE64_A7 = 1,
    HA_BASE64URL_A7 = 2,
    HA_BASE64_UTF8 = 3,
    HA_BASE64URL_UTF8 = 4,
    HA_BASE64_UC = 5,
    HA_BASE64URL_UC = 6,
    HA_BASE16_A7 = 7,
    HA_BASE16_UTF8 = 8,
    HA_BASE16_UC = 9,
};

/// Flags of the decoders. The last two count only together with the first.
enum {
    HA_DEC_SKIP_WHITE_SPACE = 1,  ///< Also lets Base64 end at its padding, whatever follows.
    HA_DEC_SKIP_INVALID = 2,
    HA_DEC_PADDING_OPTIONAL = 4,
};

enum {
    HA_ENC_OK = 0,
    HA_ENC_MISSING_ARGUMENT = -1,
    HA_ENC_WRONG_TYPE = -2,
    HA_ENC_OUTPUT_FULL = -3,
    HA_ENC_INVALID_CHARACTER = -4,
    HA_ENC_INCOMPLETE_GROUP = -5,
};

/// The standard alphabet.
extern const char haBase64Alphabet[64 + 1];

/// Encode with padding. Unless `lineLength` is 0, `separator` ends every line, the last one too; a line is that many
/// characters, rounded up to whole groups of four.
int haEncBase64SB(const void* data, size_t length, int type, size_t lineLength, const char* separator, char* output,
                  size_t capacity, size_t* written);
int haEncBase64UC(const void* data, size_t length, int type, size_t lineLength, const char* separator, char* output,
                  size_t capacity, size_t* written);

/// `written` receives the bytes decoded and `stop` (optional) the first group that was not, also after a failure.
int haDecBase64SB(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop);
int haDecBase64UC(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop);
int haDecBase16SB(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop);
int haDecBase16UC(const char* text, size_t length, int type, unsigned flags, void* output, size_t capacity,
                  size_t* written, const char** stop);

#ifdef __cplusplus
}
#endif
