// The printed list of user keys.
//
// A user key N is a run of consecutive active records "ZQB/N/" + DB_CON_ENV, DB_DATABASE_NAME (optional), DB_USER and
// DB_PASSWORD. A state machine follows the run; its state names the last record that it has accepted. An error is
// reported at once and ends the run, but not the scan.
#include <errno.h>
#include <string.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"

#define PREFIX "ZQB/"

typedef enum ZQBKeyReadState {
    ZQBKeyReadState_NONE,
    ZQBKeyReadState_ENV,
    ZQBKeyReadState_DB,
    ZQBKeyReadState_UID,
    ZQBKeyReadState_PWD,
} State;

/// The user key that is being read.
typedef struct UserKey {
    State state;
    char name[49 + 1];
    char environment[2047 + 1];
    char database[255 + 1];
    char user[255 + 1];
} UserKey;

typedef struct Listing {
    qsecPlimsecListZQBKeysAPI* request;
    bool debug;
    int rc;  ///< Of the last error.
    unsigned activeRecords;
    unsigned deletedRecords;
    qsecplimsecKey storeKey;
    UserKey key;
} Listing;

/// The way by which a callback ends, for its debug line.
typedef struct Exit {
    int point;
    const char* text;
} Exit;

static const Exit AT_END = {411, "when EOF exiting callback"};
static const Exit AT_DELETED = {412, "when delete key exiting callback"};
static const Exit AT_FOREIGN = {413, "when non-ZQB key exiting callback"};
static const Exit AT_OTHER_NAME = {414, "when broken record sequence exiting callback"};
static const Exit AFTER_VALUE = {415, "exits callback after getZQBRecord"};

static const struct {
    const char* name;
    const char* suffix;  ///< Of the record that leads into the state.
    Exit atWrongRecord;
} STATES[] = {
    {"ZQBKeyReadState_NONE", NULL, {416, "when non-ENV key exiting callback"}},
    {"ZQBKeyReadState_ENV", "DB_CON_ENV", {417, "when non-DB/USER key exiting callback"}},
    {"ZQBKeyReadState_DB", "DB_DATABASE_NAME", {418, "when non-DB key existing callback"}},
    {"ZQBKeyReadState_UID", "DB_USER", {419, "when non-PASSWORD key exiting callback"}},
    {"ZQBKeyReadState_PWD", "DB_PASSWORD", {420, "when unexpected PASSWORD state exiting callback"}},
};

static const char* nameOf(State state) {
    return (size_t)state < sizeof STATES / sizeof *STATES ? STATES[state].name : "ZQBKeyReadState_UNKNOWN!";
}

static bool mayFollow(State state, State next) {
    return next == state + 1 || (state == ZQBKeyReadState_ENV && next == ZQBKeyReadState_UID);
}

qsecPlimsecListZQBKeysAPI* qsecPlimsecListZQBKeysAPIGet(void) {
    qsecPlimsecListZQBKeysAPI* const request = qsecplimsec_allocData(sizeof *request);
    if (request != NULL) {
        request->guard = QSEC_PLIMSEC_GUARD;
    }
    return request;
}

void qsecPlimsecListZQBKeysAPIRelease(qsecPlimsecListZQBKeysAPI* request) {
    if (request != NULL) {
        qsecplimsec_ProcessingInfoFree(request->out_pProcessingInfo);
        qsecplimsec_free(request);
    }
}

// Errors

static bool isInRun(const Listing* listing) {
    return listing->key.state != ZQBKeyReadState_NONE;
}

static void endRun(Listing* listing) {
    SecureClearMemory(&listing->key, sizeof listing->key);
}

static void dropMessages(const Listing* listing) {
    if (!listing->debug) {
        qsecplimsec_rewindErrorText(0);
    }
}

static void printError(const Listing* listing) {
    const UserKey* const key = &listing->key;
    if (isInRun(listing)) {
        const State missing = key->state < ZQBKeyReadState_UID ? ZQBKeyReadState_UID : ZQBKeyReadState_PWD;
        qsecplimsec_trace(1, "KEY %s NOT FOUND due to %s; Record with key 'ZQB/%s/%s' not found in secure storage",
                          key->name, qsecplimsec_rc_name(listing->rc), key->name, STATES[missing].suffix);
    }
    if (*qsecplimsec_errorText() != '\0') {
        printf("\nERROR: %s.\n", qsecplimsec_errorText());
    }
    if (isInRun(listing)) {
        printf("\nIncomplete key '%s' detected. Please delete it.\n", key->name);
    }
}

