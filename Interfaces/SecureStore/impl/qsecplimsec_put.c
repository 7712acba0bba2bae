// Inserting, replacing and deleting records.
//
// A replacement puts the new record on disk before it marks the old one, so at every moment one of them is in force. A
// crash in between leaves both active: readers find the older one, and the next put marks both.
#include <errno.h>
#include <stdlib.h>
#include <string.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"

static const char KEY_CHARACTERS[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ_/0123456789.-_";

typedef struct Put {
    const char* value;  ///< Null for a deletion.
    bool plain;
    char ident[QSEC_PLIMSEC_MAX_RECORD_KEY];
    qsecplimsecKey key;
    bool together;  ///< One of several changes. They fail where damage may hide a record that had to be deleted.
    bool deletedAny;
    long* replaced;  ///< Where the active records with the key start, oldest first.
    size_t replacedCount;
} Put;

qsecPlimsecPutRecordAPI* Quenda_qsecPlimsecPutRecordAPIGet(void) {
    qsecPlimsecPutRecordAPI* const request = qsecplimsec_allocData(sizeof *request);
    qsecPlimsecPutOptions* const options = qsecplimsec_allocData(sizeof *options);
    if (request == NULL || options == NULL) {
        qsecplimsec_free(request);
        qsecplimsec_free(options);
        return NULL;
    }
    request->pOptions = options;
    request->guard = options->guard = QSEC_PLIMSEC_GUARD;
    return request;
}

void Quenda_qsecPlimsecPutRecordAPIRelease(qsecPlimsecPutRecordAPI* request) {
    if (request != NULL) {
        qsecplimsec_ProcessingInfoFree(request->out_pProcessingInfo);
        qsecplimsec_free(request->pOptions);
        qsecplimsec_free(request);
    }
}

// Deletion bytes

/// The caller has the message for a failed write.
static int setDeletionByte(FILE* file, const Put* put, long recordStart, int value) {
    if (fseek(file, recordStart + QSECPLIMSEC_DELETION_OFFSET, SEEK_SET) != 0) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION,
                                "Failed seeking to the delete flag of the '%s' record" QSECPLIMSEC_REPAIR_ADVICE,
                                QSECPLIMSEC_SHOWN(put->ident));
    }
    return PLIMSEC_FPUTC(value, file) != EOF ? QSEC_PLIMSEC_RC_OK : QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION;
}

/// Marks records and flushes; the oldest, which is in force, goes last. `unmarked` receives how many of the first ones
/// were not reached.
static int markDeleted(FILE* file, const Put* put, const long* recordStarts, size_t count, size_t* unmarked) {
    int rc = QSEC_PLIMSEC_RC_OK;
    *unmarked = count;
    while (*unmarked > 0 && (rc = setDeletionByte(file, put, recordStarts[*unmarked - 1], 1)) == QSEC_PLIMSEC_RC_OK) {
        --*unmarked;
    }
    if (rc == QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION || (rc == QSEC_PLIMSEC_RC_OK && !qsecplimsec_flushToDisk(file))) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Failed marking the '%s' record deleted",
                                QSECPLIMSEC_SHOWN(put->ident));
    }
    return rc;
}

// Insertion

static int appendRecord(FILE* file, const Put* put, long endOfFile) {
    size_t length;
    uint8_t* payload;
    int rc = qsecplimsec_getPayloadRecordDataFromApplicationData(put->plain, false, 0, put->value, &put->key, &length,
                                                                 &payload);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    qsecplimsecDataHeader header = {.isStoredAsPlaintext = put->plain};
    memcpy(header.ident, put->ident, sizeof header.ident);
    qsecplimsec_getEnvironmentInfo(&header.environment);
    rc = fseek(file, endOfFile, SEEK_SET) == 0 ? qsecplimsec_writeRecord(file, &header, payload, length)
                                               : QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION;
    qsecplimsec_free(payload);

    if (rc == QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION) {
        return qsecplimsec_fail(rc, "Writing record '%s'", QSECPLIMSEC_SHOWN(put->ident));
    }
    if (rc == QSEC_PLIMSEC_RC_OK && !qsecplimsec_flushToDisk(file)) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION,
                                "Succeed fwrite record '%s' but failed in flushing", QSECPLIMSEC_SHOWN(put->ident));
    }
    return rc;
}

