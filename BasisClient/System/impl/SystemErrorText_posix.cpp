#include "BasisClient/System/SystemErrorText.hpp"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace DiagnoseClient {

int getSystemError() noexcept {
    return errno;
}

void getSystemErrorMessage(int error, char* buffer, std::size_t size) noexcept {
    if (size == 0) {
        return;
    }
    int const savedError = errno;
    char scratch[256];
    char const* text = error == 0 ? "[no error]" : ::strerror_r(error, scratch, sizeof scratch);
    if (text == nullptr || std::string_view(text).starts_with("Unknown error ")) {
        std::snprintf(scratch, sizeof scratch, "[unknown error code %d]", error);
        text = scratch;
    }
    buffer[std::string_view(text).copy(buffer, size - 1)] = '\0';
    buffer[size - 1] = '\0';
    errno = savedError;
}

}  // namespace DiagnoseClient
