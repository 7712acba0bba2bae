// Between the store's handling of files and the operating system. Nobody else includes this.
#pragma once

#include <limits.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"

/// A path made from another. One that would be too long is empty, which no system call accepts.
typedef struct qsecplimsecPath {
    char text[PATH_MAX];
} qsecplimsecPath;

/// With its last "/".
qsecplimsecPath qsecplimsec_directoryOf(const char* path);
qsecplimsecPath qsecplimsec_draftOf(const char* path);

/// As `createLimitedAccessFile`; messages speak of `shownPath`.
int qsecplimsec_createFile(const char* path, const char* shownPath, FILE** stream, bool syncDirectory);

/// Both return 0 or the system's error number.
int qsecplimsec_readModifiedTime(const char* path, time_t* modified);
int qsecplimsec_touchFile(const char* path);

/// Wait for the lock over the whole file, and give it back. After false the error text has the reason.
bool qsecplimsec_lockFile(FILE* stream);
bool qsecplimsec_unlockFile(FILE* stream);

int qsecplimsec_processId(void);
/// Fills the field with the name of the process's user, as `strfcpy` does.
void qsecplimsec_copyUserName(char* field, size_t size);
