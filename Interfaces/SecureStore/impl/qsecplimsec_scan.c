// The walk over the records of a data file.
//
// The file is read in large blocks, and its size is taken once after each of them. So a reader without the lock still
// notices a writer whose work it may have seen a part of.
#include <errno.h>
#include <limits.h>
#include <stdlib.h>
#include <string.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"
#include "kernel/flat/big_endian.h"
#include "kernel/flat/mem_bytes.h"
#include "kernel/thr/thr.h"

#define DAMAGED(format, ...) \
    qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, format QSECPLIMSEC_REPAIR_ADVICE, ##__VA_ARGS__)

enum { WINDOW_SIZE = 64 * 1024, PREAMBLE_SIZE = sizeof QSECPLIMSEC_PREAMBLE - 1, SIZE_UNKNOWN = -1 };

typedef struct qsecplimsecReader {
    FILE* file;
    long position;
    long expectedSize;  ///< 0: any.
    long fileSize;      ///< As it was after the window was read, or `SIZE_UNKNOWN`.
    bool readFailed;    ///< From then on a short read does not prove that the file ends.
    bool frameBroken;   ///< The present record's header is wrong, or it ends outside the file.
    long windowStart;
    size_t windowLength;
    uint8_t window[WINDOW_SIZE];
} Reader;

// Bytes

static bool isInWindow(const Reader* reader) {
    return reader->position >= reader->windowStart &&
           (size_t)(reader->position - reader->windowStart) < reader->windowLength;
}

static bool moveWindow(Reader* reader) {
    clearerr(reader->file);
    const bool sought = fseek(reader->file, reader->position, SEEK_SET) == 0;
    reader->windowStart = reader->position;
    reader->windowLength = sought ? fread(reader->window, 1, WINDOW_SIZE, reader->file) : 0;
    reader->readFailed |= !sought || ferror(reader->file);
    reader->fileSize = SIZE_UNKNOWN;
    return reader->windowLength > 0;
}

static size_t readBytes(Reader* reader, void* buffer, size_t length) {
    size_t done = 0;
    while (done < length && (isInWindow(reader) || moveWindow(reader))) {
        const size_t offset = reader->position - reader->windowStart;
        const size_t available = reader->windowLength - offset;
        const size_t count = length - done < available ? length - done : available;
        memcpy((uint8_t*)buffer + done, reader->window + offset, count);
        done += count;
        reader->position += (long)count;
    }
    return done;
}

/// Whether a preamble begins at `from` or after it, and before `limit`. Moves the reader.
static bool findsPreamble(Reader* reader, long from, long limit) {
    enum { STEP = 4096, OVERLAP = PREAMBLE_SIZE - 1 };
    uint8_t piece[STEP + OVERLAP];
    for (size_t length = sizeof piece; from < limit && length == sizeof piece; from += STEP) {
        reader->position = from;
        length = readBytes(reader, piece, (limit - from < STEP ? limit - from : STEP) + OVERLAP);
        if (MemFindMem(piece, length, QSECPLIMSEC_PREAMBLE, PREAMBLE_SIZE) != NULL) {
            return true;
        }
    }
    return false;
}

// One record

static long endOfRecord(const qsecplimsecScan* scan) {
    return scan->recordStart + QSECPLIMSEC_HEADERS_SIZE + (long)scan->payloadLength;
}

static void debugDataHeader(const qsecplimsecDataHeader* header) {
    const time_t created = (time_t)loadBigEndian64(header->environment.creationTime);
    struct tm fields;
    char text[64];
    const bool shown =
        ThrGmtime(&created, &fields) != NULL && strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &fields) > 0;

    qsecplimsec_debugLine(105, "ident=%s in dataHeader", QSECPLIMSEC_SHOWN(header->ident));
    qsecplimsec_debugLine(106, "creationGMT=%s in dataHeader", shown ? text : "strftime failed!");
    qsecplimsec_debugLine(107, "user=%s in dataHeader", QSECPLIMSEC_SHOWN(header->environment.user));
    qsecplimsec_debugLine(108, "hostname=%s in dataHeader", QSECPLIMSEC_SHOWN(header->environment.hostname));
    qsecplimsec_debugLine(109, "dataHeader.isDeleted=%d", header->isDeleted);
    qsecplimsec_debugLine(110, "dataHeader.isStoredAsPlaintext=%d", header->isStoredAsPlaintext);
    qsecplimsec_debugLine(111, "dataHeader.isBinaryData=%d", header->isBinaryData);
}

