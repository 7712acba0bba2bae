// The operating system's error numbers; BasisClient/System/SystemErrorText.hpp describes both functions.
#pragma once

#include <cstddef>

namespace zemtc::impl {

int lastSystemError() noexcept;
void writeSystemErrorText(int error, char* buffer, std::size_t size) noexcept;

}  // namespace zemtc::impl
