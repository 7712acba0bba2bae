// How the files of this component throw.
#pragma once

#include "Interfaces/SecureStore/impl/ErrorCodes.hpp"
#include "zemt/exception.hpp"
#include "zemt/message_argument.hpp"

/// Throws a `zemtc::exception` with the code of that name and the arguments of its message.
#define SECSTORE_RAISE(ERR_NAME, ...) \
    ::SecureStore::impl::raise(__FILE__, __LINE__, SecureStore__##ERR_NAME() __VA_OPT__(, ) __VA_ARGS__)

namespace SecureStore::impl {

[[noreturn]] void raise(const char* file, int line, const zemtc::error_code& code, const auto&... arguments) {
    zemtc::exception error(file, line, code);
    static_cast<void>((error << ... << arguments));
    zemtc::tThrow(error);
}

}  // namespace SecureStore::impl
