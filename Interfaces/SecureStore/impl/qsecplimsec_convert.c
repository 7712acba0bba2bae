// Rewriting the data file, perhaps under a new key.
//
// The files are rewritten in place, so that they keep their owner and their links. What a process leaves when it is
// killed, and what mends it:
//
//   while it rehearses or copies                 nothing has changed
//   once a backup is there, until the last step  the backups are whole: restore them
//   between the removals of the two backups      a key backup alone, and the work is done: remove it
#include <errno.h>
#include <string.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"

typedef struct Conversion {
    const qsecplimsecConfiguration* paths;
    qsecPlimsecConvertAPI* request;
    const qsecplimsecKey* newKey;  ///< Null keeps the key.
    qsecplimsecKey currentKey;
    bool hasDataFile;
    bool replacesKeyFile;  ///< There is a new key and an old key file.
    long tornAt;           ///< The torn last record, which is left out.
    FILE* target;          ///< Null in the rehearsal.
} Conversion;

qsecPlimsecConvertAPI* qsecPlimsecConvertAPIGet(void) {
    qsecPlimsecConvertAPI* const request = qsecplimsec_allocData(sizeof *request);
    if (request != NULL) {
        request->guard = QSEC_PLIMSEC_GUARD;
    }
    return request;
}

void qsecPlimsecConvertAPIRelease(qsecPlimsecConvertAPI* request) {
    if (request != NULL) {
        qsecplimsec_ProcessingInfoFree(request->out_pProcessingInfo);
        qsecplimsec_free(request);
    }
}

// One record

static int emit(const Conversion* conversion, const qsecplimsecScan* scan, const uint8_t* payload, size_t length) {
    if (conversion->target == NULL) {
        return QSEC_PLIMSEC_RC_OK;
    }
    const int rc = qsecplimsec_writeRecord(conversion->target, &scan->dataHeader, payload, length);
    if (rc == QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION) {
        qsecplimsec_trace(1, "EOF at writing record data to temporary file");
    }
    return rc;
}

static int emitUnderNewKey(const Conversion* conversion, const qsecplimsecScan* scan, const qsecplimsecValue* value) {
    size_t length;
    uint8_t* payload;
    int rc = qsecplimsec_getPayloadRecordDataFromApplicationData(value->wasPlain, true, value->length, value->text,
                                                                 conversion->newKey, &length, &payload);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        ++*(value->wasPlain ? &conversion->request->out_nPlainConverted
                            : &conversion->request->out_nEncryptedConverted);
        rc = emit(conversion, scan, payload, length);
        qsecplimsec_free(payload);
    }
    return rc;
}

static int convertPayload(const Conversion* conversion, const qsecplimsecScan* scan, const uint8_t* payload) {
    const bool isRehearsal = conversion->target == NULL;
    qsecplimsecValue value;
    int keyKind;
    int rc = qsecplimsec_getPayloadApplicationDataFromRecordData(
        scan->payloadLength, payload, &scan->dataHeader, scan->dataHeader.isStoredAsPlaintext != 0,
        &conversion->currentKey, conversion->newKey, &value, &keyKind);
    if (rc == QSEC_PLIMSEC_RC_INCORRECT_KEY) {
        conversion->request->out_nUnreadable += !isRehearsal;
        rc = emit(conversion, scan, payload, scan->payloadLength);
    } else if (rc != QSEC_PLIMSEC_RC_OK) {
        qsecplimsec_trace(1, "During conversion an error has occurred when reading the source record");
    } else if (!isRehearsal) {
        rc = emitUnderNewKey(conversion, scan, &value);
    }
    qsecplimsec_freeValue(&value);
    return rc;
}

static int convertCallback(qsecplimsecScan* scan, void* context) {
    static const char PREMATURE_END[] =
        "Premature end of file when reading %d bytes of payload data of the '%s' record " QSECPLIMSEC_REPAIR_ADVICE;
    const Conversion* const conversion = context;
    if (scan->isFinal) {
        return QSEC_PLIMSEC_RC_OK;
    }
    if (scan->dataHeader.isDeleted) {
        return qsecplimsec_checkNothingIsHidden(scan);
    }
    uint8_t* payload;
    int rc = qsecplimsec_readPayload(scan, PREMATURE_END, &payload);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = conversion->newKey != NULL ? convertPayload(conversion, scan, payload)
                                        : emit(conversion, scan, payload, scan->payloadLength);
        qsecplimsec_free(payload);
    }
    return rc;
}

// Before anything changes

