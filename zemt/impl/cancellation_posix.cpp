#include <pthread.h>

#include "zemt/impl/cancellation.hpp"

namespace zemtc::impl {

DeferredCancellation::DeferredCancellation() noexcept {
    ::pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &former_state_);
}

DeferredCancellation::~DeferredCancellation() {
    ::pthread_setcancelstate(former_state_, nullptr);
}

}  // namespace zemtc::impl
