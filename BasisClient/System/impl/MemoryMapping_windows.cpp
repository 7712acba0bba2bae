#include "BasisClient/System/MemoryMapping.hpp"

#include <limits>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/ErrorCodes.hpp"
#include "zemt/impl/windows_handle.hpp"
#include "zemt/raise.hpp"

namespace SystemClient {
namespace {

[[noreturn]] void throwOpenError(const char* path, DWORD error) {
    zemtc::raise(System__ERR_SYS_MEMORYMAP_OPEN_ERR(), zemtc::msgarg_text("name", path),
                 zemtc::msgarg_sysrc(static_cast<int>(error)));
}

struct Protection {
    DWORD fileAccess = GENERIC_READ;
    DWORD page = PAGE_READONLY;
    DWORD viewAccess = FILE_MAP_READ;
};

Protection protectionFor(int flags) {
    Protection protection;
    if ((flags & MemoryMapping::WRITABLE) != 0) {
        protection = {GENERIC_READ | GENERIC_WRITE, PAGE_READWRITE, FILE_MAP_READ | FILE_MAP_WRITE};
    }
    if ((flags & MemoryMapping::PRIVATE) != 0) {
        // Windows ignores FILE_MAP_COPY beside FILE_MAP_READ or FILE_MAP_WRITE; alone it allows both.
        protection = {protection.fileAccess, PAGE_WRITECOPY, FILE_MAP_COPY};
    }
    if ((flags & MemoryMapping::EXECUTABLE) != 0) {
        static_assert(PAGE_EXECUTE_READ == PAGE_READONLY << 4 && PAGE_EXECUTE_READWRITE == PAGE_READWRITE << 4 &&
                      PAGE_EXECUTE_WRITECOPY == PAGE_WRITECOPY << 4);
        protection = {protection.fileAccess | GENERIC_EXECUTE, protection.page << 4,
                      protection.viewAccess | FILE_MAP_EXECUTE};
    }
    return protection;
}

std::uint64_t sizeFromOffset(const char* path, HANDLE file, std::uint64_t offset) {
    LARGE_INTEGER size;
    if (!::GetFileSizeEx(file, &size)) {
        throwOpenError(path, ::GetLastError());
    }
    if (static_cast<std::uint64_t>(size.QuadPart) <= offset) {
        throwOpenError(path, ERROR_INVALID_PARAMETER);
    }
    return static_cast<std::uint64_t>(size.QuadPart) - offset;
}

}  // namespace

MemoryMapping::MemoryMapping(zemtc::allocator& allocator, std::uint64_t offsetInPage, std::uint64_t size, int flags)
    : allocated_refcounted(allocator), m_offsetInPage(offsetInPage), m_size(size), m_flags(flags) {}

zemtc::releasable_handle<MemoryMapping> MemoryMapping::open(zemtc::allocator& allocator, const char* path,
                                                            std::uint64_t size, std::uint64_t offset, int flags) {
    const Protection protection = protectionFor(flags);
    const auto file = zemtc::impl::own_file(::CreateFileA(
        path, protection.fileAccess, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) {
        throwOpenError(path, ::GetLastError());
    }
    if (size == TO_END_OF_FILE) {
        size = sizeFromOffset(path, file.get(), offset);
    }
    if (size == 0 || size > std::numeric_limits<std::uint64_t>::max() - offset) {  // 0 would map the whole file
        throwOpenError(path, ERROR_INVALID_PARAMETER);
    }
    const std::uint64_t end = offset + size;
    const zemtc::impl::owned_handle section(::CreateFileMappingA(
        file.get(), nullptr, protection.page, static_cast<DWORD>(end >> 32), static_cast<DWORD>(end), nullptr));
    if (!section) {
        throwOpenError(path, ::GetLastError());
    }

    // The owner comes first, so that no failure can leave pages behind.
    const std::uint64_t start = offset - offset % zemtc::impl::view_granularity();
    zemtc::releasable_handle<MemoryMapping> mapping;
    new (mapping.mem_ref(), allocator) MemoryMapping(allocator, offset - start, size, flags);
    mapping->m_baseAddress = ::MapViewOfFile(section.get(), protection.viewAccess, static_cast<DWORD>(start >> 32),
                                             static_cast<DWORD>(start), mapping->mappedLength());
    if (mapping->m_baseAddress == nullptr) {
        throwOpenError(path, ::GetLastError());
    }
    return mapping;
}

MemoryMapping::~MemoryMapping() {
    if (m_baseAddress != nullptr && !::UnmapViewOfFile(m_baseAddress)) {
        const DWORD error = ::GetLastError();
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
    if (!::FlushViewOfFile(m_baseAddress, mappedLength())) {
        const zemtc::msgarg_sysrc error(static_cast<int>(::GetLastError()));
        DiagnoseClient::failAssertion("false", System__ERR_SYS_MEMORYMAP_FLUSH_ERR(), base, length, error);
    }
}

}  // namespace SystemClient