/// Reads both headers of the next record, or sets `isFinal`.
static int readHeaders(qsecplimsecScan* scan) {
    Reader* const reader = scan->reader;
    scan->recordStart = reader->position;
    const unsigned long offset = scan->recordStart;
    QSECPLIMSEC_DEBUG(scan->debug, 101, "ftellRet=%ld filePosRecordBegin", scan->recordStart);

    qsecplimsecRecordHeader header;
    size_t length = readBytes(reader, &header, sizeof header);
    QSECPLIMSEC_DEBUG(scan->debug, 102, "freadRet=%zu expect record header size 24", length);
    if (length == 0 && !reader->readFailed) {
        scan->isFinal = true;
        return QSEC_PLIMSEC_RC_OK;
    }
    if (length < sizeof header) {
        return DAMAGED("Premature end of file when reading record header at offset %lu", offset);
    }
    if (memcmp(header.preamble, QSECPLIMSEC_PREAMBLE, PREAMBLE_SIZE) != 0) {
        return DAMAGED("Corrupted preamble found at offset %lu", offset);
    }
    const size_t recordLength = loadBigEndian32(header.recordLength);
    QSECPLIMSEC_DEBUG(scan->debug, 103, "recordLength=%zu ICM15", recordLength);
    if (recordLength < QSECPLIMSEC_HEADERS_SIZE || recordLength > QSECPLIMSEC_MAX_RECORD_LENGTH) {
        return DAMAGED("Corrupted record length found at offset %lu", offset);
    }
    if (header.type != QSECPLIMSEC_TYPE_CODE) {
        return DAMAGED("Corrupted record type indicator found at offset %lu", offset);
    }
    scan->payloadLength = recordLength - QSECPLIMSEC_HEADERS_SIZE;

    length = readBytes(reader, &scan->dataHeader, sizeof scan->dataHeader);
    QSECPLIMSEC_DEBUG(scan->debug, 104, "freadRet=%zu number of 152 byte data header", length);
    if (length < sizeof scan->dataHeader) {
        return DAMAGED("Truncated record header found at offset %lu", offset);
    }
    qsecplimsec_normalizeIdent(scan->dataHeader.ident);
    if (scan->debug) {
        debugDataHeader(&scan->dataHeader);
    }
    return QSEC_PLIMSEC_RC_OK;
}

/// Moves past the record, if the file reaches that far. Only a size that is not known costs real seeks.
static int passRecord(qsecplimsecScan* scan) {
    Reader* const reader = scan->reader;
    const qsecplimsecDataHeader* const header = &scan->dataHeader;
    const bool mustSeek = reader->fileSize == SIZE_UNKNOWN;
    const long next = endOfRecord(scan);
    QSECPLIMSEC_DEBUG(scan->debug, 115, "nextRecordPos=%zu advanced", (size_t)next);

    int sought = mustSeek ? fseek(reader->file, 0, SEEK_END) : 0;
    QSECPLIMSEC_DEBUG(scan->debug, 116, "fseekRet=%d SEEK_END", sought);
    if (sought != 0) {
        return DAMAGED("Failed seeking pass the '%s' record; Seeking end of file failed",
                       QSECPLIMSEC_SHOWN(header->ident));
    }
    reader->fileSize = mustSeek ? ftell(reader->file) : reader->fileSize;
    const int error = errno;
    QSECPLIMSEC_DEBUG(scan->debug, 117, "ftellRet=%ld", reader->fileSize);
    if (reader->fileSize < 0) {
        return DAMAGED("Failed seeking pass the '%s' record; ftell at eof failed; errno %d",
                       QSECPLIMSEC_SHOWN(header->ident), error);
    }
    if (reader->expectedSize != 0 && reader->fileSize != reader->expectedSize) {
        return DAMAGED("While scanning the data file, a size change was detected");
    }
    if (reader->fileSize < next) {
        reader->frameBroken = true;
        return DAMAGED("Failed seeking pass the '%s' record", QSECPLIMSEC_SHOWN(header->ident));
    }

    sought = mustSeek ? fseek(reader->file, next, SEEK_SET) : 0;
    QSECPLIMSEC_DEBUG(scan->debug, 118, "fseekRet=%d SEEK_SET", sought);
    if (sought != 0) {
        return DAMAGED("Failed seeking pass the '%s' record; Absolute seeking to next record failed",
                       QSECPLIMSEC_SHOWN(header->ident));
    }
    reader->position = next;
    return QSEC_PLIMSEC_RC_OK;
}

