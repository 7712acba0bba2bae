// Owners for what Windows hands out. Only the operating system's own files include this.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "zemt/impl/windows_api.h"

namespace zemtc::impl {

/// Releasing leaves the thread's last error alone, so that the reason of an early return survives.
template <auto release>
struct releaser {
    template <class Pointer>
    void operator()(Pointer pointer) const noexcept {
        const DWORD error = ::GetLastError();
        release(pointer);
        ::SetLastError(error);
    }
};

template <class Pointer, auto release>
using owned = std::unique_ptr<std::remove_pointer_t<Pointer>, releaser<release>>;

using owned_handle = owned<HANDLE, ::CloseHandle>;
template <class Pointer>
using locally_allocated = owned<Pointer, ::LocalFree>;

/// Takes the result of a call that fails with `INVALID_HANDLE_VALUE`; the owner is then empty.
inline owned_handle own_file(HANDLE handle) noexcept {
    return owned_handle(handle != INVALID_HANDLE_VALUE ? handle : nullptr);
}

/// The part of a length that one call can take.
constexpr DWORD one_piece(std::uint64_t length) noexcept {
    return static_cast<DWORD>(std::min<std::uint64_t>(length, MAXDWORD));
}

/// The longest wait that has a limit, when `milliseconds` is longer.
constexpr DWORD limited_wait(std::uint64_t milliseconds) noexcept {
    return static_cast<DWORD>(std::min<std::uint64_t>(milliseconds, INFINITE - 1));
}

/// One `WriteFile`; with `append` at the end of the file, wherever other writers have moved that.
inline bool write_piece(HANDLE file, const void* data, std::uint64_t length, bool append, DWORD& written) noexcept {
    OVERLAPPED atEnd{};
    atEnd.Offset = MAXDWORD;
    atEnd.OffsetHigh = MAXDWORD;
    return ::WriteFile(file, data, one_piece(length), &written, append ? &atEnd : nullptr) != FALSE;
}

/// The offset of a file's view is a multiple of this.
inline std::uint32_t view_granularity() noexcept {
    SYSTEM_INFO system;
    ::GetSystemInfo(&system);
    return system.dwAllocationGranularity;
}

}  // namespace zemtc::impl
