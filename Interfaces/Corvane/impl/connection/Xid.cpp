#include "Interfaces/Corvane/impl/connection/Xid.hpp"

#include <algorithm>

#include "interfaces-common/TracePrinters.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {

WireXid copyXid(const Corvane_Xid& xid) noexcept {
    WireXid wire{xid.formatID, xid.gtrid_length, xid.bqual_length};
    std::copy_n(xid.data, xid.gtrid_length, wire.data);
    std::copy_n(xid.data + MAX_XID_PIECE, xid.bqual_length, wire.data + xid.gtrid_length);
    return wire;
}

Corvane_Xid copyXid(const WireXid& xid) noexcept {
    Corvane_Xid own{xid.formatID, xid.gtrid_length, xid.bqual_length, {}};
    std::copy_n(xid.data, xid.gtrid_length, own.data);
    std::copy_n(xid.data + xid.gtrid_length, xid.bqual_length, own.data + MAX_XID_PIECE);
    return own;
}

void printXid(zemtc::ostream& stream, const Corvane_Xid* xid) {
    if (xid == nullptr) {
        stream << "XID: NULL";
        return;
    }
    const auto bytes = [](const char* start, std::int32_t length) {
        return InterfacesCommon::tracehex(start, std::clamp<std::int32_t>(length, 0, MAX_XID_PIECE));
    };
    stream << "XID: FORMAT ID=" << xid->formatID << zemtc::endl
           << "     GLOBAL TRANSACTION ID LENGTH=" << xid->gtrid_length << zemtc::endl
           << "     BRANCH QUALIFIER LENGTH=" << xid->bqual_length << zemtc::endl
           << "     GLOBAL TRANSACTION ID=" << bytes(xid->data, xid->gtrid_length) << zemtc::endl
           << "     BRANCH QUALIFIER=" << bytes(xid->data + MAX_XID_PIECE, xid->bqual_length);
}

}  // namespace Corvane
