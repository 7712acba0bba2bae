// The store's share of the operating system: files, their status, the lock, and who is writing.
#include <errno.h>
#include <fcntl.h>
#include <pwd.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <utime.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_system.h"
#include "kernel/flat/str_field.h"

enum { FILE_MODE = 0640 };

// Streams

static FILE* openStream(const char* path, int flags, mode_t modeIfNew) {
    int descriptor;
    do {
        descriptor = open(path, flags | O_CLOEXEC, modeIfNew);
    } while (descriptor < 0 && errno == EINTR);
    if (descriptor < 0) {
        return NULL;
    }
    FILE* const stream = fdopen(descriptor, flags == O_RDONLY ? "rb" : "r+b");
    if (stream == NULL) {
        close(descriptor);
        return NULL;
    }
    setvbuf(stream, NULL, _IONBF, 0);
    return stream;
}

FILE* qsecplimsec_openFile(const char* path, bool forUpdate) {
    return openStream(path, forUpdate ? O_RDWR : O_RDONLY, 0);
}

int PLIMSEC_SYSTEM_FLUSH(FILE* stream) {
    return fsync(fileno(stream));
}

bool qsecplimsec_truncate(FILE* stream, long length) {
    return ftruncate(fileno(stream), length) == 0;
}

// Creating and removing

static int commitDirectoryEntry(const char* path) {
    bool committed = false;
    if (strchr(path, '/') != NULL) {
        const int directory = open(qsecplimsec_directoryOf(path).text, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (directory < 0) {
            return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION,
                                    "Failed opening store directory for commiting new file entry \"%s\"", path);
        }
        committed = fsync(directory) == 0;
        close(directory);
    }
    if (!committed) {
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION,
                                "Failed committing directory entry for creating \"%s\"", path);
    }
    return QSEC_PLIMSEC_RC_OK;
}

int qsecplimsec_createFile(const char* path, const char* shownPath, FILE** stream, bool syncDirectory) {
    *stream = openStream(path, O_RDWR | O_CREAT | O_TRUNC, FILE_MODE);
    if (*stream == NULL) {
        return qsecplimsec_failToOpen(shownPath);
    }
    int rc = QSEC_PLIMSEC_RC_OK;
    // It was never open to more than the mode says; this brings back what the process's mask took away.
    if (fchmod(fileno(*stream), FILE_MODE) != 0) {
        rc = QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION;
        if (unlink(path) != 0) {
            qsecplimsec_trace(1, "Remove after chmod on \"%s\", failed with errno %d", shownPath, errno);
        }
    } else if (syncDirectory) {
        rc = commitDirectoryEntry(path);
    }
    if (rc != QSEC_PLIMSEC_RC_OK) {
        qsecplimsec_closeFile(*stream);
        *stream = NULL;
    }
    return rc;
}

int qsecplimsec_removeFile(const char* path) {
    if (unlink(path) == 0) {
        return commitDirectoryEntry(path);
    }
    if (errno == ENOENT) {
        return QSEC_PLIMSEC_RC_OK;
    }
    return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Remove on \"%s\" failed with errno %d", path, errno);
}

int qsecplimsec_createStandIn(const char* path, FILE** stream) {
    *stream = NULL;
    struct stat original;
    if (lstat(path, &original) != 0) {
        return qsecplimsec_failToOpen(path);
    }
    if (!S_ISREG(original.st_mode) || original.st_nlink > 1 || getxattr(path, "system.posix_acl_access", NULL, 0) > 0) {
        return QSEC_PLIMSEC_RC_OK;
    }
    qsecplimsec_discardDraft(path);
    // Closed to others until it has the right group.
    FILE* const draft =
        openStream(qsecplimsec_draftOf(path).text, O_RDWR | O_CREAT | O_EXCL, original.st_mode & S_IRWXU);
    if (draft == NULL) {
        return qsecplimsec_failToOpen(path);
    }
    const bool owned = fchown(fileno(draft), original.st_uid, original.st_gid) == 0;
    if (owned && fchmod(fileno(draft), original.st_mode & ACCESSPERMS) == 0) {
        *stream = draft;
        return QSEC_PLIMSEC_RC_OK;
    }
    qsecplimsec_closeFile(draft);
    qsecplimsec_discardDraft(path);
    return owned ? qsecplimsec_failToOpen(path) : QSEC_PLIMSEC_RC_OK;
}

int qsecplimsec_publishDraft(const char* path) {
    if (rename(qsecplimsec_draftOf(path).text, path) != 0) {
        return qsecplimsec_failToOpen(path);
    }
    return commitDirectoryEntry(path);
}

void qsecplimsec_discardDraft(const char* path) {
    unlink(qsecplimsec_draftOf(path).text);  // one that stays means nothing to anybody
}

// Status

int qsecplimsec_statusError(const char* path) {
    struct stat status;
    return stat(path, &status) == 0 ? 0 : errno;
}

bool qsecplimsec_isDirectoryWritable(const char* pathOfFile) {
    return faccessat(AT_FDCWD, qsecplimsec_directoryOf(pathOfFile).text, W_OK | X_OK, AT_EACCESS) == 0;
}

int qsecplimsec_readModifiedTime(const char* path, time_t* modified) {
    struct stat status;
    if (stat(path, &status) != 0) {
        return errno;
    }
    *modified = status.st_mtime;
    return 0;
}

int qsecplimsec_touchFile(const char* path) {
    return utime(path, NULL) == 0 ? 0 : errno;
}

// The lock

/// Returns 0 or the system's error number.
static int requestLock(FILE* stream, int command, short type) {
    struct flock wholeFile = {.l_type = type, .l_whence = SEEK_SET};
    while (fcntl(fileno(stream), command, &wholeFile) != 0) {
        if (errno != EINTR) {
            return errno;
        }
    }
    return 0;
}

bool qsecplimsec_lockFile(FILE* stream) {
    const int error = requestLock(stream, F_SETLKW, F_WRLCK);
    if (error != 0) {
        qsecplimsec_trace(1, "System call 'fcntl' for locking failed with errno %d", error);
    }
    return error == 0;
}

bool qsecplimsec_unlockFile(FILE* stream) {
    const int error = requestLock(stream, F_SETLK, F_UNLCK);
    if (error != 0) {
        qsecplimsec_trace(1, "System call 'fcntl' for unlocking failed with errno %d", error);
    }
    return error == 0;
}

// The writer

int qsecplimsec_processId(void) {
    return getpid();
}

int Quenda_NiMyHostName(char* buffer, size_t size) {
    struct utsname system;
    if (uname(&system) != 0) {
        return 1;
    }
    return snprintf(buffer, size, "%s", system.nodename) < 0;
}

void qsecplimsec_copyUserName(char* field, size_t size) {
    const struct passwd* const user = getpwuid(getuid());
    strfcpy(field, user != NULL ? user->pw_name : NULL, size);
}
