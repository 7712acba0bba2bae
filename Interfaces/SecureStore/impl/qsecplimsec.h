// The Plimsec store: a small key-value store in a data file, whose secret values are encrypted under the key in a key
// file. qsecplimsec_format.h has the layout of both.
//
// Configure it, get a request from its `APIGet` function (null when memory runs out), fill in the `in_` fields, make
// the call, read the `out_` fields, and give the request to its `APIRelease` function, which takes null too and frees
// all that the `out_` fields point to.
//
// Configuration, error text and lock belong to the process and are not guarded: whoever calls anything here holds a
// `SecureStore::StoreAccess`. Between processes the store lock orders the writers. Readers take no lock; beside a
// writer they may report damage or a missing record, and should then read once more under the lock.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <time.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    QSEC_PLIMSEC_RC_OK = 0,
    QSEC_PLIMSEC_RC_RECORD_NOT_FOUND = 1,  ///< Also when the data file cannot be opened for reading.
    QSEC_PLIMSEC_RC_VALUE_TOO_LONG = 2,
    QSEC_PLIMSEC_RC_CONCURRENT_UPDATE = 3,
    QSEC_PLIMSEC_RC_RECORD_KEY_FORMAT = -1,
    QSEC_PLIMSEC_RC_ENVIRONMENT = -2,          ///< The configuration is incomplete, or unlocking failed.
    QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION = -3,  ///< A file cannot be created, written, flushed or locked.
    QSEC_PLIMSEC_RC_UTF8_CONVERSION = -4,
    QSEC_PLIMSEC_RC_INCORRECT_KEY = -5,
    QSEC_PLIMSEC_RC_FILE_CORRUPTION = -6,  ///< Also for the backups of an interrupted conversion.
    QSEC_PLIMSEC_RC_QSECPLIMX_USAGE = -7,
    QSEC_PLIMSEC_RC_SEE_TRACE_FILE = -8,  ///< The random generator failed.
    QSEC_PLIMSEC_RC_LOW_MEMORY = -9,
};

const char* qsecplimsec_rc_name(int32_t rc);

enum {
    QSEC_PLIMSEC_MAX_RECORD_KEY = 64,
    QSEC_PLIMSEC_MAX_PLAIN_VALUE = 32768,
    QSEC_PLIMSEC_MAX_ENCRYPTED_VALUE = 128,
    QSEC_PLIMSEC_STORE_KEY_SIZE = 24,
    QSEC_PLIMSEC_GUARD = 250,  ///< The last field of every structure that is handed out.
};

// Configuration

/// Points the store at the files "Plimsec_<systemName>.*" in two directories. Return the store's copy of `keyPath`.
/// In `express` mode salt and filler of encrypted values are zeros, which spares the start of the random generator.
const char* Quenda_qsecPlimsecSetConfiguration(const char* systemName, const char* dataPath, const char* keyPath);
const char* Quenda_qsecPlimsecSetConfigurationEx(const char* systemName, const char* dataPath, const char* keyPath,
                                                 bool express);

/// Sets the key (24 bytes, copied) that serves while a store has no key file. Null brings back the default, which every
/// copy of the library knows. Values that were encrypted under another one can't be read.
void Quenda_qsecPlimsecSetDefaultKey(const uint8_t* key);

/// The configured data directory; null without one.
const char* qsecplimsec_getDataPath(void);

// Requests

/// The outcome of a call.
typedef struct qsecPlimsecProcessingInfo {
    int32_t rc;
    char* pErrorText;       ///< The messages, newest first; null without any.
    uint8_t hasFatalError;  ///< The key file is damaged, or backups are left over.
    uint8_t guard;
} qsecPlimsecProcessingInfo;

typedef qsecPlimsecProcessingInfo qsecProcessingInfo;

void qsecplimsec_ProcessingInfoFree(qsecPlimsecProcessingInfo* info);

typedef struct qsecPlimsecPutOptions {
    uint8_t reserved;
    uint8_t guard;
} qsecPlimsecPutOptions;

