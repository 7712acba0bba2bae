// The file under an object store: the only code of the key store that calls the system.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zemt/string.hpp"

namespace Corvane {

/// Used by one thread at a time. A failure keeps the system's text for it. After a failed transfer, seek, flush or
/// query the file is not okay, and refuses all of these until `ClearError` or `Open`.
class ObjectStoreFile {
public:
    // The flags of `Open`; of several the highest counts. Without any it opens an existing file to read and write.
    static constexpr unsigned CREATE = 1;
    static constexpr unsigned REPLACE = 2;
    static constexpr unsigned READ_ONLY = 4;

    ObjectStoreFile() noexcept;
    ObjectStoreFile(const ObjectStoreFile&) = delete;
    ObjectStoreFile& operator=(const ObjectStoreFile&) = delete;
    virtual ~ObjectStoreFile();

    /// A new file is its owner's alone. An existing one is neither truncated nor changed. Throws `zemtc::bad_alloc`.
    virtual bool Open(const char* path, unsigned flags);
    /// Also gives up the lock.
    virtual void Close() noexcept;
    bool IsOpen() const noexcept { return m_descriptor >= 0; }

    virtual bool Position(std::uint64_t offset) noexcept;
    /// Transfer all the bytes, or fail.
    virtual bool Read(void* buffer, std::size_t length) noexcept;
    virtual bool Write(const void* data, std::size_t length) noexcept;
    /// Returns when all that was written is on the disk.
    virtual bool Flush() noexcept;
    /// The same for the file's name, as far as the file system can tell. Throws `zemtc::bad_alloc`.
    virtual bool FlushDirectory();

    // After a failure these return 0 and false.
    virtual std::uint64_t GetFileSize() noexcept;
    virtual bool IsRegularFile() noexcept;
    /// Always true on Windows.
    virtual bool IsOwnedByCurrentUser() noexcept;
    /// Takes the rights of all other users away, where the file system has rights.
    virtual void MakePrivate() noexcept;

    /// Waits for the exclusive lock on the whole file. It keeps other processes out, and ends when this one closes any
    /// descriptor of the file.
    virtual bool Lock() noexcept;
    virtual void Unlock() noexcept;
    bool IsLocked() const noexcept { return m_isLocked; }

    bool IsOkay() const noexcept { return m_isOkay; }
    void ClearError() noexcept;
    const char* GetSystemErrorMessage() const noexcept { return m_message; }

    /// Sets `path` to the user's directory for the key store. Returns false when there is none.
    virtual bool BuildPathToDataDir(zemtc::string& path, bool create) noexcept;

protected:
    /// Keeps the text of the last system error.
    void recordSystemError() noexcept;
    /// Returns `succeeded`. If that is false the file is not okay any more.
    bool check(bool succeeded) noexcept;

private:
    // These are the system's.
    static int openDescriptor(const char* path, unsigned flags) noexcept;
    bool changeLock(bool locked) const noexcept;

    int m_descriptor = -1;
    bool m_isLocked = false;
    bool m_isOkay = true;
    zemtc::string m_path;
    char m_message[256] = "";
};

/// Holds the lock of a file while it lives, if it has got it.
class ObjectStoreFileLock {
public:
    explicit ObjectStoreFileLock(ObjectStoreFile& file) noexcept : m_file(file), m_isHeld(file.Lock()) {}
    ObjectStoreFileLock(const ObjectStoreFileLock&) = delete;
    ObjectStoreFileLock& operator=(const ObjectStoreFileLock&) = delete;
    ~ObjectStoreFileLock() {
        if (m_isHeld) {
            m_file.Unlock();
        }
    }

    bool isHeld() const noexcept { return m_isHeld; }

private:
    ObjectStoreFile& m_file;
    const bool m_isHeld;
};

}  // namespace Corvane
