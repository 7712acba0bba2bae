#include "zemt/impl/system_error.hpp"

#include <cstdio>
#include <iterator>
#include <string_view>

#include "zemt/impl/windows_api.h"

namespace zemtc::impl {

int lastSystemError() noexcept {
    return static_cast<int>(::GetLastError());
}

void writeSystemErrorText(int error, char* buffer, std::size_t size) noexcept {
    if (size == 0) {
        return;
    }
    const DWORD savedError = ::GetLastError();
    wchar_t wide[256];
    char scratch[3 * std::size(wide)];
    std::string_view text = "[no error]";
    if (error != 0) {
        // Some texts have places for arguments, which we don't have.
        const DWORD length = ::FormatMessageW(FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS, nullptr,
                                              static_cast<DWORD>(error), MAKELANGID(LANG_NEUTRAL, SUBLANG_DEFAULT),
                                              wide, std::size(wide), nullptr);
        if (length != 0) {
            text = {scratch,
                    static_cast<std::size_t>(::WideCharToMultiByte(CP_UTF8, 0, wide, static_cast<int>(length), scratch,
                                                                   sizeof scratch, nullptr, nullptr))};
            text = text.substr(0, text.find_last_not_of("\n\r.") + 1);
        } else {
            std::snprintf(scratch, sizeof scratch, "[unknown error code %d]", error);
            text = scratch;
        }
    }
    buffer[text.copy(buffer, size - 1)] = '\0';
    buffer[size - 1] = '\0';
    ::SetLastError(savedError);
}

}  // namespace zemtc::impl