/// Takes back a failed insertion, whose failure has been reported. The new record goes only when the old ones are
/// active again; otherwise it is all that is left of the key.
static void undoInsertion(FILE* file, const Put* put, size_t firstMarked, long formerEnd) {
    for (size_t i = firstMarked; i < put->replacedCount; ++i) {
        if (setDeletionByte(file, put, put->replaced[i], 0) != QSEC_PLIMSEC_RC_OK) {
            return;
        }
    }
    // A flush may fail here as it did before. The file's content is right all the same.
    if (firstMarked < put->replacedCount) {
        PLIMSEC_SYSTEM_FLUSH(file);
    }
    if (qsecplimsec_truncate(file, formerEnd)) {
        PLIMSEC_SYSTEM_FLUSH(file);
    }
}

static int insert(FILE* file, const Put* put, long endOfFile) {
    size_t unmarked = put->replacedCount;
    int rc = appendRecord(file, put, endOfFile);
    if (rc == QSEC_PLIMSEC_RC_OK && put->replacedCount > 0) {
        rc = markDeleted(file, put, put->replaced, put->replacedCount, &unmarked);
    }
    if (rc != QSEC_PLIMSEC_RC_OK) {
        undoInsertion(file, put, unmarked, endOfFile);
    }
    return rc;
}

// The scan

static bool isActiveRecordOf(const Put* put, const qsecplimsecScan* scan) {
    return !scan->isFinal && !scan->dataHeader.isDeleted &&
           memcmp(scan->dataHeader.ident, put->ident, sizeof put->ident) == 0;
}

static int insertionCallback(qsecplimsecScan* scan, void* context) {
    Put* const put = context;
    if (scan->isFinal) {
        return insert(scan->file, put, scan->recordStart);
    }
    if (isActiveRecordOf(put, scan)) {
        long* const replaced = realloc(put->replaced, (put->replacedCount + 1) * sizeof *replaced);
        if (replaced == NULL) {
            return QSEC_PLIMSEC_RC_LOW_MEMORY;
        }
        put->replaced = replaced;
        put->replaced[put->replacedCount++] = scan->recordStart;
    }
    return QSEC_PLIMSEC_RC_OK;
}

/// Marks at once: a deletion must reach a damaged record before the scan stops there.
static int deletionCallback(qsecplimsecScan* scan, void* context) {
    Put* const put = context;
    if (!isActiveRecordOf(put, scan)) {
        return QSEC_PLIMSEC_RC_OK;
    }
    put->deletedAny = true;
    size_t unmarked;
    return markDeleted(scan->file, put, &scan->recordStart, 1, &unmarked);
}

static int scanAndWrite(FILE* file, Put* put) {
    if (put->value != NULL) {
        return qsecplimsec_genericLooper(file, put, insertionCallback, false, 0);
    }
    const int rc = qsecplimsec_genericLooper(file, put, deletionCallback, false, 0);
    if (!put->deletedAny && (rc == QSEC_PLIMSEC_RC_OK || (rc == QSEC_PLIMSEC_RC_FILE_CORRUPTION && !put->together))) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_RECORD_NOT_FOUND, "Record with key '%s' not found in secure storage",
                                QSECPLIMSEC_SHOWN(put->ident));
    }
    return rc;
}

// Changes

typedef struct Changes {
    const qsecplimsecChange* list;
    size_t count;
    bool together;  ///< Otherwise there is one.
} Changes;

static int applyChange(FILE* file, const qsecplimsecChange* change, bool together) {
    Put put = {.value = change->value, .plain = change->plain, .together = together};
    qsecplimsec_strCopyFromNullTermToBlankPadded(put.ident, change->recordKey);
    qsecplimsec_normalizeIdent(put.ident);
    int rc = qsecplimsec_getKeyFromKeyfile(&put.key);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = fseek(file, 0, SEEK_SET) == 0
                 ? scanAndWrite(file, &put)
                 : qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, "Failed seeking to the start of the data file");
    }
    SecureClearMemory(&put.key, sizeof put.key);
    free(put.replaced);
    return rc;
}

static int applyEach(FILE* file, const Changes* changes) {
    for (size_t i = 0; i < changes->count; ++i) {
        const size_t formerMessages = strlen(qsecplimsec_errorText());
        const int rc = applyChange(file, &changes->list[i], true);
        if (rc < 0) {
            return rc;
        }
        qsecplimsec_rewindErrorText(formerMessages);  // that there was nothing to delete
    }
    return QSEC_PLIMSEC_RC_OK;
}

static int applyInPlace(FILE* file, const Changes* changes) {
    qsecplimsecImage before;
    int rc;
    if (!qsecplimsec_takeImage(file, &before)) {
        rc = qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, "Failed reading the data file");
    } else if ((rc = applyEach(file, changes)) != QSEC_PLIMSEC_RC_OK && !qsecplimsec_restoreImage(file, &before)) {
        qsecplimsec_trace(1, "Failed restoring the data file");
    }
    qsecplimsec_freeImage(&before);
    return rc;
}

