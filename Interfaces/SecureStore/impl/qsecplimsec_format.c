#include "Interfaces/SecureStore/impl/qsecplimsec_format.h"

#include <errno.h>
#include <string.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"
#include "kernel/flat/big_endian.h"
#include "kernel/flat/str_field.h"
#include "kernel/krn/ha/ha.h"
#include "kernel/krn/qsec/qsec.h"

enum { HEAD_SIZE = sizeof(qsecplimsecBlockHead), OUTPUT_FULL = 32 };

static const qsecplimsecKey NULL_KEY;

// Record keys

void qsecplimsec_strCopyFromNullTermToBlankPadded(char ident[QSEC_PLIMSEC_MAX_RECORD_KEY], const char* key) {
    strfcpy(ident, key, QSEC_PLIMSEC_MAX_RECORD_KEY);
}

void qsecplimsec_normalizeIdent(char ident[QSEC_PLIMSEC_MAX_RECORD_KEY]) {
    size_t end = 0;
    while (end < QSEC_PLIMSEC_MAX_RECORD_KEY && ident[end] != '\0' && ident[end] != ' ' && (uint8_t)ident[end] < 0x80) {
        ++end;
    }
    memset(ident + end, ' ', QSEC_PLIMSEC_MAX_RECORD_KEY - end);
}

qsecplimsecPrintable qsecplimsec_printable(const char* field, int length) {
    assert(length <= QSEC_PLIMSEC_MAX_RECORD_KEY);
    qsecplimsecPrintable printable;
    strz2cpy(printable.text, field, length);
    return printable;
}

// Texts

/// Copies what fits and returns how much that is.
static size_t copyCharacters(void* output, ptrdiff_t room, const void* input, ptrdiff_t length, bool* swapped) {
    const size_t count = room < length ? room : length;
    if (count > 0) {
        memcpy(output, input, count);
    }
    if (swapped != NULL) {
        *swapped = false;
    }
    return count;
}

int qsecPlimsecUcnToUtf8n(uint8_t** output, const uint8_t* outputEnd, const char** input, const char* inputEnd,
                          const void* unused, bool* swapped) {
    (void)unused;
    const size_t count = copyCharacters(*output, outputEnd - *output, *input, inputEnd - *input, swapped);
    *output += count;
    *input += count;
    return *input < inputEnd ? OUTPUT_FULL : 0;
}

int qsecPlimsecUtf8nToUcn(char** output, const char* outputEnd, const uint8_t** input, const uint8_t* inputEnd,
                          const void* unused, bool* swapped) {
    (void)unused;
    const size_t count = copyCharacters(*output, outputEnd - *output, *input, inputEnd - *input, swapped);
    *output += count;
    *input += count;
    return *input < inputEnd ? OUTPUT_FULL : 0;
}

int qsecplimsec_getCHARforUTF8(const uint8_t* bytes, size_t length, char** text) {
    *text = qsecplimsec_alloc(QSECPLIMSEC_ALLOC_TEXT, 0, length + 1);
    if (*text == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    char* end = *text;
    qsecPlimsecUtf8nToUcn(&end, *text + length, &bytes, bytes + length, NULL, NULL);
    return QSEC_PLIMSEC_RC_OK;
}

void qsecplimsec_freeValue(qsecplimsecValue* value) {
    qsecplimsec_freeSecret(value->text, value->length);
    *value = (qsecplimsecValue){0};
}

// Payloads

static void digestBlock(const uint8_t* block, size_t length, uint8_t digest[QSECPLIMSEC_DIGEST_SIZE]) {
    haBlockState state;
    haSHA1Reset(&state);
    haSHA1Input(&state, block, offsetof(qsecplimsecBlockHead, digest));
    haSHA1Input(&state, block + HEAD_SIZE, length - HEAD_SIZE);
    haSHA1Result(&state, digest);
    SecureClearMemory(&state, sizeof state);
}

static size_t valueLengthOf(const uint8_t* block) {
    return loadBigEndian32(((const qsecplimsecBlockHead*)block)->valueLength);
}

/// Completes and encrypts a block of zeros in which the value stands already.
static int sealBlock(uint8_t* block, size_t length, size_t valueLength, const qsecplimsecKey* key) {
    qsecplimsecBlockHead* const head = (qsecplimsecBlockHead*)block;
    int rc = qsecplimsec_fillRandom(head->salt, sizeof head->salt);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = qsecplimsec_fillRandom(block + HEAD_SIZE + valueLength, length - HEAD_SIZE - valueLength);
    }
    if (rc == QSEC_PLIMSEC_RC_OK) {
        storeBigEndian32(head->valueLength, (uint32_t)valueLength);
        digestBlock(block, length, head->digest);
        qsecPEncrypt(key->bytes, sizeof key->bytes, block, length, NULL);
    }
    return rc;
}

