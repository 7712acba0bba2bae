// The store's share of the operating system. A file's access list is that of its directory. Readers take no lock, and
// a file can be neither replaced nor removed while anybody has it open: such steps are repeated for a while.
#include <errno.h>
#include <fcntl.h>
#include <io.h>
#include <string.h>

#include "BasisClient/IO/FileAccess/FileLock_windows.h"
#include "Interfaces/SecureStore/impl/qsecplimsec_system.h"
#include "kernel/flat/str_field.h"

enum {
    PATIENCE_MILLISECONDS = 2000,
    DELETE_ACCESS = 0x10000,
    SHARE_ALL = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE
};

/// The last error, with ENOENT for all that means "missing".
static int lastError(void) {
    const DWORD error = GetLastError();
    return error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND ? ENOENT : (int)error;
}

/// After a failure: pauses and returns true when somebody else's handle may be the reason, and there is time left.
static bool mayRepeat(ULONGLONG start) {
    const DWORD error = GetLastError();
    if ((error != ERROR_SHARING_VIOLATION && error != ERROR_ACCESS_DENIED) ||
        GetTickCount64() - start >= PATIENCE_MILLISECONDS) {
        return false;
    }
    Sleep(2);
    return true;
}

static HANDLE handleOf(FILE* stream) {
    return (HANDLE)_get_osfhandle(_fileno(stream));
}

// Streams

/// Null with the reason in `errno` and as the last error.
static FILE* openStream(const char* path, bool forUpdate, DWORD creation, PSECURITY_DESCRIPTOR security) {
    SECURITY_ATTRIBUTES attributes = {sizeof attributes, security, FALSE};
    const DWORD access = GENERIC_READ | (forUpdate ? GENERIC_WRITE : 0);
    const ULONGLONG start = GetTickCount64();
    HANDLE file;
    do {
        file = CreateFileA(path, access, SHARE_ALL, &attributes, creation, FILE_ATTRIBUTE_NORMAL, NULL);
    } while (file == INVALID_HANDLE_VALUE && GetLastError() == ERROR_SHARING_VIOLATION && mayRepeat(start));
    if (file == INVALID_HANDLE_VALUE) {
        errno = lastError() == ENOENT ? ENOENT : EACCES;
        return NULL;
    }
    const int descriptor =
        _open_osfhandle((intptr_t)file, _O_BINARY | _O_NOINHERIT | (forUpdate ? _O_RDWR : _O_RDONLY));
    FILE* const stream = descriptor >= 0 ? _fdopen(descriptor, forUpdate ? "r+b" : "rb") : NULL;
    if (stream == NULL) {
        descriptor >= 0 ? _close(descriptor) : CloseHandle(file);
        errno = EMFILE;
        return NULL;
    }
    setvbuf(stream, NULL, _IONBF, 0);
    return stream;
}

FILE* qsecplimsec_openFile(const char* path, bool forUpdate) {
    return openStream(path, forUpdate, OPEN_EXISTING, NULL);
}

int PLIMSEC_SYSTEM_FLUSH(FILE* stream) {
    if (FlushFileBuffers(handleOf(stream))) {
        return 0;
    }
    errno = GetLastError() == ERROR_DISK_FULL ? ENOSPC : EIO;
    return -1;
}

bool qsecplimsec_truncate(FILE* stream, long length) {
    FILE_END_OF_FILE_INFO end = {{.QuadPart = length}};
    return SetFileInformationByHandle(handleOf(stream), FileEndOfFileInfo, &end, sizeof end);
}

// Creating and removing. A directory can't be flushed; the file system's journal keeps its entries.

int qsecplimsec_createFile(const char* path, const char* shownPath, FILE** stream, bool syncDirectory) {
    (void)syncDirectory;
    *stream = openStream(path, true, CREATE_ALWAYS, NULL);
    return *stream != NULL ? QSEC_PLIMSEC_RC_OK : qsecplimsec_failToOpen(shownPath);
}

/// Returns 0 or the system's error number. The name is free only when nobody has the file open any more.
static int removeWhenUnused(const char* path) {
    const ULONGLONG start = GetTickCount64();
    HANDLE file;
    do {
        file = CreateFileA(path, DELETE_ACCESS, 0, NULL, OPEN_EXISTING,
                           FILE_FLAG_DELETE_ON_CLOSE | FILE_FLAG_OPEN_REPARSE_POINT, NULL);
    } while (file == INVALID_HANDLE_VALUE && GetLastError() == ERROR_SHARING_VIOLATION && mayRepeat(start));
    return file != INVALID_HANDLE_VALUE && CloseHandle(file) ? 0 : lastError();
}

int qsecplimsec_removeFile(const char* path) {
    const int error = removeWhenUnused(path);
    if (error == 0 || error == ENOENT) {
        return QSEC_PLIMSEC_RC_OK;
    }
    return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Remove on \"%s\" failed with errno %d", path, error);
}