// The walk

static int checkFinalSize(const qsecplimsecScan* scan) {
    if (fseek(scan->file, 0, SEEK_END) != 0) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, "Internal error: fseek end of data file failed");
    }
    const long size = ftell(scan->file);
    QSECPLIMSEC_DEBUG(scan->debug, 119, "ftellRet=%ld after fread returned 0", size);
    if (size < 0) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION,
                                "Internal error: ftell failed after fread returned zero");
    }
    if (size != scan->reader->expectedSize) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION,
                                "While scanning the data file, a size change was detected after fread returned zero");
    }
    return QSEC_PLIMSEC_RC_OK;
}

static int finish(qsecplimsecScan* scan, void* context, qsecplimsecCallback callback) {
    int rc = scan->reader->expectedSize != 0 ? checkFinalSize(scan) : QSEC_PLIMSEC_RC_OK;
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = callback(scan, context);
        QSECPLIMSEC_DEBUG(scan->debug, 120, "rc=%d final callback result", rc);
    }
    return rc;
}

static int walk(qsecplimsecScan* scan, void* context, qsecplimsecCallback callback) {
    for (;;) {
        int rc = readHeaders(scan);
        scan->reader->frameBroken = rc != QSEC_PLIMSEC_RC_OK;
        if (rc != QSEC_PLIMSEC_RC_OK) {
            return rc;
        }
        if (scan->isFinal) {
            return finish(scan, context, callback);
        }

        QSECPLIMSEC_DEBUG(scan->debug, 112, "ftellRet=%ld", scan->reader->position);
        rc = callback(scan, context);
        QSECPLIMSEC_DEBUG(scan->debug, 113, "rc=%d callback result", rc);
        QSECPLIMSEC_DEBUG(scan->debug, 114, "callbackExitLoop=%u", (unsigned)scan->exitLoop);
        if (rc == QSEC_PLIMSEC_RC_OK && !scan->exitLoop) {
            rc = passRecord(scan);
        }
        if (rc != QSEC_PLIMSEC_RC_OK || scan->exitLoop) {
            return rc;
        }
    }
}

static bool stoppedAtTornRecord(const qsecplimsecScan* scan) {
    Reader* const reader = scan->reader;
    return reader->frameBroken && !findsPreamble(reader, scan->recordStart + 1, LONG_MAX) && !reader->readFailed;
}