static size_t blockLengthFor(size_t valueLength) {
    const size_t multiples = (HEAD_SIZE + valueLength + QSECPLIMSEC_BLOCK_MULTIPLE - 1) / QSECPLIMSEC_BLOCK_MULTIPLE;
    return multiples * QSECPLIMSEC_BLOCK_MULTIPLE;
}

int qsecplimsec_getPayloadRecordDataFromApplicationData(bool plain, bool binary, size_t binaryLength, const char* value,
                                                        const qsecplimsecKey* key, size_t* length, uint8_t** payload) {
    const size_t valueLength = binary ? binaryLength : strlen(value);
    *length = plain ? valueLength : blockLengthFor(valueLength);
    *payload = qsecplimsec_allocData(*length);
    if (*payload == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }

    int rc = QSEC_PLIMSEC_RC_OK;
    uint8_t* output = *payload + (plain ? 0 : HEAD_SIZE);
    const int converted = qsecPlimsecUcnToUtf8n(&output, *payload + *length, &value, value + valueLength, NULL, NULL);
    if (converted != 0) {
        rc = qsecplimsec_fail(QSEC_PLIMSEC_RC_UTF8_CONVERSION, "UTF8 conversion failed with returncode %d", converted);
    } else if (!plain) {
        rc = sealBlock(*payload, *length, valueLength, key);
    }
    if (rc != QSEC_PLIMSEC_RC_OK) {
        qsecplimsec_freeSecret(*payload, *length);
        *payload = NULL;
    }
    return rc;
}

bool qsecplimsec_checkEncryptedPayloadIsCorrect(const uint8_t* block, size_t length) {
    if (length < HEAD_SIZE || valueLengthOf(block) > length - HEAD_SIZE) {
        return false;
    }
    uint8_t digest[QSECPLIMSEC_DIGEST_SIZE];
    digestBlock(block, length, digest);
    return memcmp(digest, ((const qsecplimsecBlockHead*)block)->digest, sizeof digest) == 0;
}

static bool opens(const qsecplimsecKey* key, const uint8_t* payload, size_t length, uint8_t* block) {
    memcpy(block, payload, length);
    qsecPDecrypt(key->bytes, sizeof key->bytes, block, length, NULL);
    return qsecplimsec_checkEncryptedPayloadIsCorrect(block, length);
}

/// Decrypts the payload into `block`. Returns the kind of the key that opened it, or 0.
static int openWithAnyKey(const qsecplimsecKey* key, const qsecplimsecKey* otherKey, const uint8_t* payload,
                          size_t length, uint8_t* block) {
    if (memcmp(key, &NULL_KEY, sizeof *key) != 0 && opens(key, payload, length, block)) {
        return QSEC_PLIMSEC_KEY_CURRENT;
    }
    if (opens(&NULL_KEY, payload, length, block)) {
        return QSEC_PLIMSEC_KEY_NULL;
    }
    return otherKey != NULL && opens(otherKey, payload, length, block) ? QSEC_PLIMSEC_KEY_OTHER : 0;
}

static int failForIncorrectKey(const qsecplimsecDataHeader* dataHeader) {
    return qsecplimsec_fail(
        QSEC_PLIMSEC_RC_INCORRECT_KEY,
        "Record \"%s\" was inserted with an encryption key %s; when you still know the old one, you may stop all "
        "accesses to the user store before trying to use the \"migrate\" operation of the \"qsecplimx\" utility. Using "
        "the \"qsecplimx\" utility against the user store while the store is still being accessed by the "
        "\"zqbuserstore\" utility or Quenda Interfaces driver may lead to undefined behavior and thus should be "
        "avoided. If the old key is unknown, please backup a copy of the store directory for support purpose and empty "
        "it",
        QSECPLIMSEC_SHOWN(dataHeader->ident),
        qsecplimsec_isKeyFileExists() ? "that was different from the current one"
                                      : "but the key file can no longer be found");
}

static int takeValue(const uint8_t* bytes, size_t length, qsecplimsecValue* value) {
    value->length = length;
    return qsecplimsec_getCHARforUTF8(bytes, length, &value->text);
}

