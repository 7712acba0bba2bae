// The error codes of the character layer.
#pragma once

#include "zemt/error_code.hpp"

ZEMT_DEFINE_ERROR(support, ERR_SUPPORT_INVALID_CHARACTER_ENCODING, 200901, "Invalid character encoding")
