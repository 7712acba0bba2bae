// The file through which another process switches the trace of a running one. All client processes of a user map it.
//
//     offset  size        the numbers are in the host's byte order
//          0     4        the change counter, which whoever changes a text advances; the library never does
//          4     4        the total size, 26656
//          8     4        1 once the header is initialised
//         12     8        two words that are 1
//        256   100 * 264  the parts: a process id (0 for free), that process's read count, 256 bytes of option text
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "zemt/memory.hpp"
#include "zemt/string.hpp"

namespace SystemClient {
class MemoryMapping;
}

namespace Corvane {

/// Whether the system knows no process with this id. False for 0.
bool isProcessDead(std::int32_t processId) noexcept;

/// One process's view of the file. Nothing is locked between processes, except the file's creation. Within a process
/// any thread may call `isMyReadCountLower`; the other calls belong to one thread at a time. While the view is
/// detached, they find and change nothing.
class TraceSharedMemory {
public:
    static constexpr std::size_t TOTAL_SIZE = 26656;
    static constexpr std::size_t MAX_FLAGS_LENGTH = 255;

    explicit TraceSharedMemory(zemtc::allocator& allocator);
    TraceSharedMemory(const TraceSharedMemory&) = delete;
    TraceSharedMemory& operator=(const TraceSharedMemory&) = delete;
    ~TraceSharedMemory();

    /// Maps the file `name` ".shm" of the user's profile directory for a host name, and creates it first unless it has
    /// the right size. Throws ERR_CORVANE_TRACESHM_ALREADY_ATTACHED, ERR_CORVANE_TRACESHM_CANNOT_OPEN_FILE, and the
    /// errors of the profile directory and of the mapping.
    void attach(const char* name, const char* hostName = nullptr);
    /// The same in the directory of another user, which only Windows can open.
    void attach(const char* name, const char* userName, const char* hostName);
    void detach() noexcept;

    /// Whether a change has been announced that this process hasn't read.
    bool isMyReadCountLower() const noexcept {
        return std::atomic_ref(*m_changeCounter).load(std::memory_order_relaxed) !=
               m_myReadCount.load(std::memory_order_relaxed);
    }
    std::uint32_t getChangeCount() const noexcept { return std::atomic_ref(*m_changeCounter).load(); }
    /// Records the count as read, also in this process's part.
    void updateMyReadCount(std::uint32_t count) noexcept;

    /// Copy the option text of a process. They return false when it has no part.
    bool getMyFlags(zemtc::string& text) const { return getFlags(m_processId, text); }
    bool getFlags(std::int32_t processId, zemtc::string& text) const;

    /// Returns false for a text that is null or too long, and when all parts belong to other, living processes.
    bool setFlags(std::int32_t processId, const char* text) noexcept;
    /// Frees the parts of processes that have ended.
    void clearDeadParts() noexcept;

private:
    struct Part;
    struct File;

    void refuseSecondAttach() const;
    void attachIn(zemtc::string directory, const char* name);
    Part* getPart(std::int32_t processId) const noexcept;
    Part* createPart(std::int32_t processId) noexcept;

    /// Runs `create(path)` under the exclusive lock of the file `lockPath`, which it makes if need be.
    static void underFileLock(const char* lockPath, void (*create)(const char* path), const char* path);
    /// Throws ERR_CORVANE_TRACESHM_CANNOT_OPEN_FILE with the system's last error. `call` may be null.
    [[noreturn]] static void raiseCannotOpen(const char* path, const char* call = nullptr);
    static void createUnlessValid(const char* path);

    zemtc::allocator& m_allocator;
    const std::int32_t m_processId;  ///< A forked child keeps its parent's, and so its part.
    zemtc::releasable_handle<SystemClient::MemoryMapping> m_mapping;
    File* m_file = nullptr;
    std::uint32_t m_noChanges = 0;
    std::uint32_t* m_changeCounter = &m_noChanges;  ///< Never null, which spares every call of the library a test.
    std::atomic<std::uint32_t> m_myReadCount = 0;

    // Of another user's profile, while that is open.
    zemtc::string m_otherUser;
    zemtc::string m_otherHost;
    zemtc::string m_path;
};

}  // namespace Corvane
