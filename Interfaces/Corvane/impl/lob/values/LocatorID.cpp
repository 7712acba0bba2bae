#include "Interfaces/Corvane/impl/lob/values/LocatorID.hpp"

#include "interfaces-common/TracePrinters.hpp"
#include "protocol/Layout.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {

zemtc::ostream& operator<<(zemtc::ostream& stream, const LocatorID& id) {
    using InterfacesCommon::tracehex;
    unsigned char session[sizeof id.connectionID];
    Communication::Protocol::storeLittleEndian(session, id.connectionID);
    return stream << "LOCATOR[" << tracehex(id.bytes, sizeof id.bytes) << tracehex(session, sizeof session) << ':'
                  << id.connectionID << ']';
}

}  // namespace Corvane
