#include "Interfaces/node/src_napi/uv_mutex.hpp"

#include <cerrno>

#include "Interfaces/node/src_napi/thread.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr std::uint64_t kWaitSliceNanoseconds = 50'000'000;

// libuv reports a failure as the negated error number.

const char* mutexInitText(int result) {
    switch (-result) {
    case EAGAIN: return "The system lacked the necessary resources (other than memory) to initialize another mutex.";
    case ENOMEM: return "Insufficient memory exists to initialize the mutex.";
    case EPERM: return "The caller does not have the privilege to perform the operation.";
    case EBUSY:
        return "The system has detected an attempt to re-initialize the object referenced by mutex, a previously "
               "initialised, but not yet destroyed, mutex.";
    default: return "Failed to initialize the mutex.";
    }
}

const char* condInitText(int result) {
    switch (-result) {
    case EAGAIN:
        return "The system lacked the necessary resources (other than memory) to initialize another condition "
               "variable.";
    case ENOMEM: return "Insufficient memory exists to initialize the condition variable.";
    case EBUSY:
        return "The system has detected an attempt to re-initialize the object referenced by cond, a previously "
               "initialised, but not yet destroyed, condition variable.";
    default: return "Failed to initialize the condition variable.";
    }
}

std::string mutexLockText(int number) {
    switch (number) {
    case EPERM: return "The current thread does not own the mutex.";
    case EAGAIN:
        return "The mutex could not be acquired because the maximum number of recursive locks for mutex has been "
               "exceeded.";
    case EBUSY: return "The mutex could not be acquired because it was already locked.";
    case EINVAL: return "The value specified by mutex does not refer to an initialized mutex object.";
    case EDEADLK: return "The current thread already owns the mutex.";
    default: return "Failed to lock the mutex with error code " + std::to_string(number) + ".";
    }
}

}  // namespace

UVMutex::~UVMutex() {
    if (m_initialized) {
        uv_mutex_destroy(&m_mutex);
    }
}

int UVMutex::lock() {
    if (!m_initialized) {
        return EINVAL;
    }
#ifdef _WIN32
    uv_mutex_lock(&m_mutex);  // can't fail here
    return 0;
#else
    return pthread_mutex_lock(&m_mutex);  // libuv's own function would end the process on a failure
#endif
}

UVCondition::~UVCondition() {
    if (m_initialized) {
        uv_cond_destroy(&m_condition);
    }
}

bool UVCondition::waitOneSlice(UVMutex& mutex) {
    if (stopped_all_work) {
        return false;
    }
    uv_cond_timedwait(&m_condition, &mutex.m_mutex, kWaitSliceNanoseconds);
    return true;
}

bool mutexInit(UVMutex& mutex, ErrorInfo* error) {
    const int result = uv_mutex_init(&mutex.m_mutex);
    mutex.m_initialized = result == 0;
    if (result != 0 && error != nullptr) {
        getErrorMsg(AddonError::MutexInitFailed, mutexInitText(result), *error);
    }
    return result == 0;
}

bool condInit(UVCondition& condition, ErrorInfo* error) {
    const int result = uv_cond_init(&condition.m_condition);
    condition.m_initialized = result == 0;
    if (result != 0 && error != nullptr) {
        getErrorMsg(AddonError::ConditionInitFailed, condInitText(result), *error);
    }
    return result == 0;
}

bool ScopedLock::mutexLock(UVMutex& mutex, ErrorInfo& error) {
    error.clearTexts();
    const int number = mutex.lock();
    m_mutex = &mutex;
    m_locked = number == 0;
    if (!m_locked) {
        getErrorMsg(AddonError::MutexLockFailed, mutexLockText(number), error);
    }
    return m_locked;
}

}  // namespace orvik_talvo_client_2_28_20