static bool canOpenForUpdate(const char* path) {
    FILE* const file = qsecplimsec_openFile(path, true);
    qsecplimsec_closeFile(file);
    return file != NULL;
}

static int proveDataFileWritable(const Conversion* conversion) {
    const char* const path = conversion->paths->dataFile;
    if (!conversion->hasDataFile) {
        FILE* trial;
        const int rc = createLimitedAccessFile(path, &trial, true);
        qsecplimsec_closeFile(trial);
        return rc == QSEC_PLIMSEC_RC_OK ? qsecplimsec_removeFile(path) : rc;
    }
    if (!canOpenForUpdate(path)) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Data file \"%s\" cannot be opened for write",
                                path);
    }
    return QSEC_PLIMSEC_RC_OK;
}

/// Makes no trial file: an empty key file, left by a kill, would pass for a damaged store.
static int proveKeyFileWritable(const Conversion* conversion) {
    const char* const path = conversion->paths->keyFile;
    if (conversion->replacesKeyFile ? !canOpenForUpdate(path) : !qsecplimsec_isDirectoryWritable(path)) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Key file \"%s\" cannot be opened for write",
                                path);
    }
    return QSEC_PLIMSEC_RC_OK;
}

static int scanFile(const char* path, Conversion* conversion, long* tornAt) {
    *tornAt = QSECPLIMSEC_NOT_TORN;
    FILE* const file = qsecplimsec_openFile(path, false);
    if (file == NULL) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Data file \"%s\" cannot be opened for read",
                                path);
    }
    const int rc = qsecplimsec_scanToTornRecord(file, conversion, convertCallback, tornAt);
    qsecplimsec_closeFile(file);
    return rc;
}

/// Reads everything as the conversion will. Damage must stop it now: all that is after would be lost.
static int rehearse(Conversion* conversion) {
    const size_t formerMessages = strlen(qsecplimsec_errorText());
    int rc = qsecplimsec_getKeyFromKeyfile(&conversion->currentKey);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = scanFile(conversion->paths->dataFile, conversion, &conversion->tornAt);
    }
    if (rc != QSEC_PLIMSEC_RC_OK && conversion->tornAt == QSECPLIMSEC_NOT_TORN) {
        return rc;
    }
    qsecplimsec_rewindErrorText(formerMessages);  // the conversion will say it all again
    return QSEC_PLIMSEC_RC_OK;
}

/// The messages advise to restore whatever backup there is, so it appears only when it is whole.
static int backUp(const char* path, const char* backupPath, const char* kindInMessage) {
    FILE* backup;
    const int rc = qsecplimsec_createDraft(backupPath, &backup);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    FILE* const source = qsecplimsec_openFile(path, false);
    const bool copied = source != NULL && qsecplimsec_copyWhole(source, backup) && qsecplimsec_flushToDisk(backup);
    qsecplimsec_closeFile(source);
    qsecplimsec_closeFile(backup);
    if (!copied) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Cannot write to %s file \"%s\"", kindInMessage,
                                backupPath);
    }
    return qsecplimsec_publishDraft(backupPath);
}

static int makeBackups(const Conversion* conversion) {
    const qsecplimsecConfiguration* const paths = conversion->paths;
    int rc = conversion->hasDataFile ? backUp(paths->dataFile, paths->dataBackup, "backup") : QSEC_PLIMSEC_RC_OK;
    if (rc == QSEC_PLIMSEC_RC_OK && conversion->replacesKeyFile) {
        rc = backUp(paths->keyFile, paths->keyBackup, "key");
    }
    return rc;
}

// The changes

static int rewriteDataFile(Conversion* conversion) {
    const char* const path = conversion->paths->dataFile;
    int rc = createLimitedAccessFile(path, &conversion->target, true);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    long tornAt;
    rc = scanFile(conversion->paths->dataBackup, conversion, &tornAt);
    if (tornAt != QSECPLIMSEC_NOT_TORN && tornAt == conversion->tornAt) {
        rc = QSEC_PLIMSEC_RC_OK;
    }
    if (rc == QSEC_PLIMSEC_RC_OK && !qsecplimsec_flushToDisk(conversion->target)) {
        rc = qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Failed flushing '%s' to disk.", path);
    }
    qsecplimsec_closeFile(conversion->target);
    conversion->target = NULL;
    return rc;
}

static bool writeKey(FILE* file, const qsecplimsecKey* key) {
    qsecplimsecKeyFile content = {.magic = QSECPLIMSEC_KEY_MAGIC, .type = QSECPLIMSEC_TYPE_CODE, .key = *key};
    qsecplimsec_getEnvironmentInfo(&content.environment);
    const bool written = PLIMSEC_FWRITE(&content, 1, sizeof content, file) == sizeof content;
    SecureClearMemory(&content, sizeof content);
    return written && qsecplimsec_flushToDisk(file);
}