/// Records `rc` unless it is 0, prints what has gone wrong, and starts afresh.
static void report(Listing* listing, int rc) {
    listing->rc = rc != QSEC_PLIMSEC_RC_OK ? rc : listing->rc;
    if (listing->rc != QSEC_PLIMSEC_RC_OK && !listing->request->in_quiet) {
        printError(listing);
    }
    endRun(listing);
    dropMessages(listing);
}

/// For a record that is no part of a user key, which is an error only in the middle of one.
static void passOver(Listing* listing, const char* format, const char* recordKey) {
    if (isInRun(listing)) {
        report(listing, qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, format, recordKey));
    } else {
        dropMessages(listing);
    }
}

// Values

static void printKey(const UserKey* key, const char* password) {
    static const char X509_MARK[] = "=x509";
    printf("KEY %s\n  ENV : %s\n", key->name, key->environment);
    if (strncmp(key->user, X509_MARK, strlen(X509_MARK)) == 0) {
        // In place of a password such a key names its certificate.
        printf("  X.509 USER\n  AUTHENTICATIONX509 TYPE: File\n  AUTHENTICATIONX509: %s\n", password);
    } else {
        printf("  USER: %s\n", key->user);
    }
    if (key->database[0] != '\0') {
        printf("  DATABASE: %s\n", key->database);
    }
}

static void keepValue(Listing* listing, const char* value) {
    UserKey* const key = &listing->key;
    switch (key->state) {
    case ZQBKeyReadState_ENV: snprintf(key->environment, sizeof key->environment, "%s", value); break;
    case ZQBKeyReadState_DB: snprintf(key->database, sizeof key->database, "%s", value); break;
    case ZQBKeyReadState_UID: snprintf(key->user, sizeof key->user, "%s", value); break;
    default:
        printKey(key, value);
        ++listing->request->out_nZQBKey;
        QSECPLIMSEC_DEBUG(listing->debug, 403, "pComm->pAPI->out_nZQBKey=%d key printed so far",
                          listing->request->out_nZQBKey);
        endRun(listing);
    }
}

/// Reads the value of the record that has just been accepted.
static void getZQBRecord(Listing* listing, qsecplimsecScan* scan) {
    const bool mustBePlain = listing->key.state != ZQBKeyReadState_PWD;
    qsecplimsecValue value;
    int keyKind;
    int rc = qsecplimsec_readValue(scan, &listing->storeKey, &value, &keyKind);
    if (rc == QSEC_PLIMSEC_RC_OK && value.wasPlain != mustBePlain) {
        rc = qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION, "Expecting value of the '%s' record to be %s instead",
                              QSECPLIMSEC_SHOWN(scan->dataHeader.ident), mustBePlain ? "plain text" : "encrypted");
    }
    if (rc == QSEC_PLIMSEC_RC_OK) {
        keepValue(listing, value.text);
    } else {
        QSECPLIMSEC_DEBUG(listing->debug, 404, "rcName=%s getZQBRecord updates pComm->rc", qsecplimsec_rc_name(rc));
        report(listing, rc);
    }
    qsecplimsec_freeValue(&value);
}

// The state machine

/// The state into which a record with this ending leads; `ZQBKeyReadState_NONE` for any other.
static State stateFor(const char* ending) {
    for (State state = ZQBKeyReadState_ENV; ending[0] == '/' && state <= ZQBKeyReadState_PWD; ++state) {
        if (strcmp(ending + 1, STATES[state].suffix) == 0) {
            return state;
        }
    }
    return ZQBKeyReadState_NONE;
}

static Exit takeUserKeyRecord(Listing* listing, qsecplimsecScan* scan, const char* recordKey) {
    static const char UNEXPECTED[] = "Unexpecting a '%s' record at current position" QSECPLIMSEC_REPAIR_ADVICE;
    UserKey* const key = &listing->key;
    const char* const name = recordKey + strlen(PREFIX);
    const size_t nameLength = strcspn(name, "/");
    const State next = stateFor(name + nameLength);

    if (isInRun(listing) && (strlen(key->name) != nameLength || memcmp(key->name, name, nameLength) != 0)) {
        passOver(listing, UNEXPECTED, recordKey);
        if (next != ZQBKeyReadState_ENV) {
            return AT_OTHER_NAME;
        }
    }
    if (!mayFollow(key->state, next)) {
        const Exit exit = STATES[key->state].atWrongRecord;
        passOver(listing, UNEXPECTED, recordKey);
        return exit;
    }
    key->state = next;
    snprintf(key->name, sizeof key->name, "%.*s", (int)nameLength, name);
    getZQBRecord(listing, scan);
    return AFTER_VALUE;
}