int qsecplimsec_getPayloadApplicationDataFromRecordData(size_t length, const uint8_t* payload,
                                                        const qsecplimsecDataHeader* dataHeader, bool plain,
                                                        const qsecplimsecKey* key, const qsecplimsecKey* otherKey,
                                                        qsecplimsecValue* result, int* keyKind) {
    *result = (qsecplimsecValue){.wasPlain = plain};
    *keyKind = QSEC_PLIMSEC_KEY_NULL;
    if (plain) {
        return takeValue(payload, length, result);
    }
    if (length == 0 || length % QSECPLIMSEC_BLOCK_MULTIPLE != 0) {
        return qsecplimsec_fail(
            QSEC_PLIMSEC_RC_FILE_CORRUPTION,
            "Payload length of the encrypted '%s' record is not a multiple of 128" QSECPLIMSEC_REPAIR_ADVICE,
            QSECPLIMSEC_SHOWN(dataHeader->ident));
    }
    uint8_t* const block = qsecplimsec_allocData(length);
    if (block == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }

    int rc;
    const int openedBy = openWithAnyKey(key, otherKey, payload, length, block);
    if (openedBy == 0) {
        rc = failForIncorrectKey(dataHeader);
    } else if (valueLengthOf(block) > QSEC_PLIMSEC_MAX_PLAIN_VALUE) {
        rc = qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION,
                              "Read data length %lu for the '%s' record; It is bigger than the expected maximum "
                              "value" QSECPLIMSEC_REPAIR_ADVICE,
                              (unsigned long)valueLengthOf(block), QSECPLIMSEC_SHOWN(dataHeader->ident));
    } else {
        *keyKind = openedBy;
        rc = takeValue(block + HEAD_SIZE, valueLengthOf(block), result);
    }
    qsecplimsec_freeSecret(block, length);
    return rc;
}

// Records

void qsecplimsec_computeChecksum(const qsecplimsecDataHeader* dataHeader, const uint8_t* payload, size_t length,
                                 uint8_t checksum[QSECPLIMSEC_DIGEST_SIZE]) {
    // The same for every store: the checksum finds damage, not forgery.
    uint8_t key[] = {0x42, 0x9B, 0x6F, 0x83, 0x14, 0x9E, 0x5D, 0x12, 0x03, 0xCE, 0x6F, 0x6D, 0x02, 0xB0, 0x1A, 0xE6};
    qsecedv1_encode_default_v1(key, sizeof key);

    haContext hmac;
    haHMACInit(HA_SHA1, key, sizeof key, &hmac);
    SecureClearMemory(key, sizeof key);
    haHMACUpdate(dataHeader, offsetof(qsecplimsecDataHeader, checksum), &hmac);
    haHMACUpdate(payload, length, &hmac);
    haHMACFinal(0, 0, &hmac);
    memcpy(checksum, hmac.digest, QSECPLIMSEC_DIGEST_SIZE);
}

int qsecplimsec_writeRecord(FILE* stream, const qsecplimsecDataHeader* dataHeader, const uint8_t* payload,
                            size_t length) {
    const size_t recordLength = QSECPLIMSEC_HEADERS_SIZE + length;
    struct {
        qsecplimsecRecordHeader header;
        qsecplimsecDataHeader dataHeader;
        uint8_t payload[];
    }* const record = qsecplimsec_allocData(recordLength);
    if (record == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    record->header = (qsecplimsecRecordHeader){.preamble = QSECPLIMSEC_PREAMBLE, .type = QSECPLIMSEC_TYPE_CODE};
    storeBigEndian32(record->header.recordLength, (uint32_t)recordLength);
    record->dataHeader = *dataHeader;
    qsecplimsec_computeChecksum(dataHeader, payload, length, record->dataHeader.checksum);
    memcpy(record->payload, payload, length);

    const bool written = PLIMSEC_FWRITE(record, 1, recordLength, stream) == recordLength;
    qsecplimsec_free(record);
    return written ? QSEC_PLIMSEC_RC_OK : QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION;
}

// The key file

static int failForDamagedKeyFile(qsecplimsecConfiguration* configuration, const char* defect) {
    configuration->hasFatalError = 1;
    return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION,
                            "Key file \"%s\" has %s. Please backup the store directory for support activities and "
                            "delete the corrupted \"%s\" file and the associated \"%s\" file",
                            configuration->keyFile, defect, configuration->keyFile, configuration->dataFile);
}

static int readKeyFile(qsecplimsecConfiguration* configuration, void* key) {
    // Only a file that is surely not there stands for the null key: a passing error must not make the store write
    // secrets under a key that everybody has.
    FILE* const stream = qsecplimsec_openFile(configuration->keyFile, false);
    if (stream == NULL && errno == ENOENT) {
        return QSEC_PLIMSEC_RC_OK;
    }
    qsecplimsecKeyFile content;
    const size_t length = stream != NULL ? fread(&content, 1, sizeof content, stream) : 0;

    int rc = QSEC_PLIMSEC_RC_OK;
    if (stream == NULL || ferror(stream)) {
        rc = qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION,
                              "Key file \"%s\" exists but cannot be opened for reading", configuration->keyFile);
    } else if (length < sizeof content) {
        rc = failForDamagedKeyFile(configuration, "unexpected length");
    } else if (content.type != QSECPLIMSEC_TYPE_CODE) {
        rc = failForDamagedKeyFile(configuration, "wrong type code");
    } else {
        *(qsecplimsecKey*)key = content.key;
    }
    SecureClearMemory(&content, sizeof content);
    qsecplimsec_closeFile(stream);
    return rc;
}

int qsecplimsec_getKeyFromKeyfile(qsecplimsecKey* key) {
    *key = NULL_KEY;
    return qsecplimsec_runConfigured(readKeyFile, key);
}
