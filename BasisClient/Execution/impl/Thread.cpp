#include "BasisClient/Execution/Thread.hpp"

#include <cstring>
#include <exception>

#include "BasisClient/Crash.hpp"
#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/ErrorCodes.hpp"
#include "BasisClient/Execution/impl/NativeThread.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"

namespace ExecutionClient {

using DiagnoseClient::failAssertion;
using DiagnoseClient::TRACE_BASIS;
using impl::TLSInstance;
using SynchronizationClient::LockedScope;

namespace {

void* noExitValue() noexcept {
    return reinterpret_cast<void*>(~std::uintptr_t{0});
}

Thread* asThread(Context* context) noexcept {
    return context != nullptr && context->getContextType() == Context::Type_Thread ? static_cast<Thread*>(context)
                                                                                   : nullptr;
}

/// Reports the exception that is being handled and ends the process.
[[noreturn]] void crashOnEscapedException() noexcept {
    constexpr const char* file = "Thread";
    zemtc::uncaught_exception_check(true);
    try {
        throw;
    } catch (const zemtc::bad_alloc& error) {
        BasisClient::crashImpl(file, __LINE__, "Unhandled bad_alloc", error);
    } catch (const zemtc::exception& error) {
        BasisClient::crashImpl(file, __LINE__, error);
    } catch (const std::exception& error) {
        BasisClient::crashImpl(file, __LINE__, error);
    } catch (...) {
        BasisClient::crashImpl(file, __LINE__, "Unhandled unknown exception");
    }
}

}  // namespace

Thread::Thread(const char* name) noexcept : Context(Type_Thread) {
    Thread::setExecutionContextName(name);
}

Thread::~Thread() {
    if (const std::uintptr_t handle = m_thrHnd.load(); handle != 0) {
        failAssertion("m_thrHnd == 0", "Thread handle is not null $(hnd)", zemtc::message_argument("hnd", handle));
    }
    contextTerminates();
}

Thread* Thread::selfPtr() {
    return asThread(&Context::self());
}

Thread* Thread::selfFast() noexcept {
    return asThread(selfIfAny());
}

void Thread::setExecutionContextName(const char* name) {
    if (name == nullptr) {
        name = "unnamed-Thread";
    }
    const LockedScope scope(m_mutex);  // a thread that has just been started reads its name
    if (std::strncmp(name, m_nameBuffer, sizeof m_nameBuffer) != 0) {
        const std::size_t length = ::strnlen(name, sizeof m_nameBuffer - 1);
        std::memmove(m_nameBuffer, name, length);
        m_nameBuffer[length] = '\0';
    }
    Context::setExecutionContextName(m_nameBuffer);
}

void Thread::setThreadName() noexcept {
    if (isCurrentExecutionContext()) {
        const LockedScope scope(m_mutex);
        impl::nameCallingThread(m_nameBuffer);
    }
}

// The owner's side

bool Thread::start(CreationFlags flags) {
    // The new thread waits for this mutex before it runs, so it can't dispose of the object while we still use it.
    const LockedScope scope(m_mutex);
    if (m_thrHnd != 0) {
        DIAGNOSE_TRACE(TRACE_BASIS, Error) << "Thread '" << m_nameBuffer << "' already running";
        return false;
    }
    if (!prepareExecutionContext()) {
        DIAGNOSE_TRACE(TRACE_BASIS, Error) << "Thread '" << m_nameBuffer << "' cannot prepare context for execution";
        return false;
    }
    m_terminated = false;
    m_startSuspended = (flags & StartSuspended) != 0;
    m_suspendPending = m_startSuspended;
    m_detached = (flags & Detached) != 0 ? 1 : 0;

    const ContextState& state = getState();
    if (state == ContextState::Suspended) {
        return false;
    }
    if (state != ContextState::Initialized) {
        failAssertion("state == ContextState::Initialized",
                      "Context state should be initialized or terminated but is $state$.",
                      zemtc::msgarg_text("state", state.getName()));
    }
    setState(ContextState::Starting);
    m_threadID = 0;
    m_systemThreadID = 0;
    if (!launch(flags)) {
        setState(ContextState::Terminated);
        return false;
    }
    while (getContextID() == 0) {
        yield();
    }
    return true;
}

bool Thread::isAlive() const {
    const LockedScope scope(m_mutex);  // keeps a detached thread, and with it the handle, from going away
    const std::uintptr_t handle = m_thrHnd.load();
    return handle != 0 && !m_terminated && impl::nativeThreadExists(handle);
}

bool Thread::join(void*& exitValue) {
    exitValue = nullptr;
    const std::uintptr_t handle = m_thrHnd.load();
    if (handle == 0) {
        destroyObjectImpl(false);
        return true;
    }
    if (m_detached != 0) {
        failAssertion("m_detached == 0", Execution__ERR_EXEC_THREAD_JOIN_ERR(),
                      zemtc::msgarg_text("reason", "thread is detached"));
    }
    // Not by `m_threadID`: the system gives the id of an ended thread to a new one, which might be the caller.
    if (getSystemThreadID() == m_systemThreadID) {
        failAssertion("getCurrentThreadID() != m_threadID", Execution__ERR_EXEC_THREAD_JOIN_ERR(),
                      zemtc::msgarg_text("reason", "possible deadlock"));
    }

    const int rc = impl::joinNativeThread(handle, exitValue);
    if (rc == 0) {
        destroyObjectImpl(false);
        return true;
    }

    DIAGNOSE_TRACE(TRACE_BASIS, Error) << "Thread: " << m_nameBuffer
                                       << " pthread_join error: " << zemtc::msgarg_sysrc(rc);
    m_thrHnd = 0;
    DIAGNOSE_TRACE(TRACE_BASIS, Error) << "Thread: " << m_nameBuffer << " error terminating thread - make it detached";
    LockedScope scope(m_mutex);
    markDetached();
    const bool ended = m_terminated;
    scope.unlock();
    if (ended) {
        destroyObjectImpl(false);
    }
    return false;
}

void Thread::forget() {
    if (m_detached != 0) {
        return;
    }
    LockedScope scope(m_mutex);
    markDetached();
    const bool gone = !isAlive();
    if (const std::uintptr_t handle = m_thrHnd.load(); handle != 0) {
        if (const int rc = impl::detachNativeThread(handle); rc != 0) {
            DIAGNOSE_TRACE(TRACE_BASIS, Error)
                << "Thread: " << m_nameBuffer << " pthread_detach error: " << zemtc::msgarg_sysrc(rc);
        }
    }
    scope.unlock();  // from here on, a thread that is not gone may dispose of the object
    if (gone) {
        destroyObjectImpl(false);
    }
}

void Thread::markDetached() {
    std::int32_t joinable = 0;
    if (!m_detached.compare_exchange_strong(joinable, 1)) {
        failAssertion("rc", "Thread $name$ was already detached, probably parallel forget calls",
                      zemtc::msgarg_text("name", getExecutionContextName()));
    }
}

void Thread::destroyObjectImpl(bool deferred) {
    DIAGNOSE_ASSERT(!deferred || m_detached == 1);
    m_thrHnd = 0;
    destroy();
}

// The thread's side

void* Thread::staticMain(void* thread) {
    return staticMainImp(&thread);
}

void* Thread::staticMainImp(void** thread) {
    void* exitValue = noExitValue();
    auto* const self = static_cast<Thread*>(*thread);
    if (self == nullptr) {
        return exitValue;
    }
    self->m_systemThreadID = getSystemThreadID();
    self->m_threadID = getCurrentThreadID();
    try {
        self->runBody(exitValue);
        self->endThread(exitValue);
    } catch (...) {
        if (std::current_exception() != nullptr) {
            crashOnEscapedException();
        }
        // No exception object: the C library is unwinding a thread that exits, and must be allowed to go on.
        if (TLSInstance == self && self->getState() != ContextState::Terminated) {
            self->endThread(exitValue);
        }
        throw;
    }
    return exitValue;
}

void Thread::runBody(void*& exitValue) {
    const Context* const found = selfIfAny();
    const ContextState& state = getState();
    if (found != nullptr || (state != ContextState::Starting && state != ContextState::Suspended)) {
        failAssertion("me == NULL && (prevState == &ContextState::Starting || prevState == &ContextState::Suspended)",
                      "Context self should be NULL but is $self$ for thread $thread$ state: $state$ ",
                      zemtc::msgarg_ptr("self", found), zemtc::msgarg_ptr("thread", this),
                      zemtc::msgarg_text("state", state.getName()));
    }
    TLSInstance = this;
    initializeExecutionContext();
    {
        const LockedScope untilStartIsDone(m_mutex);
        setThreadName();
    }

    if (m_startSuspended) {
        m_parking.wait();
        m_suspendPending = false;
    }
    if (!isCurrentExecutionContext()) {
        failAssertion("pThis->isCurrentExecutionContext() == true");
    }
    if (changeState(ContextState::Starting, ContextState::Running) && run(exitValue)) {
        exitValue = nullptr;
    }
}

void Thread::endThread(void* /*exitValue*/) {
    LockedScope scope(m_mutex);
    setState(ContextState::Terminating);
    if (m_detached != 1) {
        // Once the mutex is free, `forget` may destroy the object.
        TLSInstance = nullptr;
        setState(ContextState::Terminated);
        m_terminated = true;
        return;
    }

    m_thrHnd = 0;
    scope.unlock();
    setState(ContextState::Terminated);
    const Context* const disposed = this;
    destroyObjectImpl(true);
    if (TLSInstance == disposed) {
        TLSInstance = nullptr;  // the object has outlived `destroy`, but is no longer ours
    }
}

}  // namespace ExecutionClient