typedef struct qsecPlimsecPutRecordAPI {
    const char* in_pRecordKey;  ///< Capitals, digits and "_/.-"; a namespace, a "/" and the rest.
    const char* in_pValue;      ///< Null deletes.
    uint8_t in_isPlaintext;     ///< 1 stores the value as it is, anything else encrypted.
    qsecPlimsecProcessingInfo* out_pProcessingInfo;
    qsecPlimsecPutOptions* pOptions;
    uint8_t reservedByte;
    uintptr_t reservedWords[2];
    uint8_t guard;
} qsecPlimsecPutRecordAPI;

qsecPlimsecPutRecordAPI* Quenda_qsecPlimsecPutRecordAPIGet(void);
void Quenda_qsecPlimsecPutRecordAPIRelease(qsecPlimsecPutRecordAPI* request);
/// Inserts, replaces or deletes a record, under the store lock. When a replacement fails, the old value stays in force.
/// The first value that a process encrypts takes over a second.
void Quenda_qsecPlimsecPutRecord(qsecPlimsecPutRecordAPI* request);

typedef struct qsecplimsecChange {
    const char* recordKey;
    const char* value;  ///< Null deletes the record, if there is one.
    bool plain;
} qsecplimsecChange;

/// Several puts that take effect together or not at all: they go to a copy of the data file, which then takes its
/// place. A file that no copy can stand in for (it has links or an access list, or an owner or group that the process
/// cannot give) gets them one by one, and is put back as it was when one fails. The result is the caller's to free.
qsecPlimsecProcessingInfo* qsecplimsec_putTogether(const qsecplimsecChange* changes, size_t count);

/// Who wrote a record or a key file, and when; as it is stored.
typedef struct qsecPlimsecEnvironment {
    uint8_t creationTime[8];  ///< Seconds since 1970, signed, big-endian.
    char user[24];            ///< Padded with blanks.
    char hostname[24];        ///< Padded with blanks.
} qsecPlimsecEnvironment;

typedef struct qsecPlimsecRecordAttributes {
    qsecPlimsecEnvironment environment;
    uint8_t guard;
} qsecPlimsecRecordAttributes;

/// Which key opened a value.
enum {
    QSEC_PLIMSEC_KEY_CURRENT = 1,
    QSEC_PLIMSEC_KEY_NULL = 2,   ///< That is the default key. Also for plain values.
    QSEC_PLIMSEC_KEY_OTHER = 3,  ///< The new key of a conversion.
};

typedef struct qsecPlimsecRecordInfo {
    uintptr_t reserved;
    qsecPlimsecRecordAttributes* pAttributes;
    int keyKind;
    uint8_t guard;
} qsecPlimsecRecordInfo;

typedef struct qsecPlimsecGetRecordAPI {
    const char* in_pRecordKey;
    /// Adds debug lines to the error text, or prints them if `ZQBUS_DEBUG_OUTPUT_STYLE` is "printf".
    uint8_t in_debug;
    qsecPlimsecProcessingInfo* out_pProcessingInfo;
    char* out_pValue;  ///< Wiped by the release.
    uint8_t out_wasPlaintext;
    qsecPlimsecRecordInfo* out_pRecordInfo;
    uint8_t out_isBinary;  ///< Values are always texts: this and the next two stay 0.
    uint8_t* out_pBinaryValue;
    size_t out_binaryLength;
    size_t out_position;  ///< 1 for the first record of the file; deleted ones count too.
    uint8_t guard;
} qsecPlimsecGetRecordAPI;

qsecPlimsecGetRecordAPI* Quenda_qsecPlimsecGetRecordAPIGet(void);
void Quenda_qsecPlimsecGetRecordAPIRelease(qsecPlimsecGetRecordAPI* request);
void Quenda_qsecPlimsecGetRecord(qsecPlimsecGetRecordAPI* request);

typedef struct qsecPlimsecConvertAPI {
    const uint8_t* in_pNewKey;  ///< 24 bytes; null keeps the key.
    qsecPlimsecProcessingInfo* out_pProcessingInfo;
    int out_nPlainConverted;  ///< The three counts stay 0 without a new key.
    int out_nEncryptedConverted;
    int out_nUnreadable;  ///< No key opened these; they were copied as they are.
    uint8_t guard;
} qsecPlimsecConvertAPI;

qsecPlimsecConvertAPI* qsecPlimsecConvertAPIGet(void);
void qsecPlimsecConvertAPIRelease(qsecPlimsecConvertAPI* request);
/// Rewrites the data file without deleted records and a torn last one, under the store lock, and installs the new key.
/// Any other damage makes it refuse. When it fails or is killed halfway it leaves backups, and all calls refuse until
/// these are restored.
void qsecPlimsecConvert(qsecPlimsecConvertAPI* request);

