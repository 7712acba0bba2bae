#pragma once

#include <cstdint>

#include "BasisClient/System/ProcessInformation.hpp"
#include "zemt/handle.hpp"
#include "zemt/refcounted.hpp"

namespace SystemClient {

/// A region of a file that stays mapped into memory until the last reference is released. The object may be shared
/// between threads; it does not guard the memory.
class MemoryMapping : public zemtc::allocated_refcounted {
public:
    // The flags; without any, the pages are read-only and shared with the file and other processes.
    static constexpr int PRIVATE = 2;  ///< Changes stay in this process.
    static constexpr int WRITABLE = 4;
    static constexpr int EXECUTABLE = 8;

    /// The size that reaches from the offset to the end of the file.
    static constexpr std::uint64_t TO_END_OF_FILE = ~std::uint64_t{0};

    /// Maps `size` bytes of an existing file from any `offset`. Throws `ERR_SYS_MEMORYMAP_OPEN_ERR`, or `bad_alloc`.
    static zemtc::releasable_handle<MemoryMapping> open(zemtc::allocator& allocator, const char* path,
                                                        std::uint64_t size, std::uint64_t offset, int flags);

    ~MemoryMapping() override;

    /// The byte at the offset that was asked for, and how many follow.
    void* getData() const noexcept { return static_cast<char*>(m_baseAddress) + m_offsetInPage; }
    std::uint64_t getSize() const noexcept { return m_size; }

    /// The start of the first page, and how far into it the data begins.
    void* getBaseAddress() const noexcept { return m_baseAddress; }
    std::uint64_t getOffsetInPage() const noexcept { return m_offsetInPage; }

    int getFlags() const noexcept { return m_flags; }

    /// Writes the pages to the file and waits for that. Ends the process when it fails, or when the mapping is private
    /// or not writable.
    void flushMapping() noexcept;

private:
    MemoryMapping(zemtc::allocator& allocator, std::uint64_t offsetInPage, std::uint64_t size, int flags);

    std::uint64_t mappedLength() const noexcept { return m_offsetInPage + m_size; }

    void* m_baseAddress = nullptr;  ///< Null only while `open` is at work.
    std::uint64_t m_offsetInPage;
    std::uint64_t m_size;
    int m_flags;
};

}  // namespace SystemClient
