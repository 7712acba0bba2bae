// The store's share of the operating system, apart from the lock: files, their status, and who is writing.
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <pwd.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <utime.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"
#include "kernel/flat/big_endian.h"
#include "kernel/flat/str_field.h"

enum { FILE_MODE = 0640 };

/// A path made from another. One that would be too long is empty, which no system call accepts.
typedef struct Path {
    char text[PATH_MAX];
} Path;

static Path directoryOf(const char* path) {
    Path directory = {""};
    const char* const slash = strrchr(path, '/');
    if (slash != NULL && slash - path + 1 < PATH_MAX) {
        memcpy(directory.text, path, slash - path + 1);
    }
    return directory;
}

static Path draftOf(const char* path) {
    Path draft;
    if (snprintf(draft.text, sizeof draft.text, "%s.new", path) >= PATH_MAX) {
        draft.text[0] = '\0';
    }
    return draft;
}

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

int qsecplimsec_failToOpen(const char* path) {
    return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION, "Unable to open \"%s\" for write", path);
}

void qsecplimsec_closeFile(FILE* stream) {
    if (stream != NULL) {
        fclose(stream);  // what was written has been flushed, and failures have shown there
    }
}

int PLIMSEC_FFLUSH(FILE* stream) {
    return fflush(stream);
}

int PLIMSEC_SYSTEM_FLUSH(FILE* stream) {
    return fsync(fileno(stream));
}

size_t PLIMSEC_FWRITE(const void* data, size_t size, size_t count, FILE* stream) {
    return fwrite(data, size, count, stream);
}

int PLIMSEC_FPUTC(int character, FILE* stream) {
    return fputc(character, stream);
}

bool qsecplimsec_flushToDisk(FILE* stream) {
    const int flushed = PLIMSEC_FFLUSH(stream);
    if (flushed != 0) {
        qsecplimsec_trace(1, "Failed flushing stream I/O. {fflush return %d; errno %d}", flushed, errno);
        return false;
    }
    if (PLIMSEC_SYSTEM_FLUSH(stream) != 0) {
        qsecplimsec_trace(1, "Failed flushing system I/O");
        return false;
    }
    return true;
}

bool qsecplimsec_truncate(FILE* stream, long length) {
    return ftruncate(fileno(stream), length) == 0;
}

bool qsecplimsec_copyWhole(FILE* source, FILE* target) {
    uint8_t block[1024];
    long copied = 0;
    size_t length;
    while ((length = fread(block, 1, sizeof block, source)) > 0 && PLIMSEC_FWRITE(block, 1, length, target) == length) {
        copied += (long)length;
    }
    SecureClearMemory(block, sizeof block);
    return !ferror(source) && fseek(source, 0, SEEK_END) == 0 && ftell(source) == copied;
}

// Creating and removing

static int commitDirectoryEntry(const char* path) {
    bool committed = false;
    if (strchr(path, '/') != NULL) {
        const int directory = open(directoryOf(path).text, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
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

/// Messages speak of `shownPath`.
static int createFile(const char* path, const char* shownPath, FILE** stream, bool syncDirectory) {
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

int createLimitedAccessFile(const char* path, FILE** stream, bool syncDirectory) {
    return createFile(path, path, stream, syncDirectory);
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

int qsecplimsec_createDraft(const char* path, FILE** stream) {
    qsecplimsec_discardDraft(path);
    return createFile(draftOf(path).text, path, stream, false);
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
    FILE* const draft = openStream(draftOf(path).text, O_RDWR | O_CREAT | O_EXCL, original.st_mode & S_IRWXU);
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
    if (rename(draftOf(path).text, path) != 0) {
        return qsecplimsec_failToOpen(path);
    }
    return commitDirectoryEntry(path);
}

void qsecplimsec_discardDraft(const char* path) {
    unlink(draftOf(path).text);  // one that stays means nothing to anybody
}

// Status

int qsecplimsec_statusError(const char* path) {
    struct stat status;
    return stat(path, &status) == 0 ? 0 : errno;
}

bool qsecplimsec_isDirectoryWritable(const char* pathOfFile) {
    return faccessat(AT_FDCWD, directoryOf(pathOfFile).text, W_OK | X_OK, AT_EACCESS) == 0;
}

// These three operations return the system's error number. Those are positive, the codes for no configuration negative.

static int checkKeyFile(qsecplimsecConfiguration* configuration, void* unused) {
    (void)unused;
    return qsecplimsec_statusError(configuration->keyFile);
}

static int readDataFileStatus(qsecplimsecConfiguration* configuration, void* status) {
    return stat(configuration->dataFile, status) == 0 ? 0 : errno;
}

static int touchDataFile(qsecplimsecConfiguration* configuration, void* unused) {
    (void)unused;
    return utime(configuration->dataFile, NULL) == 0 ? 0 : errno;
}

bool qsecplimsec_isKeyFileExists(void) {
    return qsecplimsec_runConfigured(checkKeyFile, NULL) == 0;
}

time_t qsecplimsec_getLastModifiedTime(int* error) {
    struct stat status;
    const int result = qsecplimsec_runConfigured(readDataFileStatus, &status);
    *error = result < 0 ? -1 : result;
    return result == 0 ? status.st_mtime : 0;
}

int qsecplimsec_touch(void) {
    const int result = qsecplimsec_runConfigured(touchDataFile, NULL);
    return result < 0 ? -1 : result;
}

// The writer

int Quenda_NiMyHostName(char* buffer, size_t size) {
    struct utsname system;
    if (uname(&system) != 0) {
        return 1;
    }
    return snprintf(buffer, size, "%s", system.nodename) < 0;
}

void qsecplimsec_getEnvironmentInfo(qsecPlimsecEnvironment* environment) {
    storeBigEndian64(environment->creationTime, (uint64_t)time(NULL));

    const struct passwd* const user = getpwuid(getuid());
    strfcpy(environment->user, user != NULL ? user->pw_name : NULL, sizeof environment->user);

    char host[sizeof environment->hostname];
    const bool known = Quenda_NiMyHostName(host, sizeof host) == 0;
    strfcpy(environment->hostname, known ? host : "<Determination failed>", sizeof environment->hostname);
}
