// Reading one record.
#include <string.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"

typedef struct Get {
    qsecPlimsecGetRecordAPI* request;
    char ident[QSEC_PLIMSEC_MAX_RECORD_KEY];
    qsecplimsecKey key;
    size_t position;
} Get;

qsecPlimsecGetRecordAPI* Quenda_qsecPlimsecGetRecordAPIGet(void) {
    qsecPlimsecGetRecordAPI* const request = qsecplimsec_allocData(sizeof *request);
    qsecPlimsecRecordInfo* const info = qsecplimsec_allocData(sizeof *info);
    if (request == NULL || info == NULL) {
        qsecplimsec_free(request);
        qsecplimsec_free(info);
        return NULL;
    }
    info->keyKind = QSEC_PLIMSEC_KEY_NULL;
    request->out_pRecordInfo = info;
    request->guard = info->guard = QSEC_PLIMSEC_GUARD;
    return request;
}

static void dropRecord(qsecPlimsecGetRecordAPI* request) {
    qsecplimsec_freeSecret(request->out_pValue, request->out_pValue != NULL ? strlen(request->out_pValue) : 0);
    qsecplimsec_freeSecret(request->out_pBinaryValue, request->out_binaryLength);
    qsecplimsec_free(request->out_pRecordInfo->pAttributes);
    request->out_pValue = NULL;
    request->out_pBinaryValue = NULL;
    request->out_pRecordInfo->pAttributes = NULL;
    request->out_position = 0;
}

void Quenda_qsecPlimsecGetRecordAPIRelease(qsecPlimsecGetRecordAPI* request) {
    if (request != NULL) {
        qsecplimsec_ProcessingInfoFree(request->out_pProcessingInfo);
        dropRecord(request);
        qsecplimsec_free(request->out_pRecordInfo);
        qsecplimsec_free(request);
    }
}

static bool isPrintable(uint8_t character) {
    return character >= ' ' && character <= '~';
}

static void debugMismatch(const char* wantedIdent, const char* foundIdent) {
    for (int i = 0; i < QSEC_PLIMSEC_MAX_RECORD_KEY; ++i) {
        const uint8_t wanted = wantedIdent[i];
        const uint8_t found = foundIdent[i];
        if (wanted != found && isPrintable(wanted) && isPrintable(found)) {
            qsecplimsec_debugLine(303, "missed ident[%d]: %c(x%x) vs %c(x%x)", i, wanted, wanted, found, found);
        } else if (wanted != found) {
            qsecplimsec_debugLine(304, "missed ident[%d]: (x%x) vs (x%x)", i, wanted, found);
        }
    }
}

static int deliver(qsecplimsecScan* scan, const Get* get) {
    qsecplimsecValue value;
    int keyKind;
    const int rc = qsecplimsec_readValue(scan, &get->key, &value, &keyKind);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    qsecPlimsecRecordAttributes* const attributes = qsecplimsec_allocData(sizeof *attributes);
    if (attributes == NULL) {
        qsecplimsec_freeValue(&value);
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    *attributes = (qsecPlimsecRecordAttributes){scan->dataHeader.environment, QSEC_PLIMSEC_GUARD};

    // The release wipes only up to the first NUL.
    const size_t textLength = strlen(value.text);
    SecureClearMemory(value.text + textLength, value.length - textLength);

    qsecPlimsecGetRecordAPI* const request = get->request;
    request->out_pValue = value.text;
    request->out_wasPlaintext = value.wasPlain;
    request->out_isBinary = value.isBinary;
    request->out_position = get->position;
    request->out_pRecordInfo->pAttributes = attributes;
    request->out_pRecordInfo->keyKind = keyKind;
    return QSEC_PLIMSEC_RC_OK;
}

static int getCallback(qsecplimsecScan* scan, void* context) {
    Get* const get = context;
    ++get->position;
    QSECPLIMSEC_DEBUG(scan->debug, 302, "pCallbackComm->getRecord.outPos=%zu", get->position);
    if (scan->isFinal) {
        return QSEC_PLIMSEC_RC_RECORD_NOT_FOUND;
    }
    if (memcmp(scan->dataHeader.ident, get->ident, sizeof get->ident) != 0) {
        if (scan->debug) {
            debugMismatch(get->ident, scan->dataHeader.ident);
        }
        return QSEC_PLIMSEC_RC_OK;
    }
    QSECPLIMSEC_DEBUG(scan->debug, 305, "pDataHeader->isDeleted=%u", scan->dataHeader.isDeleted);
    if (scan->dataHeader.isDeleted) {
        return QSEC_PLIMSEC_RC_OK;
    }
    scan->exitLoop = true;
    return deliver(scan, get);
}

static int search(FILE* file, qsecPlimsecGetRecordAPI* request) {
    const bool debug = request->in_debug != 0;
    long size;
    int rc = qsecplimsec_sizeDataFileAndCheckBackup(file, &size, NULL, NULL, debug);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    QSECPLIMSEC_DEBUG(debug, 301, "expectedDataFileSize=%ld", size);

    Get get = {.request = request};
    qsecplimsec_strCopyFromNullTermToBlankPadded(get.ident, request->in_pRecordKey);
    qsecplimsec_normalizeIdent(get.ident);
    rc = qsecplimsec_getKeyFromKeyfile(&get.key);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    rc = qsecplimsec_genericLooper(file, &get, getCallback, debug, size);
    SecureClearMemory(&get.key, sizeof get.key);
    if (rc == QSEC_PLIMSEC_RC_RECORD_NOT_FOUND || rc == QSEC_PLIMSEC_RC_FILE_CORRUPTION) {
        qsecplimsec_trace(1, "Record with key '%s' not found in secure storage", QSECPLIMSEC_SHOWN(get.ident));
    }
    return rc;
}

static int getRecord(qsecplimsecConfiguration* configuration, void* request) {
    FILE* const file = qsecplimsec_openFile(configuration->dataFile, false);
    if (file != NULL) {
        const int rc = search(file, request);
        qsecplimsec_closeFile(file);
        return rc;
    }
    // A conversion that fails may leave nothing but its backups.
    const int rc = qsecplimsec_refuseRemnants();
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    return qsecplimsec_fail(QSEC_PLIMSEC_RC_RECORD_NOT_FOUND, "Data file \"%s\" cannot be opened for read",
                            configuration->dataFile);
}

void Quenda_qsecPlimsecGetRecord(qsecPlimsecGetRecordAPI* request) {
    dropRecord(request);
    qsecplimsec_runRequest(getRecord, request, &request->out_pProcessingInfo);
}