static Exit takeRecord(Listing* listing, qsecplimsecScan* scan) {
    if (scan->isFinal) {
        if (isInRun(listing)) {
            report(listing, qsecplimsec_fail(QSEC_PLIMSEC_RC_FILE_CORRUPTION,
                                             "Unexpecting end of data file" QSECPLIMSEC_REPAIR_ADVICE));
        }
        return AT_END;
    }
    const qsecplimsecPrintable recordKey = qsecplimsec_printable(scan->dataHeader.ident, QSEC_PLIMSEC_MAX_RECORD_KEY);
    if (scan->dataHeader.isDeleted) {
        ++listing->deletedRecords;
        passOver(listing, "Unexpecting a deleted '%s' record at current position" QSECPLIMSEC_REPAIR_ADVICE,
                 recordKey.text);
        return AT_DELETED;
    }
    ++listing->activeRecords;
    if (strncmp(recordKey.text, PREFIX, strlen(PREFIX)) != 0) {
        passOver(listing, "Unexpecting a non-ZQB '%s' record at current position", recordKey.text);
        return AT_FOREIGN;
    }
    return takeUserKeyRecord(listing, scan, recordKey.text);
}

static int listKeysCallback(qsecplimsecScan* scan, void* context) {
    Listing* const listing = context;
    QSECPLIMSEC_DEBUG(listing->debug, 402, "stateName=%s when entering ListZQBKeys callback",
                      nameOf(listing->key.state));
    const Exit exit = takeRecord(listing, scan);
    QSECPLIMSEC_DEBUG(listing->debug, exit.point, "stateName=%s %s", nameOf(listing->key.state), exit.text);
    return QSEC_PLIMSEC_RC_OK;
}

// The request

static int giveUp(Listing* listing, int rc) {
    report(listing, rc);
    printf("\n");
    return rc;
}

static int listKeysOfFile(const qsecplimsecConfiguration* configuration, FILE* file, Listing* listing) {
    long size;
    int rc = qsecplimsec_sizeDataFileAndCheckBackup(file, &size, NULL, NULL, listing->debug);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return giveUp(listing, rc);
    }
    QSECPLIMSEC_DEBUG(listing->debug, 401, "expectedDataFileSize=%ld", size);

    if (qsecplimsec_statusError(configuration->keyFile) == ENOENT) {
        printf("KEY FILE \"%s\" DOES NOT EXIST; USING LEGACY INTERNAL KEY; CHANGEKEY IS RECOMMENDED;\n",
               configuration->keyFile);
    } else {
        printf("KEY FILE        : %s\n", configuration->keyFile);
        rc = qsecplimsec_getKeyFromKeyfile(&listing->storeKey);
    }
    if (rc == QSEC_PLIMSEC_RC_OK) {
        rc = qsecplimsec_genericLooper(file, listing, listKeysCallback, listing->debug, size);
    }
    SecureClearMemory(&listing->storeKey, sizeof listing->storeKey);

    report(listing, rc);
    printf("\nACTIVE RECORDS  : %u\nDELETED RECORDS : %u\n", listing->activeRecords, listing->deletedRecords);
    return listing->rc;
}

static int listKeys(qsecplimsecConfiguration* configuration, void* argument) {
    qsecPlimsecListZQBKeysAPI* const request = argument;
    Listing listing = {.request = request, .debug = request->in_debug != 0};
    const char* const path = configuration->dataFile;
    printf("DATA FILE       : %s\n", path);

    FILE* const file = qsecplimsec_openFile(path, false);
    if (file != NULL) {
        const int rc = listKeysOfFile(configuration, file, &listing);
        qsecplimsec_closeFile(file);
        return rc;
    }
    // A conversion that fails may leave nothing but its backups.
    const int rc = qsecplimsec_refuseRemnants();
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return giveUp(&listing, rc);
    }
    if (!request->in_quiet) {
        printf("ERROR: Data file \"%s\" %s.\n\n", path,
               qsecplimsec_statusError(path) != 0 ? "does not exist" : "cannot be opened for read");
    }
    return QSEC_PLIMSEC_RC_ENVIRONMENT;
}

void qsecPlimsecListZQBKeys(qsecPlimsecListZQBKeysAPI* request) {
    request->out_nZQBKey = 0;
    qsecplimsec_runRequest(listKeys, request, &request->out_pProcessingInfo);
    fflush(stdout);
}
