// The id of an X/Open branch, between the application's layout and that of the wire. The application has the global id
// at `data[0]` and the qualifier at `data[64]`; on the wire the qualifier follows the global id.
#pragma once

#include "include/Corvane.h"
#include "protocol/TransactionParts.hpp"
#include "zemt/iosfwd.hpp"

namespace Corvane {

using WireXid = Communication::Protocol::TransactionIdentifierInfo;

/// The most bytes of a global id, and of a qualifier.
inline constexpr std::uint32_t MAX_XID_PIECE = 64;

/// Returns whether both lengths of a `Corvane_Xid` or a `WireXid` are from 0 to 64.
template <class Xid>
constexpr bool hasValidLengths(const Xid& xid) noexcept {
    return static_cast<std::uint32_t>(xid.gtrid_length) <= MAX_XID_PIECE &&
           static_cast<std::uint32_t>(xid.bqual_length) <= MAX_XID_PIECE;
}

// Both need valid lengths, and leave zeros in the unused bytes.
WireXid copyXid(const Corvane_Xid& xid) noexcept;
Corvane_Xid copyXid(const WireXid& xid) noexcept;

/// Writes several lines without the last line end. `xid` may be null, and its lengths may be anything.
void printXid(zemtc::ostream& stream, const Corvane_Xid* xid);

}  // namespace Corvane
