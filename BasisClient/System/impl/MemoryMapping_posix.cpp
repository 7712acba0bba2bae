#include "BasisClient/System/MemoryMapping.hpp"

#include <cerrno>
#include <limits>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/ErrorCodes.hpp"
#include "BasisClient/System/FileDescriptor.hpp"
#include "zemt/raise.hpp"

namespace SystemClient {
namespace {

[[noreturn]] void throwOpenError(const char* path, int error) {
    auto failure = zemtc::make_error(System__ERR_SYS_MEMORYMAP_OPEN_ERR());
    failure << zemtc::msgarg_text("name", path) << zemtc::msgarg_sysrc(error);
    errno = error;
    zemtc::tThrow(failure);
}

std::uint64_t sizeFromOffset(const char* path, int fd, std::uint64_t offset) {
    const off_t end = UX::lseek(fd, 0, SEEK_END);
    if (end < 0 || static_cast<std::uint64_t>(end) < offset) {
        throwOpenError(path, end < 0 ? errno : EINVAL);
    }
    return static_cast<std::uint64_t>(end) - offset;
}

}  // namespace

MemoryMapping::MemoryMapping(zemtc::allocator& allocator, std::uint64_t offsetInPage, std::uint64_t size, int flags)
    : allocated_refcounted(allocator), m_offsetInPage(offsetInPage), m_size(size), m_flags(flags) {}

zemtc::releasable_handle<MemoryMapping> MemoryMapping::open(zemtc::allocator& allocator, const char* path,
                                                            std::uint64_t size, std::uint64_t offset, int flags) {
    const bool writable = (flags & WRITABLE) != 0;
    const FileDescriptor file(UX::open(path, (writable ? O_RDWR : O_RDONLY) | O_CLOEXEC, 0));
    if (!file.isOpen()) {
        throwOpenError(path, errno);
    }
    if (size == TO_END_OF_FILE) {
        size = sizeFromOffset(path, file.get(), offset);
    }
    const std::uint64_t offsetInPage = offset % getSystemPageSize();
    if (size > std::numeric_limits<std::uint64_t>::max() - offsetInPage) {
        throwOpenError(path, EOVERFLOW);
    }

    // The owner comes first, so that no failure can leave pages behind.
    zemtc::releasable_handle<MemoryMapping> mapping;
    new (mapping.mem_ref(), allocator) MemoryMapping(allocator, offsetInPage, size, flags);

    const int protection = PROT_READ | (writable ? PROT_WRITE : 0) | ((flags & EXECUTABLE) != 0 ? PROT_EXEC : 0);
    void* const pages =
        UX::mmap(nullptr, mapping->mappedLength(), protection, (flags & PRIVATE) != 0 ? MAP_PRIVATE : MAP_SHARED,
                 file.get(), static_cast<off_t>(offset - offsetInPage));
    if (pages == MAP_FAILED) {
        throwOpenError(path, errno);
    }
    mapping->m_baseAddress = pages;
    return mapping;
}

MemoryMapping::~MemoryMapping() {
    if (m_baseAddress != nullptr && UX::munmap(m_baseAddress, mappedLength()) != 0) {
        const int error = errno;
        DIAGNOSE_TRACE(DiagnoseClient::TRACE_BASIS, Error)
            << "Unmap failed (~MemoryMapping()): RC=" << error << ", length=" << mappedLength()
            << ", base=" << m_baseAddress;
    }
}

void MemoryMapping::flushMapping() noexcept {
    const zemtc::msgarg_ptr base("base", m_baseAddress);
    const zemtc::message_argument length("length", mappedLength());
    if ((m_flags & (PRIVATE | WRITABLE)) != WRITABLE) {
        DiagnoseClient::failAssertion("false", System__ERR_SYS_MEMORYMAP_FLUSHINVALID_ERR(), base, length,
                                      zemtc::message_argument("flags", m_flags));
    }
    if (::msync(m_baseAddress, mappedLength(), MS_SYNC) != 0) {
        const zemtc::msgarg_sysrc error(errno);
        DiagnoseClient::failAssertion("false", System__ERR_SYS_MEMORYMAP_FLUSH_ERR(), base, length, error);
    }
}

}  // namespace SystemClient
