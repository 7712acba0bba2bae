#include "Interfaces/node/src_napi/dqapi_interface.hpp"

#include "Interfaces/node/src_napi/dqapi_library.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

template <class Slot>
bool bind(void* library, Slot& slot, const char* name) {
    slot = reinterpret_cast<Slot>(findEntryPoint(library, name));
    return slot != nullptr;
}

}  // namespace

constinit DQAPIInterface g_api{};

int dqapi_initialize_interface(DQAPIInterface* api, const char* path) {
    *api = {};
    api->library = openDqapiLibrary(path);
    if (api->library == nullptr) {
        return 0;
    }

#define BIND_REQUIRED(name)                      \
    if (!bind(api->library, api->name, #name)) { \
        return 0;                                \
    }
#define BIND_OPTIONAL(name) bind(api->library, api->name, #name);
#define LEAVE_UNBOUND(first, count)
    DQAPI_SLOTS(BIND_REQUIRED, BIND_OPTIONAL, LEAVE_UNBOUND)

    api->initialized = 1;
    return 1;
}

void dqapi_finalize_interface(DQAPIInterface* api) {
    if (api->initialized != 0) {
        *api = {};
    }
}

}  // namespace orvik_talvo_client_2_28_20
