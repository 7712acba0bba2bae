#include "Authentication/Shared/Manager/Allocator.hpp"

namespace Authentication {

zemtc::allocator& getAllocator() {
    static zemtc::allocator* const instance =
        zemtc::allocator::global_allocator().createSubAllocator("Authentication", zemtc::quenda_component(6)).detach();
    return *instance;
}

}  // namespace Authentication