/// In the file itself no order of the writes keeps a set of records readable throughout: a reader takes the oldest
/// active record of each key, and wants them side by side.
static int applyTogether(FILE** file, const char* path, const Changes* changes) {
    FILE* draft;
    int rc = qsecplimsec_createStandIn(path, &draft);
    if (draft == NULL) {
        return rc == QSEC_PLIMSEC_RC_OK ? applyInPlace(*file, changes) : rc;
    }
    if (qsecplimsec_copyWhole(*file, draft) && qsecplimsec_flushToDisk(draft)) {
        rc = applyEach(draft, changes);
    } else {
        rc = qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "EOF at writing record data to temporary file");
    }
    qsecplimsec_closeFile(draft);
    qsecplimsec_closeFile(*file);  // Windows replaces no file that is open
    *file = NULL;
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = qsecplimsec_publishDraft(path);
    }
    qsecplimsec_discardDraft(path);
    return rc;
}

static int openOrCreate(const char* path, FILE** file) {
    *file = qsecplimsec_openFile(path, true);
    if (*file != NULL) {
        return QSEC_PLIMSEC_RC_OK;
    }
    // Creating would empty a file that is there.
    return errno == ENOENT ? createLimitedAccessFile(path, file, true) : qsecplimsec_failToOpen(path);
}

static int putLocked(qsecplimsecConfiguration* configuration, void* context) {
    const Changes* const changes = context;
    FILE* file;
    int rc = openOrCreate(configuration->dataFile, &file);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = qsecplimsec_refuseRemnants();
    }
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = changes->together ? applyTogether(&file, configuration->dataFile, changes)
                               : applyChange(file, changes->list, false);
    }
    qsecplimsec_closeFile(file);
    return rc;
}

// The requests

static int checkArguments(const char* key, const char* value, bool plain) {
    if (strlen(key) > QSEC_PLIMSEC_MAX_RECORD_KEY) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_RECORD_KEY_FORMAT,
                                "Record key \"%s\" is longer than the permitted length of %d characters", key,
                                QSEC_PLIMSEC_MAX_RECORD_KEY);
    }
    if (value == NULL) {
        return QSEC_PLIMSEC_RC_OK;
    }
    const size_t permitted = strspn(key, KEY_CHARACTERS);
    if (key[permitted] != '\0') {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_RECORD_KEY_FORMAT,
                                "Record key \"%s\" contains illegal character at index %d. Allowed are only \"%s\"",
                                key, (int)permitted, KEY_CHARACTERS);
    }
    if (key[0] == '/' || strchr(key, '/') == NULL) {
        return qsecplimsec_fail(
            QSEC_PLIMSEC_RC_RECORD_KEY_FORMAT,
            "Record key \"%s\" either does not contain a \"/\" character at all or it contains it at the very first "
            "position. Valid record keys start with a non-initial namespace prefix, followed by the slash character, "
            "followed by other characters.",
            key);
    }
    const int limit = plain ? QSEC_PLIMSEC_MAX_PLAIN_VALUE : QSEC_PLIMSEC_MAX_ENCRYPTED_VALUE;
    if (strlen(value) > (size_t)limit) {
        return qsecplimsec_fail(
            QSEC_PLIMSEC_RC_VALUE_TOO_LONG,
            "Record data for key \"%s\" is longer than the permitted length of %d characters for %s character data",
            key, limit, plain ? "plaintext" : "encrypted");
    }
    return QSEC_PLIMSEC_RC_OK;
}

static int putRecords(qsecplimsecConfiguration* configuration, void* argument) {
    const Changes* const changes = argument;
    for (const qsecplimsecChange* change = changes->list; change < changes->list + changes->count; ++change) {
        const int rc = checkArguments(change->recordKey != NULL ? change->recordKey : "", change->value, change->plain);
        if (rc != QSEC_PLIMSEC_RC_OK) {
            return rc;
        }
        if (change->value != NULL && !change->plain) {
            qsecplimsec_prepareRandom();
        }
    }
    return qsecplimsec_runLocked(configuration, putLocked, argument);
}

void Quenda_qsecPlimsecPutRecord(qsecPlimsecPutRecordAPI* request) {
    const qsecplimsecChange change = {request->in_pRecordKey, request->in_pValue, request->in_isPlaintext == 1};
    qsecplimsec_runRequest(putRecords, &(Changes){&change, 1, false}, &request->out_pProcessingInfo);
}

qsecPlimsecProcessingInfo* qsecplimsec_putTogether(const qsecplimsecChange* changes, size_t count) {
    qsecPlimsecProcessingInfo* info = NULL;
    qsecplimsec_runRequest(putRecords, &(Changes){changes, count, true}, &info);
    return info;
}
