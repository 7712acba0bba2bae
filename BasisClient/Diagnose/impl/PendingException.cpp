#include "BasisClient/Diagnose/PendingException.hpp"

#include "zemt/exception.hpp"
#include "zemt/import.hpp"
#include "zemt/ostream.hpp"

namespace DiagnoseClient {

bool PendingException::dumpPendingException(zemtc::ostream& stream, const char* prefix) {
    const zemtc::exception* const registered = zemtc::exception::get_first_registered();
    if (registered == nullptr && !zemtc::uncaught_exception()) {
        return false;
    }
    if (prefix != nullptr) {
        stream << prefix << zemtc::endl;
    }
    if (registered != nullptr) {
        stream << *registered;
    }
    stream << "Unknown pending exception" << zemtc::endl << "Throw location of the exception unknown" << zemtc::endl;
    return true;
}

}  // namespace DiagnoseClient
