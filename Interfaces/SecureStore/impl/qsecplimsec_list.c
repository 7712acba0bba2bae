// The list of all records: one scan counts them, a second one fills the list.
#include <errno.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"
#include "kernel/flat/big_endian.h"
#include "kernel/flat/str_field.h"

typedef struct List {
    qsecPlimsecListRecordsAPI* request;
    size_t capacity;
    bool keyWasRead;
    int keyRc;
    qsecplimsecKey key;
} List;

qsecPlimsecListRecordsAPI* qsecPlimsecListRecordsAPIGet(void) {
    qsecPlimsecListRecordsAPI* const request = qsecplimsec_allocData(sizeof *request);
    if (request != NULL) {
        request->guard = QSEC_PLIMSEC_GUARD;
    }
    return request;
}

static void dropRecords(qsecPlimsecListRecordsAPI* request) {
    for (size_t i = 0; request->out_pRecords != NULL && i < request->out_nActiveRecords; ++i) {
        qsecplimsec_free(request->out_pRecords[i].pRecordKey);
    }
    qsecplimsec_free(request->out_pRecords);
    qsecplimsec_free(request->out_pDataFilePath);
    qsecplimsec_free(request->out_pKeyFilePath);
    qsecplimsec_ProcessingInfoFree(request->out_pProcessingInfo);
    *request = (qsecPlimsecListRecordsAPI){.guard = QSEC_PLIMSEC_GUARD};
}

void qsecPlimsecListRecordsAPIRelease(qsecPlimsecListRecordsAPI* request) {
    if (request != NULL) {
        dropRecords(request);
        qsecplimsec_free(request);
    }
}

static int countCallback(qsecplimsecScan* scan, void* activeRecords) {
    *(size_t*)activeRecords += !scan->isFinal && !scan->dataHeader.isDeleted;
    return QSEC_PLIMSEC_RC_OK;
}

static int statusOf(qsecplimsecScan* scan, List* list) {
    if (!list->keyWasRead) {
        list->keyRc = qsecplimsec_getKeyFromKeyfile(&list->key);
        list->keyWasRead = true;
    }
    qsecplimsecValue value = {0};
    int keyKind;
    const int rc =
        list->keyRc == QSEC_PLIMSEC_RC_OK ? qsecplimsec_readValue(scan, &list->key, &value, &keyKind) : list->keyRc;
    const bool plain = value.wasPlain;
    qsecplimsec_freeValue(&value);

    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc == QSEC_PLIMSEC_RC_INCORRECT_KEY ? QSEC_PLIMSEC_STATUS_INCORRECT_KEY : QSEC_PLIMSEC_STATUS_FAILED;
    }
    if (scan->dataHeader.isBinaryData) {
        return plain ? QSEC_PLIMSEC_STATUS_PLAIN_BINARY : QSEC_PLIMSEC_STATUS_ENCRYPTED_BINARY;
    }
    return plain ? QSEC_PLIMSEC_STATUS_PLAIN_TEXT : QSEC_PLIMSEC_STATUS_ENCRYPTED_TEXT;
}

static int collectCallback(qsecplimsecScan* scan, void* context) {
    List* const list = context;
    qsecPlimsecListRecordsAPI* const request = list->request;
    if (scan->isFinal) {
        return QSEC_PLIMSEC_RC_OK;
    }
    if (scan->dataHeader.isDeleted) {
        ++request->out_nDeletedRecords;
        return QSEC_PLIMSEC_RC_OK;
    }
    if (request->out_nActiveRecords == list->capacity) {  // somebody has written since the records were counted
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION,
                                "While scanning the data file, a size change was detected" QSECPLIMSEC_REPAIR_ADVICE);
    }
    char key[QSEC_PLIMSEC_MAX_RECORD_KEY + 1];
    strzcpy(key, scan->dataHeader.ident, QSEC_PLIMSEC_MAX_RECORD_KEY);
    char* const ownKey = qsecplimsec_copyText(key);
    if (ownKey == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    const int64_t created = (int64_t)loadBigEndian64(scan->dataHeader.environment.creationTime);
    request->out_pRecords[request->out_nActiveRecords++] =
        (qsecPlimsecListEntry){ownKey, statusOf(scan, list), created};
    return QSEC_PLIMSEC_RC_OK;
}

static int listFile(FILE* file, qsecPlimsecListRecordsAPI* request) {
    long size;
    int rc = qsecplimsec_sizeDataFileAndCheckBackup(file, &size, NULL, NULL, false);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    size_t activeRecords = 0;
    rc = qsecplimsec_genericLooper(file, &activeRecords, countCallback, false, size);
    if (rc != QSEC_PLIMSEC_RC_OK && rc != QSEC_PLIMSEC_RC_FILE_CORRUPTION) {
        return rc;
    }

    // The spare entry takes the record at which the second scan notices that the file has grown.
    List list = {.request = request, .capacity = activeRecords + 1};
    request->out_pRecords = qsecplimsec_allocData(list.capacity * sizeof *request->out_pRecords);
    if (request->out_pRecords == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    rewind(file);
    rc = qsecplimsec_genericLooper(file, &list, collectCallback, false, size);
    SecureClearMemory(&list.key, sizeof list.key);
    return rc;
}

static int listRecords(qsecplimsecConfiguration* configuration, void* argument) {
    qsecPlimsecListRecordsAPI* const request = argument;
    request->out_pDataFilePath = qsecplimsec_copyText(configuration->dataFile);
    request->out_pKeyFilePath = qsecplimsec_copyText(configuration->keyFile);
    if (request->out_pDataFilePath == NULL || request->out_pKeyFilePath == NULL) {
        return QSEC_PLIMSEC_RC_LOW_MEMORY;
    }
    FILE* const file = qsecplimsec_openFile(configuration->dataFile, false);
    if (file == NULL && errno == ENOENT) {
        return qsecplimsec_refuseRemnants();  // an empty store, unless a conversion has left nothing but its backups
    }
    if (file == NULL) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_RECORD_NOT_FOUND, "Data file \"%s\" cannot be opened for read",
                                configuration->dataFile);
    }
    const int rc = listFile(file, request);
    qsecplimsec_closeFile(file);
    return rc;
}

void qsecPlimsecListRecords(qsecPlimsecListRecordsAPI* request) {
    dropRecords(request);
    qsecplimsec_runRequest(listRecords, request, &request->out_pProcessingInfo);
}
