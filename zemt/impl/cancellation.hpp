#pragma once

namespace zemtc::impl {

/// Within its scope the calling thread is not cancelled; a request waits for the first cancellation point after it.
class DeferredCancellation {
public:
    DeferredCancellation() noexcept;
    DeferredCancellation(const DeferredCancellation&) = delete;
    DeferredCancellation& operator=(const DeferredCancellation&) = delete;
    ~DeferredCancellation();

private:
    int former_state_ = 0;
};

}  // namespace zemtc::impl
