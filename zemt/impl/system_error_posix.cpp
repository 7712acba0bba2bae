#include "zemt/impl/system_error.hpp"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace zemtc::impl {

int lastSystemError() noexcept {
    return errno;
}

void writeSystemErrorText(int error, char* buffer, std::size_t size) noexcept {
    if (size == 0) {
        return;
    }
    const int savedError = errno;
    char scratch[256];
    const char* text = error == 0 ? "[no error]" : ::strerror_r(error, scratch, sizeof scratch);
    if (text == nullptr || std::string_view(text).starts_with("Unknown error ")) {
        std::snprintf(scratch, sizeof scratch, "[unknown error code %d]", error);
        text = scratch;
    }
    buffer[std::string_view(text).copy(buffer, size - 1)] = '\0';
    buffer[size - 1] = '\0';
    errno = savedError;
}

}  // namespace zemtc::impl
