#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Corvane {

/// A file for writing that only its owner can read: a trace, a capture or the shared trace file. It may lie in a
/// directory in which others can plant things, so opening never follows a link and never blocks, and accepts only a
/// character device or a regular file of the effective user that has no second name.
///
/// A failure leaves its reason in the system's last error.
class PrivateFile {
public:
    /// What becomes of a regular file or a link that has the name already.
    enum class Existing {
        Archive,  ///< It is renamed to the name and ".archive".
        Remove,
        Empty,   ///< It stays and is emptied. A link is refused.
        Append,  ///< It stays and is continued. A link is refused.
    };

    PrivateFile() = default;
    PrivateFile(const PrivateFile&) = delete;
    PrivateFile& operator=(const PrivateFile&) = delete;
    ~PrivateFile() { close(); }

    /// Closes the file that is open, and opens or creates this one. Throws only `zemtc::bad_alloc`.
    bool open(const char* path, Existing existing);
    bool isOpen() const noexcept { return m_handle != NO_HANDLE; }

    /// Hands the bytes to the system at once. Returns how many it took, which is fewer only after a failure.
    std::size_t write(std::string_view bytes) noexcept;

    /// The bytes that the file had when it was opened.
    std::uint64_t initialSize() const noexcept { return m_initialSize; }

    /// Returns false when the system reports that written bytes were lost.
    bool close() noexcept;

private:
    static constexpr std::intptr_t NO_HANDLE = -1;

    std::intptr_t m_handle = NO_HANDLE;
    std::uint64_t m_initialSize = 0;
};

}  // namespace Corvane