enum {
    QSEC_PLIMSEC_STATUS_PLAIN_TEXT = 1,
    QSEC_PLIMSEC_STATUS_ENCRYPTED_TEXT = 2,
    QSEC_PLIMSEC_STATUS_PLAIN_BINARY = 3,
    QSEC_PLIMSEC_STATUS_ENCRYPTED_BINARY = 4,
    QSEC_PLIMSEC_STATUS_INCORRECT_KEY = 5,
    QSEC_PLIMSEC_STATUS_FAILED = 6,
};

typedef struct qsecPlimsecListEntry {
    char* pRecordKey;
    int status;
    int64_t creationTime;  ///< Seconds since 1970.
} qsecPlimsecListEntry;

typedef struct qsecPlimsecListRecordsAPI {
    qsecPlimsecProcessingInfo* out_pProcessingInfo;
    char* out_pDataFilePath;
    char* out_pKeyFilePath;
    size_t out_nActiveRecords;
    size_t out_nDeletedRecords;
    qsecPlimsecListEntry* out_pRecords;  ///< The active ones; null without a data file.
    uint8_t guard;
} qsecPlimsecListRecordsAPI;

qsecPlimsecListRecordsAPI* qsecPlimsecListRecordsAPIGet(void);
void qsecPlimsecListRecordsAPIRelease(qsecPlimsecListRecordsAPI* request);
/// Of a damaged file it lists the records before the damage.
void qsecPlimsecListRecords(qsecPlimsecListRecordsAPI* request);

typedef struct qsecPlimsecListZQBKeysAPI {
    qsecPlimsecProcessingInfo* out_pProcessingInfo;
    int out_nZQBKey;   ///< The user keys that were printed.
    uint8_t in_quiet;  ///< Errors are not printed.
    uint8_t in_debug;  ///< As for a get. Without it the error text is emptied.
    uint8_t guard;
} qsecPlimsecListZQBKeysAPI;

qsecPlimsecListZQBKeysAPI* qsecPlimsecListZQBKeysAPIGet(void);
void qsecPlimsecListZQBKeysAPIRelease(qsecPlimsecListZQBKeysAPI* request);
/// Prints the user keys, without their passwords, on standard output.
void qsecPlimsecListZQBKeys(qsecPlimsecListZQBKeysAPI* request);

// Outside of requests. A `buffer` (optional) receives the error text after a failure and is emptied otherwise; that
// text also stays to become the end of the next request's.

/// Take the store lock, waiting for other processes, and release it. Within a process it counts: the last unlock
/// releases it.
bool qsecplimsec_lock(char* buffer, size_t size);
bool qsecplimsec_unlock(char* buffer, size_t size);

/// `QSEC_PLIMSEC_RC_FILE_CORRUPTION` when a conversion has left a backup behind.
int qsecplimsec_isBackupExists(bool* keyBackupExists, bool* dataBackupExists, char* buffer, size_t size);
/// Removes the backups, although they may be the only whole copy.
int qsecplimsec_removeRemnant(void);

bool qsecplimsec_isKeyFileExists(void);

/// All that a file held at one time.
typedef struct qsecplimsecImage {
    unsigned char* bytes;
    size_t size;
} qsecplimsecImage;

/// Reads the data file without the lock. The image is the caller's to free, also after false.
bool qsecplimsec_takeDataFileImage(qsecplimsecImage* image);
void qsecplimsec_freeImage(qsecplimsecImage* image);

/// Of the data file. On failure 0, and in `error` the system's error number, or -1 without a configuration.
time_t qsecplimsec_getLastModifiedTime(int* error);
/// Sets the data file's times to now. Returns 0, the system's error number, or -1 without a configuration.
int qsecplimsec_touch(void);

/// Tells where this build simulates a defect: nowhere. The texts become null, the numbers 0.
void qsecplimsec_reportSimulatedDefect(const char** name, const char** file, int* line, int* count);

/// The machine's node name, cut to `size` - 1 characters. Returns 0, or 1 when it cannot be read.
int Quenda_NiMyHostName(char* buffer, size_t size);

#ifdef __cplusplus
}
#endif