/// Returns 0 or the system's error number. A link is not followed.
static int readStatus(const char* path, BY_HANDLE_FILE_INFORMATION* status) {
    const HANDLE file = CreateFileA(path, 0, SHARE_ALL, NULL, OPEN_EXISTING,
                                    FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, NULL);
    if (file == INVALID_HANDLE_VALUE) {
        return lastError();
    }
    const int error = GetFileInformationByHandle(file, status) ? 0 : lastError();
    CloseHandle(file);
    return error;
}

int qsecplimsec_createStandIn(const char* path, FILE** stream) {
    *stream = NULL;
    BY_HANDLE_FILE_INFORMATION original;
    if (readStatus(path, &original) != 0) {
        return qsecplimsec_failToOpen(path);
    }
    PSECURITY_DESCRIPTOR security = NULL;
    if ((original.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) != 0 || original.nNumberOfLinks > 1 ||
        GetNamedSecurityInfoA(path, SE_FILE_OBJECT, OWNER_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION, NULL, NULL,
                              NULL, NULL, &security) != 0) {
        return QSEC_PLIMSEC_RC_OK;
    }
    qsecplimsec_discardDraft(path);
    *stream = openStream(qsecplimsec_draftOf(path).text, true, CREATE_NEW, security);
    const bool failed = *stream == NULL && GetLastError() != ERROR_INVALID_OWNER;
    LocalFree(security);
    return failed ? qsecplimsec_failToOpen(path) : QSEC_PLIMSEC_RC_OK;
}

int qsecplimsec_publishDraft(const char* path) {
    const ULONGLONG start = GetTickCount64();
    while (!MoveFileExA(qsecplimsec_draftOf(path).text, path, MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH)) {
        if (!mayRepeat(start)) {
            return qsecplimsec_failToOpen(path);
        }
    }
    return QSEC_PLIMSEC_RC_OK;
}

void qsecplimsec_discardDraft(const char* path) {
    DeleteFileA(qsecplimsec_draftOf(path).text);  // one that stays means nothing to anybody
}

// Status

int qsecplimsec_statusError(const char* path) {
    return GetFileAttributesA(path) != INVALID_FILE_ATTRIBUTES ? 0 : lastError();
}

bool qsecplimsec_isDirectoryWritable(const char* pathOfFile) {
    const HANDLE directory = CreateFileA(qsecplimsec_directoryOf(pathOfFile).text, FILE_ADD_FILE, SHARE_ALL, NULL,
                                         OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, NULL);
    return directory != INVALID_HANDLE_VALUE && CloseHandle(directory);
}

int qsecplimsec_readModifiedTime(const char* path, time_t* modified) {
    WIN32_FILE_ATTRIBUTE_DATA status;
    if (!GetFileAttributesExA(path, GetFileExInfoStandard, &status)) {
        return lastError();
    }
    const ULARGE_INTEGER stepsSince1601 = {
        {status.ftLastWriteTime.dwLowDateTime, status.ftLastWriteTime.dwHighDateTime}};
    *modified = (time_t)(stepsSince1601.QuadPart / 10000000) - 11644473600;
    return 0;
}

int qsecplimsec_touchFile(const char* path) {
    const HANDLE file = CreateFileA(path, FILE_WRITE_ATTRIBUTES, SHARE_ALL, NULL, OPEN_EXISTING, 0, NULL);
    if (file == INVALID_HANDLE_VALUE) {
        return lastError();
    }
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    const int error = SetFileTime(file, NULL, &now, &now) ? 0 : lastError();
    CloseHandle(file);
    return error;
}

// The lock

bool qsecplimsec_lockFile(FILE* stream) {
    const DWORD error = lockWholeFile(handleOf(stream), LOCKFILE_EXCLUSIVE_LOCK);
    if (error != 0) {
        qsecplimsec_trace(1, "System call 'LockFileEx' failed with error code %d", (int)error);
    }
    return error == 0;
}

bool qsecplimsec_unlockFile(FILE* stream) {
    const DWORD error = unlockWholeFile(handleOf(stream));
    if (error != 0) {
        qsecplimsec_trace(1, "System call 'UnlockFileEx' failed with error code %d", (int)error);
    }
    return error == 0;
}

// The writer

int qsecplimsec_processId(void) {
    return (int)GetCurrentProcessId();
}

int Quenda_NiMyHostName(char* buffer, size_t size) {
    char name[256];
    DWORD length = sizeof name;
    return !GetComputerNameExA(ComputerNameDnsHostname, name, &length) || snprintf(buffer, size, "%s", name) < 0;
}

void qsecplimsec_copyUserName(char* field, size_t size) {
    char name[257];
    DWORD length = sizeof name;
    strfcpy(field, GetUserNameA(name, &length) ? name : NULL, size);
}
