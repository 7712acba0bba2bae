#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"

#include "interfaces-common/TracePrinters.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {
namespace {

template <class Kind>
zemtc::ostream& print(zemtc::ostream& stream, const char* label, const ServerObjectID<Kind>& id) {
    return stream << label << InterfacesCommon::tracehex(id.bytes, sizeof id.bytes) << ':' << id.connectionID << ']';
}

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, const StatementID& id) {
    return print(stream, "STATEMENT[", id);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const ResultSetID& id) {
    return print(stream, "RESULT[", id);
}

}  // namespace Corvane