static int runScan(FILE* file, void* context, qsecplimsecCallback callback, bool debug, long expectedSize,
                   long* tornAt) {
    Reader* const reader = malloc(sizeof *reader);
    if (reader == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    memset(reader, 0, offsetof(Reader, window));
    reader->file = file;
    reader->position = ftell(file);
    reader->expectedSize = expectedSize;

    qsecplimsecScan scan = {.file = file, .debug = debug, .reader = reader};
    const int rc = walk(&scan, context, callback);
    if (tornAt != NULL && rc == QSEC_PLIMSEC_RC_FILE_CORRUPTION && stoppedAtTornRecord(&scan)) {
        *tornAt = scan.recordStart;
    }
    free(reader);
    return rc;
}

int qsecplimsec_genericLooper(FILE* dataFile, void* context, qsecplimsecCallback callback, bool debug,
                              long expectedSize) {
    return runScan(dataFile, context, callback, debug, expectedSize, NULL);
}

int qsecplimsec_scanToTornRecord(FILE* dataFile, void* context, qsecplimsecCallback callback, long* tornAt) {
    *tornAt = QSECPLIMSEC_NOT_TORN;
    return runScan(dataFile, context, callback, false, 0, tornAt);
}

// For callbacks

static const char PREMATURE_END[] =
    "Premature end of file when reading %d bytes of payload data for the '%s' record" QSECPLIMSEC_REPAIR_ADVICE;

static int readVerified(qsecplimsecScan* scan, const char* prematureEnd, uint8_t* payload) {
    const qsecplimsecDataHeader* const header = &scan->dataHeader;
    scan->reader->position = scan->recordStart + QSECPLIMSEC_HEADERS_SIZE;
    const size_t length = readBytes(scan->reader, payload, scan->payloadLength);
    QSECPLIMSEC_DEBUG(scan->debug, 121, "freadRet=%zu record data length", length);
    if (length < scan->payloadLength) {
        scan->reader->frameBroken = true;
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, prematureEnd, (int)scan->payloadLength,
                                QSECPLIMSEC_SHOWN(header->ident));
    }
    uint8_t checksum[QSECPLIMSEC_DIGEST_SIZE];
    qsecplimsec_computeChecksum(header, payload, length, checksum);
    if (memcmp(checksum, header->checksum, sizeof checksum) != 0) {
        return DAMAGED("Checksum over data header and payload is incorrect for the '%s' record",
                       QSECPLIMSEC_SHOWN(header->ident));
    }
    return QSEC_PLIMSEC_RC_OK;
}

int qsecplimsec_readPayload(qsecplimsecScan* scan, const char* prematureEnd, uint8_t** payload) {
    *payload = qsecplimsec_allocData(scan->payloadLength);
    const int rc = *payload != NULL ? readVerified(scan, prematureEnd, *payload) : QSEC_PLIMSEC_RC_LOW_MEMORY;
    if (rc != QSEC_PLIMSEC_RC_OK) {
        qsecplimsec_free(*payload);
        *payload = NULL;
    }
    return rc;
}

int qsecplimsec_readValue(qsecplimsecScan* scan, const qsecplimsecKey* key, qsecplimsecValue* value, int* keyKind) {
    *value = (qsecplimsecValue){0};
    uint8_t* payload;
    int rc = qsecplimsec_readPayload(scan, PREMATURE_END, &payload);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = qsecplimsec_getPayloadApplicationDataFromRecordData(scan->payloadLength, payload, &scan->dataHeader,
                                                                 scan->dataHeader.isStoredAsPlaintext != 0, key, NULL,
                                                                 value, keyKind);
    }
    qsecplimsec_free(payload);
    return rc;
}

int qsecplimsec_checkNothingIsHidden(qsecplimsecScan* scan) {
    if (!findsPreamble(scan->reader, scan->recordStart + 1, endOfRecord(scan))) {
        return QSEC_PLIMSEC_RC_OK;
    }
    // The preamble may be a part of its value. Then the checksum still holds for the record as it was written.
    qsecplimsecScan undeleted = *scan;
    undeleted.dataHeader.isDeleted = 0;
    uint8_t* payload;
    const int rc = qsecplimsec_readPayload(&undeleted, PREMATURE_END, &payload);
    qsecplimsec_free(payload);
    if (rc == QSEC_PLIMSEC_RC_FILE_CORRUPTION) {
        return DAMAGED("Corrupted record length found at offset %lu", (unsigned long)scan->recordStart);
    }
    return rc;
}
