#include "Authentication/Shared/GSS/Provider.hpp"

namespace Authentication::GSS {

zemtc::smart_ptr<Provider> Provider::createProvider(const Oid& /*mechanism*/, Error& /*error*/) {
    return nullptr;  // no Kerberos library is bound on this system
}

}  // namespace Authentication::GSS