static int failToWriteKey(const Conversion* conversion) {
    const qsecplimsecConfiguration* const paths = conversion->paths;
    qsecplimsec_removeFile(paths->keyFile);
    qsecplimsec_discardDraft(paths->keyFile);
    if (!conversion->hasDataFile && !conversion->replacesKeyFile) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Cannot write new key into key file \"%s\"",
                                paths->keyFile);
    }
    return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION,
                            "Cannot write new key into key file \"%s\". Please manually restore \"%s\" and \"%s\" from "
                            "\"%s\" and \"%s\" respectively",
                            paths->keyFile, paths->dataFile, paths->keyFile, paths->dataBackup, paths->keyBackup);
}

/// A store's first key file goes through a draft: there is no backup that would mend a part of it.
static int installNewKey(const Conversion* conversion) {
    const char* const path = conversion->paths->keyFile;
    const bool inPlace = conversion->replacesKeyFile;
    FILE* file;
    int rc = inPlace ? createLimitedAccessFile(path, &file, true) : qsecplimsec_createDraft(path, &file);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        const bool written = writeKey(file, conversion->newKey);
        qsecplimsec_closeFile(file);
        if (!written || (!inPlace && qsecplimsec_publishDraft(path) != QSEC_PLIMSEC_RC_OK)) {
            rc = failToWriteKey(conversion);
        }
    }
    if (rc != QSEC_PLIMSEC_RC_OK) {
        qsecplimsec_removeFile(conversion->paths->dataFile);  // its key is nowhere
    }
    return rc;
}

static int rewrite(Conversion* conversion) {
    const int rc = conversion->hasDataFile ? rewriteDataFile(conversion) : QSEC_PLIMSEC_RC_OK;
    if (rc != QSEC_PLIMSEC_RC_OK || conversion->newKey == NULL) {
        return rc;
    }
    if (conversion->request->out_nEncryptedConverted == 0 && conversion->request->out_nUnreadable > 0) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_INCORRECT_KEY,
                                "No encrypted record in the secure storage could be successfully converted to the new "
                                "key because none was readable with the current key or the default key; no update was "
                                "executed");
    }
    return installNewKey(conversion);
}

// The request

static int convertLocked(qsecplimsecConfiguration* configuration, void* context) {
    Conversion* const conversion = context;
    conversion->hasDataFile = qsecplimsec_statusError(configuration->dataFile) != ENOENT;
    conversion->replacesKeyFile =
        conversion->newKey != NULL && qsecplimsec_statusError(configuration->keyFile) != ENOENT;

    int rc = qsecplimsec_refuseRemnants();
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = proveDataFileWritable(conversion);
    }
    if (rc == QSEC_PLIMSEC_RC_OK && conversion->newKey != NULL) {
        rc = proveKeyFileWritable(conversion);
    }
    if (rc == QSEC_PLIMSEC_RC_OK && conversion->hasDataFile) {
        rc = rehearse(conversion);
    }
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }

    rc = makeBackups(conversion);
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = rewrite(conversion);
        if (rc != QSEC_PLIMSEC_RC_OK && rc != QSEC_PLIMSEC_RC_INCORRECT_KEY) {
            return rc;  // the backups are the only whole copy
        }
    }
    const int removed = qsecplimsec_removeBackups(configuration, NULL);
    return rc != QSEC_PLIMSEC_RC_OK ? rc : removed;
}

static int convert(qsecplimsecConfiguration* configuration, void* argument) {
    qsecPlimsecConvertAPI* const request = argument;
    Conversion conversion = {.paths = configuration,
                             .request = request,
                             .newKey = (const qsecplimsecKey*)request->in_pNewKey,
                             .tornAt = QSECPLIMSEC_NOT_TORN};
    if (conversion.newKey != NULL) {
        qsecplimsec_prepareRandom();
    }
    const int rc = qsecplimsec_runLocked(configuration, convertLocked, &conversion);
    SecureClearMemory(&conversion.currentKey, sizeof conversion.currentKey);
    return rc;
}

void qsecPlimsecConvert(qsecPlimsecConvertAPI* request) {
    request->out_nPlainConverted = request->out_nEncryptedConverted = request->out_nUnreadable = 0;
    qsecplimsec_runRequest(convert, request, &request->out_pProcessingInfo);
}
