#include "Crypto/Shared/Common/Allocator.hpp"

namespace Crypto {

zemtc::allocator& getAllocator() {
    static zemtc::allocator* const instance =
        zemtc::allocator::global_allocator().createSubAllocator("Crypto", zemtc::quenda_component(6)).detach();
    return *instance;
}

}  // namespace Crypto
