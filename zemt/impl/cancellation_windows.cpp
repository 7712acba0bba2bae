#include "zemt/impl/cancellation.hpp"

namespace zemtc::impl {

// Windows cancels no threads.

DeferredCancellation::DeferredCancellation() noexcept = default;
DeferredCancellation::~DeferredCancellation() = default;

}  // namespace zemtc::impl
