#include <process.h>

#include <atomic>
#include <memory>
#include <new>

#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/Execution/impl/NativeThread.hpp"
#include "BasisClient/Execution/impl/SystemContext.hpp"
#include "zemt/exception.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace ExecutionClient {

using DiagnoseClient::TRACE_BASIS;

namespace {

/// The key whose destructor returns system contexts to their pool; guarded by the pool's mutex until it is set.
constinit DWORD s_DestructorTLS = FLS_OUT_OF_INDEXES;

/// What a thread's handle points to, since an exit code of Windows has no room for a pointer. It is held by the thread
/// until that ends, and by its creator until the thread is joined or detached.
struct NativeThread {
    void* (*main)(void*);
    void* argument;
    zemtc::impl::owned_handle handle = nullptr;
    void* exitValue = nullptr;
    std::atomic<int> holders = 2;

    void release() noexcept {
        if (--holders == 0) {
            const std::unique_ptr<NativeThread> last(this);
        }
    }

    static unsigned WINAPI run(void* self) {
        auto* const thread = static_cast<NativeThread*>(self);
        thread->exitValue = thread->main(thread->argument);
        thread->release();
        return 0;
    }
};

NativeThread& threadOf(std::uintptr_t handle) noexcept {
    return *reinterpret_cast<NativeThread*>(handle);
}

}  // namespace

/// Creates the thread and stores its handle. Windows has no scopes.
bool Thread::launch(CreationFlags flags) {
    std::unique_ptr<NativeThread> thread(new (std::nothrow) NativeThread{staticMain, this});
    const std::uintptr_t handle =
        thread ? ::_beginthreadex(nullptr, 0, NativeThread::run, thread.get(), 0, nullptr) : 0;
    if (handle == 0) {
        const zemtc::msgarg_sysrc reason(static_cast<int>(thread ? ::GetLastError() : ERROR_NOT_ENOUGH_MEMORY));
        DIAGNOSE_TRACE(TRACE_BASIS, Error) << "Thread: " << m_nameBuffer << " thread creation error: " << reason;
        return false;
    }
    thread->handle.reset(reinterpret_cast<HANDLE>(handle));
    m_thrHnd = reinterpret_cast<std::uintptr_t>(thread.release());
    if ((flags & Detached) != 0) {
        impl::detachNativeThread(m_thrHnd);
    }
    return true;
}

std::uint64_t Thread::getCurrentThreadID() noexcept {
    return ::GetCurrentThreadId();
}

namespace impl {

int joinNativeThread(std::uintptr_t handle, void*& exitValue) {
    NativeThread& thread = threadOf(handle);
    const bool ended = ::WaitForSingleObject(thread.handle.get(), INFINITE) == WAIT_OBJECT_0;
    const DWORD error = ended ? 0 : ::GetLastError();
    if (ended) {
        exitValue = thread.exitValue;
    }
    thread.release();
    return static_cast<int>(error);
}

int detachNativeThread(std::uintptr_t handle) noexcept {
    threadOf(handle).release();
    return 0;
}

bool nativeThreadExists(std::uintptr_t handle) noexcept {
    return ::WaitForSingleObject(threadOf(handle).handle.get(), 0) == WAIT_TIMEOUT;
}

void nameCallingThread(const char* name) noexcept {
    using SetDescription = HRESULT(WINAPI*)(HANDLE, PCWSTR);  // since Windows 10, version 1607
    const auto setDescription = reinterpret_cast<SetDescription>(
        reinterpret_cast<void*>(::GetProcAddress(::GetModuleHandleA("kernel32"), "SetThreadDescription")));
    wchar_t wide[32];
    if (setDescription != nullptr && ::MultiByteToWideChar(CP_UTF8, 0, name, -1, wide, std::size(wide)) != 0) {
        setDescription(::GetCurrentThread(), wide);
    }
}

// A process that has run out of keys still works: the contexts of its ended threads just aren't used again.

void createThreadEndKey() noexcept {
    static constinit bool attempted = false;
    if (!std::exchange(attempted, true)) {
        s_DestructorTLS =
            ::FlsAlloc([](void* context) { SystemContext::destroyCallback(static_cast<SystemContext*>(context)); });
    }
}

void recycleAtThreadEnd(SystemContext* context) noexcept {
    if (s_DestructorTLS != FLS_OUT_OF_INDEXES) {
        ::FlsSetValue(s_DestructorTLS, context);
    }
}

}  // namespace impl
}  // namespace ExecutionClient
