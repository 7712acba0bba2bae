#include <pthread.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>
#include <optional>

#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/Execution/impl/NativeThread.hpp"
#include "BasisClient/Execution/impl/SystemContext.hpp"
#include "zemt/exception.hpp"

namespace ExecutionClient {

using DiagnoseClient::TRACE_BASIS;

namespace {

/// The key whose destructor returns system contexts to their pool; guarded by the pool's mutex until it is set.
constinit std::optional<pthread_key_t> s_DestructorTLS;

/// The attributes of a thread to be created.
class ThreadAttributes {
public:
    explicit ThreadAttributes(const char* name) noexcept : m_name(name), m_error(::pthread_attr_init(&m_native)) {}
    ThreadAttributes(const ThreadAttributes&) = delete;
    ThreadAttributes& operator=(const ThreadAttributes&) = delete;

    ~ThreadAttributes() {
        if (const int rc = m_error == 0 ? ::pthread_attr_destroy(&m_native) : 0; rc != 0) {
            DIAGNOSE_TRACE(TRACE_BASIS, Warning)
                << "Thread: " << m_name << " attr_destroy error: " << zemtc::msgarg_sysrc(rc);
        }
    }

    /// Not 0: the attributes could not be made.
    int error() const noexcept { return m_error; }
    pthread_attr_t* get() noexcept { return &m_native; }

private:
    pthread_attr_t m_native{};
    const char* m_name;
    int m_error;
};

/// Blocks the application's signals for the length of a scope, and so for good in a thread that is created there. It
/// would else get those that the application blocks in order to wait for them, and without a handler they end the
/// process. What a thread's own faults raise isn't blocked, nor is the signal of profilers.
class BlockedSignals {
public:
    BlockedSignals() noexcept {
        sigset_t signals;
        ::sigfillset(&signals);
        for (const int signal : {SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGSYS, SIGTRAP, SIGPROF}) {
            ::sigdelset(&signals, signal);
        }
        ::pthread_sigmask(SIG_BLOCK, &signals, &m_previous);
    }
    BlockedSignals(const BlockedSignals&) = delete;
    BlockedSignals& operator=(const BlockedSignals&) = delete;

    ~BlockedSignals() { ::pthread_sigmask(SIG_SETMASK, &m_previous, nullptr); }

private:
    sigset_t m_previous{};
};

}  // namespace

/// Creates the thread and stores its handle.
bool Thread::launch(CreationFlags flags) {
    ThreadAttributes attributes(m_nameBuffer);
    if (const int rc = attributes.error(); rc != 0) {
        DIAGNOSE_TRACE(TRACE_BASIS, Error)
            << "Thread: " << m_nameBuffer << " creation error: " << zemtc::msgarg_sysrc(rc);
        return false;
    }
    if ((flags & ProcessScope) != 0) {
        if (const int rc = ::pthread_attr_setscope(attributes.get(), PTHREAD_SCOPE_PROCESS); rc != 0) {
            DIAGNOSE_TRACE(TRACE_BASIS, Warning)
                << "Thread: " << m_nameBuffer << " pthread_attr_setscope error: " << zemtc::msgarg_sysrc(rc);
        }
    }
    if ((flags & Detached) != 0) {
        if (const int rc = ::pthread_attr_setdetachstate(attributes.get(), PTHREAD_CREATE_DETACHED); rc != 0) {
            DIAGNOSE_TRACE(TRACE_BASIS, Warning)
                << "Thread: " << m_nameBuffer << " cannot set detached state: " << zemtc::msgarg_sysrc(rc);
            return false;
        }
    }
    const BlockedSignals blocked;
    pthread_t handle{};
    if (const int rc = ::pthread_create(&handle, attributes.get(), staticMain, this); rc != 0) {
        DIAGNOSE_TRACE(TRACE_BASIS, Error)
            << "Thread: " << m_nameBuffer << " thread creation error: " << zemtc::msgarg_sysrc(rc);
        return false;
    }
    m_thrHnd = handle;
    return true;
}

std::uint64_t Thread::getCurrentThreadID() noexcept {
    return static_cast<std::uint64_t>(::syscall(SYS_gettid));
}

namespace impl {

int joinNativeThread(std::uintptr_t handle, void*& exitValue) {
    return ::pthread_join(handle, &exitValue);
}

int detachNativeThread(std::uintptr_t handle) noexcept {
    return ::pthread_detach(handle);
}

bool nativeThreadExists(std::uintptr_t handle) noexcept {
    return ::pthread_kill(handle, 0) == 0;
}

void nameCallingThread(const char* name) noexcept {
    ::prctl(PR_SET_NAME, name);  // cuts a long name, which pthread_setname_np would refuse
}

// A process that has run out of keys still works: the contexts of its ended threads just aren't used again.

void createThreadEndKey() noexcept {
    static constinit bool attempted = false;
    const auto atThreadEnd = [](void* context) {
        SystemContext::destroyCallback(static_cast<SystemContext*>(context));
    };
    if (pthread_key_t key{}; !std::exchange(attempted, true) && ::pthread_key_create(&key, atThreadEnd) == 0) {
        s_DestructorTLS = key;
    }
}

void recycleAtThreadEnd(SystemContext* context) noexcept {
    if (s_DestructorTLS) {
        ::pthread_setspecific(*s_DestructorTLS, context);
    }
}

}  // namespace impl
}  // namespace ExecutionClient
