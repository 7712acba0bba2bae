// Completes `iovec`, one piece of a gathered `send`.
#pragma once

#ifdef _WIN32
#include "Communication/IoVector_windows.hpp"
#else
#include "Communication/IoVector_posix.hpp"
#endif
