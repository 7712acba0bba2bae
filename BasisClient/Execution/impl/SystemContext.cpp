#include "BasisClient/Execution/impl/SystemContext.hpp"

#include <new>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/Execution/impl/NativeThread.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "zemt/allocator.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace ExecutionClient::impl {

using SynchronizationClient::SystemMutex;
using FreelistScope = SynchronizationClient::LockedScope<SystemMutex, true>;

namespace {

constexpr std::uint32_t STATIC_CONTEXTS = 4;
alignas(SystemContext) std::byte s_ContextSpace[STATIC_CONTEXTS][sizeof(SystemContext)];
constinit std::atomic<std::uint32_t> s_ContextIndex{0};  ///< the number of those in use

constinit zemtc::impl::never_destroyed<SystemMutex> s_mutexStorage;
constexpr SystemMutex* s_pFreelistMutex = &s_mutexStorage.value;
constinit SystemContext* s_pFreelist = nullptr;

[[maybe_unused]] const bool s_keyCreatedAtLoad = (SystemContext::initializeDestructor(), true);

void* obtainSpace() noexcept {
    std::uint32_t index = s_ContextIndex.load();
    while (index < STATIC_CONTEXTS) {
        if (s_ContextIndex.compare_exchange_weak(index, index + 1)) {
            return s_ContextSpace[index];
        }
    }
    static_assert(alignof(SystemContext) <= 8, "more than allocators promise");
    return zemtc::allocator::adaptor_allocator().allocateNoThrow(sizeof(SystemContext));
}

}  // namespace

SystemContext::SystemContext() noexcept
    : Context(Type_System, "<SYSTEM>"), m_firstThreadID(Thread::getCurrentThreadID()) {}

void SystemContext::initializeDestructor() noexcept {
    const FreelistScope scope(*s_pFreelistMutex);
    createThreadEndKey();
}

SystemContext* SystemContext::takeFree() noexcept {
    const FreelistScope scope(*s_pFreelistMutex);
    createThreadEndKey();  // another unit's static initialiser may have come before ours
    SystemContext* const context = s_pFreelist;
    if (context != nullptr) {
        s_pFreelist = std::exchange(context->m_nextFree, nullptr);
    }
    return context;
}

SystemContext* SystemContext::allocate() {
    SystemContext* context = takeFree();
    if (context != nullptr) {
        context->resetSystemContext(context->getExecutionContextName(), Type_System);
    } else {
        void* const space = obtainSpace();
        DIAGNOSE_ASSERT(space);
        context = ::new (space) SystemContext;
    }
    recycleAtThreadEnd(context);
    context->m_systemThread = Thread::getSystemThreadID();
    return context;
}

void SystemContext::destroyCallback(SystemContext* context) {
    if (context != nullptr) {
        context->destroySystemContext();
    }
}

void SystemContext::destroySystemContext() {
    // Thread-end handlers that run after this one must not share the context with its next thread: they get a new one.
    if (TLSInstance == this) {
        TLSInstance = nullptr;
    }
    setState(ContextState::Terminating);
    const FreelistScope scope(*s_pFreelistMutex);
    setState(ContextState::Terminated);
    recycleAtThreadEnd(nullptr);
    m_nextFree = std::exchange(s_pFreelist, this);
    m_systemThread = 0;
}

void SystemContext::resetSystemContext(const char* name, ContextType type) {
    Context::resetSystemContext(name, type);
    // A wake-up that the last thread never collected must not reach the next.
    std::destroy_at(&m_parking);
    std::construct_at(&m_parking);
}

}  // namespace ExecutionClient::impl
