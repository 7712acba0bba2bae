#include "Interfaces/Corvane/impl/transport/InfoRequest.hpp"

#include "interfaces-common/TracePrinters.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {

using InterfacesCommon::currenttime;
using InterfacesCommon::tracebuffer;

zemtc::ostream& operator<<(zemtc::ostream& stream, const InfoRequest& request) {
    stream << "<REQUEST>    " << currenttime << zemtc::endl;
    stream << "    INFO REQUEST (" << request.bytes.size() << " BYTES)" << zemtc::endl;
    stream << "      REQUEST PROTOCOL VERSION: 4.1" << zemtc::endl;
    stream << "      ENDIAN: LE" << zemtc::endl;
    return stream << tracebuffer(request.bytes.data(), request.bytes.size()) << "</REQUEST>" << zemtc::endl;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const InfoRequestReply& reply) {
    stream << "<REPLY>      " << currenttime << zemtc::endl;
    stream << "    INFO REQUEST REPLY (" << reply.bytes.size() << " BYTES)" << zemtc::endl;
    return stream << tracebuffer(reply.bytes.data(), reply.bytes.size()) << "</REPLY>" << zemtc::endl;
}

}  // namespace Corvane
