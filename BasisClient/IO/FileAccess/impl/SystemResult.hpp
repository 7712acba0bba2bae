#pragma once

#include "BasisClient/IO/FileAccess/FileAccessTypes.hpp"
#include "BasisClient/System/SystemErrorText.hpp"

namespace FileAccessClient::impl {

/// Turns the result of a system call that returns 0 on success into `SYSRC_OK` or the error number.
inline int toErrorNumber(int result) noexcept {
    return result == 0 ? SYSRC_OK : DiagnoseClient::getSystemError();
}

/// The same for a call that tells whether it has succeeded.
inline int errorUnless(bool succeeded) noexcept {
    return succeeded ? SYSRC_OK : DiagnoseClient::getSystemError();
}

}  // namespace FileAccessClient::impl
