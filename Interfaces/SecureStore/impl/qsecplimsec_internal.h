// What the files of the Plimsec store share. Functions that return `int` return a `QSEC_PLIMSEC_RC_` code unless they
// say otherwise, and have added a message to the error text when it is a failure.
#pragma once

#include <stdio.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_format.h"
#include "kernel/flat/secure_clear.h"

#ifdef __cplusplus
extern "C" {
#endif

// Memory

enum { QSECPLIMSEC_ALLOC_DATA = 0, QSECPLIMSEC_ALLOC_TEXT = 1 };

/// Zeros, `textSize` of them for a text and `dataSize` otherwise, and one spare byte after them: "X" or the guard.
void* qsecplimsec_alloc(int kind, size_t dataSize, size_t textSize);
void* qsecplimsec_allocData(size_t size);
/// Null for null, and when memory runs out.
char* qsecplimsec_copyText(const char* text);
void qsecplimsec_free(void* block);
/// Wipes `size` bytes first.
void qsecplimsec_freeSecret(void* block, size_t size);

// The error text

/// Ends every message about a damaged data file.
#define QSECPLIMSEC_REPAIR_ADVICE                                                                                   \
    "; Please stop adding key to the store until the store is repaired. Deleting corrupted key in addition to the " \
    "ChangeKey command may repair the store"

/// Puts a message in front of the error text, unless that begins with it already. The level is not used.
__attribute__((format(__printf__, 2, 3))) void qsecplimsec_trace(int level, const char* format, ...);
/// The same; returns `rc`.
__attribute__((format(__printf__, 2, 3))) int qsecplimsec_fail(int rc, const char* format, ...);

/// Empty without a message. Valid until the text changes.
const char* qsecplimsec_errorText(void);
/// Drops the messages that were added since the text had this length; 0 frees it.
void qsecplimsec_rewindErrorText(size_t length);
/// Fills a caller's buffer (optional): with the error text when `failed`, else with the empty text.
void qsecplimsec_reportTo(char* buffer, size_t size, bool failed);

/// A debug line. Every place has a `point` of its own.
__attribute__((format(__printf__, 2, 3))) void qsecplimsec_debugLine(int point, const char* format, ...);
#define QSECPLIMSEC_DEBUG(enabled, point, ...) ((enabled) ? qsecplimsec_debugLine(point, __VA_ARGS__) : (void)0)

// The configuration, and the frame of a call

typedef struct qsecplimsecConfiguration {
    char* dataFile;
    char* dataBackup;
    char* keyFile;
    char* keyBackup;
    char* lockFile;
    uint8_t hasFatalError;
} qsecplimsecConfiguration;

const char* qsecplimsec_setConfig(const char* systemName, const char* dataPath, const char* keyPath, bool express);

/// The configuration of the running request, or outside of requests a new one. Releasing spares the request's unless
/// `final`.
int qsecplimsec_getConfiguration(qsecplimsecConfiguration** configuration);
void qsecplimsec_releaseConfiguration(qsecplimsecConfiguration* configuration, bool final);

typedef int (*qsecplimsecOperation)(qsecplimsecConfiguration* configuration, void* argument);

/// Runs an operation between getting the configuration and releasing it.
int qsecplimsec_runConfigured(qsecplimsecOperation operation, void* argument);
/// Runs an operation as a request, and replaces `info` by its outcome. The error text is empty afterwards.
void qsecplimsec_runRequest(qsecplimsecOperation operation, void* request, qsecPlimsecProcessingInfo** info);
/// Runs an operation under the store lock.
int qsecplimsec_runLocked(qsecplimsecConfiguration* configuration, qsecplimsecOperation operation, void* argument);

/// Random bytes; in express mode the buffer stays as it is.
int qsecplimsec_fillRandom(void* buffer, size_t length);
/// Spends the second that the first random bytes cost. To be called before the store lock is taken.
void qsecplimsec_prepareRandom(void);

// Files. Streams have no buffer: what a failed write leaves over never reaches the file later, and no key stays in
// the C library's memory.

/// Opens a file that exists; null with `errno` when that fails.
FILE* qsecplimsec_openFile(const char* path, bool forUpdate);
/// The failure for a file that cannot be opened for writing.
int qsecplimsec_failToOpen(const char* path);
/// Takes null too.
void qsecplimsec_closeFile(FILE* stream);

/// 0 when a file's status can be read, else the system's error number: only ENOENT means that it is missing.
int qsecplimsec_statusError(const char* path);
bool qsecplimsec_isDirectoryWritable(const char* pathOfFile);

/// Creates or empties a file with mode 0640 and opens it for update; `stream` is null after a failure. `syncDirectory`
/// commits its entry to disk.
int createLimitedAccessFile(const char* path, FILE** stream, bool syncDirectory);
/// Removes a file, if it is there, and commits that to disk.
int qsecplimsec_removeFile(const char* path);

/// A draft is written beside its file and gets that name only once it is whole, so that a killed process leaves no part
/// of a file that somebody would trust. Publishing is for a draft that was flushed; discarding takes any, or none.
int qsecplimsec_createDraft(const char* path, FILE** stream);
int qsecplimsec_publishDraft(const char* path);
void qsecplimsec_discardDraft(const char* path);
/// A draft with the owner, group and mode of the file that it is to replace. No stream, and no failure, when the file
/// would lose something by that.
int qsecplimsec_createStandIn(const char* path, FILE** stream);

int PLIMSEC_FFLUSH(FILE* stream);
int PLIMSEC_SYSTEM_FLUSH(FILE* stream);
size_t PLIMSEC_FWRITE(const void* data, size_t size, size_t count, FILE* stream);
int PLIMSEC_FPUTC(int character, FILE* stream);

bool qsecplimsec_flushToDisk(FILE* stream);
bool qsecplimsec_truncate(FILE* stream, long length);
/// Copies a file that was just opened; false unless all of it arrived.
bool qsecplimsec_copyWhole(FILE* source, FILE* target);

/// The image is the caller's to free, also after false.
bool qsecplimsec_takeImage(FILE* stream, qsecplimsecImage* image);
/// For a file whose records have only been marked or added to since.
bool qsecplimsec_restoreImage(FILE* stream, const qsecplimsecImage* image);

/// Writes a whole record at the stream's position in one piece; the checksum in `dataHeader` is not used. A failed
/// write gives `QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION`, for which the caller has the message.
int qsecplimsec_writeRecord(FILE* stream, const qsecplimsecDataHeader* dataHeader, const uint8_t* payload,
                            size_t length);

/// Measures and rewinds the data file when a stream and `expectedSize` are given, then refuses when a conversion has
/// left a backup behind. The flags are optional.
int qsecplimsec_sizeDataFileAndCheckBackup(FILE* dataFile, long* expectedSize, bool* keyBackupExists,
                                           bool* dataBackupExists, bool debug);
/// Only the second half.
int qsecplimsec_refuseRemnants(void);
/// An operation without an argument; needs the store lock.
int qsecplimsec_removeBackups(qsecplimsecConfiguration* configuration, void* unused);

// The scan

/// What a callback sees.
typedef struct qsecplimsecScan {
    FILE* file;  ///< May be written to, at a position that the callback sets.
    bool debug;
    bool isFinal;                      ///< The last call, at the end of the file: there is no record.
    long recordStart;                  ///< In the final call, the end of the file.
    qsecplimsecDataHeader dataHeader;  ///< With its `ident` normalised.
    size_t payloadLength;              ///< As the record claims; the file may end before.
    bool exitLoop;                     ///< Set by the callback to end the scan.
    struct qsecplimsecReader* reader;
} qsecplimsecScan;

/// A result other than 0 ends the scan.
typedef int (*qsecplimsecCallback)(qsecplimsecScan* scan, void* context);

/// Calls back for each record from the stream's position on, and once more at the end. Stops at a broken frame, and at
/// a size of the file other than `expectedSize` unless that is 0.
int qsecplimsec_genericLooper(FILE* dataFile, void* context, qsecplimsecCallback callback, bool debug,
                              long expectedSize);

enum { QSECPLIMSEC_NOT_TORN = -1 };

/// The same without debug lines and size. When it stops at a broken frame after which no other record begins, as an
/// interrupted append leaves it, `tornAt` receives its offset.
int qsecplimsec_scanToTornRecord(FILE* dataFile, void* context, qsecplimsecCallback callback, long* tornAt);

// For callbacks, once for each record.

/// Reads the payload and verifies the checksum. `prematureEnd` is the message for a payload that the file cuts short,
/// a format for its length (int) and the record key.
int qsecplimsec_readPayload(qsecplimsecScan* scan, const char* prematureEnd, uint8_t** payload);
/// Reads, verifies and decodes the value.
int qsecplimsec_readValue(qsecplimsecScan* scan, const qsecplimsecKey* key, qsecplimsecValue* value, int* keyKind);
/// Fails for a deleted record whose length was damaged so that it covers the records after it.
int qsecplimsec_checkNothingIsHidden(qsecplimsecScan* scan);

#ifdef __cplusplus
}
#endif
