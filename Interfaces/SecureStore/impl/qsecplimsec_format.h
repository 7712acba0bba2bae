// The bytes of the store's files, and how values get into and out of them. Integers are big-endian.
//
// The data file is a sequence of records, each a record header, a data header and a payload. It only grows: a record
// that is replaced or deleted gets its `isDeleted` byte set and stays until a conversion.
#pragma once

#include <assert.h>

#include "Interfaces/SecureStore/impl/qsecplimsec.h"

#ifdef __cplusplus
extern "C" {
#endif

#define QSECPLIMSEC_PREAMBLE "qsecPlimData"
#define QSECPLIMSEC_KEY_MAGIC "qsecPlimKey"

enum { QSECPLIMSEC_TYPE_CODE = 1, QSECPLIMSEC_DIGEST_SIZE = 20 };

typedef struct qsecplimsecRecordHeader {
    char preamble[12];
    uint8_t recordLength[4];  ///< Both headers and the payload.
    uint8_t type;
    uint8_t zero[7];
} qsecplimsecRecordHeader;

typedef struct qsecplimsecDataHeader {
    char ident[QSEC_PLIMSEC_MAX_RECORD_KEY];  ///< The record key, padded with blanks.
    qsecPlimsecEnvironment environment;
    uint8_t isDeleted;
    uint8_t isStoredAsPlaintext;
    uint8_t isBinaryData;  ///< Never set by this store.
    uint8_t zero[9];
    /// HMAC-SHA-1 of the bytes above and the payload as it is stored. Deleting does not renew it.
    uint8_t checksum[QSECPLIMSEC_DIGEST_SIZE];
} qsecplimsecDataHeader;

/// A plain payload is the value. An encrypted one is this head, the value, and random filler up to a multiple of
/// `QSECPLIMSEC_BLOCK_MULTIPLE`, all under `qsecPEncrypt`.
typedef struct qsecplimsecBlockHead {
    uint8_t salt[8];
    uint8_t valueLength[4];
    uint8_t digest[QSECPLIMSEC_DIGEST_SIZE];  ///< SHA-1 of all other bytes of the block.
} qsecplimsecBlockHead;

/// All zeros is the null key, which stands for the default key.
typedef struct qsecplimsecKey {
    uint8_t bytes[QSEC_PLIMSEC_STORE_KEY_SIZE];
} qsecplimsecKey;

typedef struct qsecplimsecKeyFile {
    char magic[11];  ///< Written, but not checked.
    uint8_t type;
    qsecplimsecKey key;
    qsecPlimsecEnvironment environment;
} qsecplimsecKeyFile;

static_assert(sizeof(qsecplimsecRecordHeader) == 24 && sizeof(qsecplimsecDataHeader) == 152, "no padding");
static_assert(sizeof(qsecplimsecBlockHead) == 32 && sizeof(qsecplimsecKeyFile) == 92, "no padding");

enum {
    QSECPLIMSEC_HEADERS_SIZE = sizeof(qsecplimsecRecordHeader) + sizeof(qsecplimsecDataHeader),
    QSECPLIMSEC_DELETION_OFFSET = sizeof(qsecplimsecRecordHeader) + offsetof(qsecplimsecDataHeader, isDeleted),
    QSECPLIMSEC_BLOCK_MULTIPLE = 128,
    /// Room for the longest value at three bytes a character, with head and filler.
    QSECPLIMSEC_MAX_RECORD_LENGTH = QSECPLIMSEC_HEADERS_SIZE + 3 * QSEC_PLIMSEC_MAX_PLAIN_VALUE +
                                    sizeof(qsecplimsecBlockHead) + QSECPLIMSEC_BLOCK_MULTIPLE,
};

// Record keys

/// Cuts or pads a key to the field; null gives blanks.
void qsecplimsec_strCopyFromNullTermToBlankPadded(char ident[QSEC_PLIMSEC_MAX_RECORD_KEY], const char* key);
/// Blanks the field from its first NUL, blank or byte above 127 on. Only normalised fields can be compared.
void qsecplimsec_normalizeIdent(char ident[QSEC_PLIMSEC_MAX_RECORD_KEY]);

typedef struct qsecplimsecPrintable {
    char text[QSEC_PLIMSEC_MAX_RECORD_KEY + 1];
} qsecplimsecPrintable;

/// A fixed field up to its first blank, for messages.
qsecplimsecPrintable qsecplimsec_printable(const char* field, int length);
#define QSECPLIMSEC_SHOWN(field) (qsecplimsec_printable(field, sizeof(field)).text)

// Payloads. The functions that return `int` return a code and leave a message; their results are the caller's to free.

/// A value as it was read: terminated, and `length` bytes long even when it holds a NUL.
typedef struct qsecplimsecValue {
    bool wasPlain;
    bool isBinary;  ///< Always false: every value is read as a text.
    char* text;
    size_t length;
} qsecplimsecValue;

/// Wipes the text, frees it and empties the value.
void qsecplimsec_freeValue(qsecplimsecValue* value);

/// The payload for `value`, which has `binaryLength` bytes when `binary`, and is terminated otherwise.
int qsecplimsec_getPayloadRecordDataFromApplicationData(bool plain, bool binary, size_t binaryLength, const char* value,
                                                        const qsecplimsecKey* key, size_t* length, uint8_t** payload);

/// The value in a payload. Tries `key`, the null key and `otherKey` (optional), and tells which one opened it.
int qsecplimsec_getPayloadApplicationDataFromRecordData(size_t length, const uint8_t* payload,
                                                        const qsecplimsecDataHeader* dataHeader, bool plain,
                                                        const qsecplimsecKey* key, const qsecplimsecKey* otherKey,
                                                        qsecplimsecValue* result, int* keyKind);

/// Whether the length and the digest in a decrypted block are right.
bool qsecplimsec_checkEncryptedPayloadIsCorrect(const uint8_t* block, size_t length);

/// A terminated copy.
int qsecplimsec_getCHARforUTF8(const uint8_t* bytes, size_t length, char** text);

/// Between the platform's characters and UTF-8, which are the same bytes. They move both cursors and clear `swapped`
/// (optional); the result is 0, or 32 when the output is full before the input ends.
int qsecPlimsecUcnToUtf8n(uint8_t** output, const uint8_t* outputEnd, const char** input, const char* inputEnd,
                          const void* unused, bool* swapped);
int qsecPlimsecUtf8nToUcn(char** output, const char* outputEnd, const uint8_t** input, const uint8_t* inputEnd,
                          const void* unused, bool* swapped);

// Records and the key file

void qsecplimsec_computeChecksum(const qsecplimsecDataHeader* dataHeader, const uint8_t* payload, size_t length,
                                 uint8_t checksum[QSECPLIMSEC_DIGEST_SIZE]);

/// The present time, the real user and this machine.
void qsecplimsec_getEnvironmentInfo(qsecPlimsecEnvironment* environment);

/// The null key when there is no key file. The caller wipes it.
int qsecplimsec_getKeyFromKeyfile(qsecplimsecKey* key);

#ifdef __cplusplus
}
#endif
