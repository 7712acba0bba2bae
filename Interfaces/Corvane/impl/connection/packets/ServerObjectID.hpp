// The ids of the objects that a server session keeps for the client: prepared statements and cursors.
#pragma once

#include <compare>
#include <cstdint>

#include "zemt/iosfwd.hpp"

namespace Corvane {

/// A plain value. Ordered by the server's bytes, then by the session. `Kind` only keeps the two types apart.
template <class Kind>
struct ServerObjectID {
    /// Whether it names no object: the server's bytes are all zero.
    bool isNull() const noexcept { return *this == ServerObjectID{{}, connectionID}; }

    // NOLINTNEXTLINE(modernize-use-nullptr): it means the 0 with which the compiler compares an ordering
    friend auto operator<=>(const ServerObjectID& left, const ServerObjectID& right) = default;

    unsigned char bytes[8] = {};    ///< As the server gave them.
    std::int32_t connectionID = 0;  ///< The physical connection whose session owns the object.
};

using StatementID = ServerObjectID<struct StatementKind>;
using ResultSetID = ServerObjectID<struct ResultSetKind>;

/// Writes "STATEMENT[0123456789ABCDEF:1]".
zemtc::ostream& operator<<(zemtc::ostream& stream, const StatementID& id);
/// Writes "RESULT[0123456789ABCDEF:1]".
zemtc::ostream& operator<<(zemtc::ostream& stream, const ResultSetID& id);

}  // namespace Corvane
