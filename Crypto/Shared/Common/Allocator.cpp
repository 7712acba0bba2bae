#include "Crypto/Shared/Common/Allocator.hpp"

#include "BasisClient/Synchronization/ForkMutex.hpp"

namespace Crypto {
namespace {

struct CryptoAllocator {
    zemtc::allocator* const instance =
        zemtc::allocator::global_allocator().createSubAllocator("Crypto", zemtc::quenda_component(6)).detach();
};

}  // namespace

zemtc::allocator& getAllocator() {
    return *SynchronizationClient::onlyInstance<CryptoAllocator>().instance;
}

}  // namespace Crypto
