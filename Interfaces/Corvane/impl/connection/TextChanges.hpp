#pragma once

#include <cstdint>

namespace Corvane {

/// How a DDL statement may have changed which values of the prepared statements are secrets.
enum class EncryptionChange : std::uint8_t {
    None,
    OfTables,   ///< An encrypted table may have taken the place of a plain one. Only the connection itself heeds that.
    OfColumns,  ///< All connections of the process heed it.
};

/// Counts what may concern the texts that a connection has prepared.
struct TextChanges {
    std::uint32_t ofEncryption = 0;  ///< A column may have been encrypted, or no longer be.
    std::uint32_t ofContext = 0;     ///< Another schema or user: the same text may now name other tables.
};

}  // namespace Corvane
