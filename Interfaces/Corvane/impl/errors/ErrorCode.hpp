// The errors that the client detects by itself. Their numbers, names and texts are in ErrorTable.inc.
#pragma once

#include <cstdint>

namespace Corvane {

/// The key of a row of the client error table. Applications never see it: they get the row's SQL code.
enum class ErrorCode : std::int32_t {
#define CORVANE_ERROR(code, Name, sqlCode, sqlState, format) Name = code,
#include "Interfaces/Corvane/impl/errors/ErrorTable.inc"
#undef CORVANE_ERROR
};

}  // namespace Corvane
