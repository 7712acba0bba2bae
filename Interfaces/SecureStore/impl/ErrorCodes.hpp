// The codes of the secure store's exceptions. `$sysrc$` and `$sysmsg$` are filled by a `zemtc::msgarg_sysrc`.
#pragma once

#include "zemt/error_code.hpp"

// clang-format off
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_SYSTEM_CALL_FAILED, 91001,
                  "System call '$call$' failed, rc=$sysrc$:$sysmsg$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_DIRECTORY_UNAVAILABLE, 91002,
                  "File $dir$ exists and is not a directory, cannot read or store profile data")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_INVALID_KEY, 91003, "Invalid secure store key")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_GETAPI_INITIALIZATION_FAILED, 91004,
                  "API initialization failed for read access of secure store")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_SECURESTORE_CALL_FAILED, 91005, "Secure store call failed: ($rc$) $msg$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_MUST_BE_ADMIN, 91006, "Administrative privileges required")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_USE_SUDO_FOR_IMPERSONATION, 91007,
                  "Impersonation not supported, use sudo on this platform")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_RNG_FAILED, 91008, "Random number generator failed")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_INTERNAL_FAILED_ADVANCING_LMT, 91010,
                  "Failed to advance last modified time of the secure store file")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_SYSTEM_CALL_FAILED_REQ_PRIV, 91011,
                  "System call '$call$' failed, rc=$sysrc$: $sysmsg$. Required privilege: $priv$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_MULTIPLE_OVERRIDING_ENV_VARS_SET, 91012,
                  "Both the environment variable ZQB_USE_STORE_PATH: $storepath$ and the environment variable "
                  "ZQB_USE_IDENT: $useident$ cannot be set together.")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_STORE_PATH_DIRECTORY_DOES_NOT_EXIST, 91013,
                  "The store path location does not exist: $loc$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_LOCK, 91014, "Failed locking the secure store. Failure reason: $reason$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_REC_POS, 91015,
                  "Expecting position $expectedPos$ for $rec$ but found at position $pos$ instead. Please DELETE or "
                  "SET the $key$ key.")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_SYSTEM_CALL_FAILED_WITH_PATH, 91016,
                  "System call '$call$' on path '$path$' failed, rc=$sysrc$:$sysmsg$")

// For command-line tools.
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_USER_OPTION_NEEDS_VALUE, 91101, "Option -u needs an argument")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_UNKNOWN_COMMAND, 91104, "Unknown command $command$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_KEY_MISSING, 91105, "Profile key missing for command $command$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_ENV_MISSING, 91106,
                  "Connection environment argument missing for command $command$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_USERNAME_MISSING, 91107, "Username argument missing for command $command$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_TOO_MANY_ARGUMENTS, 91108, "Too many arguments for command $command$")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_HOST_OPTION_NEEDS_VALUE, 91111, "Option -H needs an argument")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_PASSWORD_MISSING, 91112,
                  "Password argument missing for command $command$ in non-interactive mode")
ZEMT_DEFINE_ERROR(SecureStore, ERR_SECSTORE_DIR_MISSING, 91114, "Store directory missing for command $command$")
ZEMT_DEFINE_ERROR(GetPassword, ERR_GETPASSWD_SYSTEM_CALL_FAILED, 91201,
                  "System call '$call$' failed, rc=$sysrc$:$sysmsg$")
// clang-format on
