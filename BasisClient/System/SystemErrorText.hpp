#pragma once

#include <cstddef>

namespace DiagnoseClient {

/// The calling thread's last system error number (`errno`).
int getSystemError() noexcept;

/// Writes the text of a system error number, cut to `size - 1` characters and terminated; nothing when `size` is 0.
/// 0 reads "[no error]", a number that the system doesn't know "[unknown error code N]". Leaves `errno` alone.
void getSystemErrorMessage(int error, char* buffer, std::size_t size) noexcept;

}  // namespace DiagnoseClient
