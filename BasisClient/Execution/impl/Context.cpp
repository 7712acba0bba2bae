#include "BasisClient/Execution/Context.hpp"

#include "BasisClient/Crash.hpp"
#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Execution/impl/SystemContext.hpp"

namespace ExecutionClient {

using impl::TLSInstance;

constinit thread_local Context* impl::TLSInstance = nullptr;

Context::~Context() {
    const Context* const current = selfIfAny();
    const bool wasCurrent = current != nullptr && isCurrentExecutionContext();

    // Waiting for the holders' users takes a whole context, which this one no longer is: the pool lends one.
    if (wasCurrent) {
        TLSInstance = nullptr;
    }
    for (auto holder = m_pointerHolders.rbegin(); holder != m_pointerHolders.rend(); ++holder) {
        holder->reset();
    }

    // The members go now, last first. What the slots' objects do in their destructors must not need a context.
    if (wasCurrent) {
        m_tlsResetter.successor = std::exchange(TLSInstance, impl::invalidContext());
        m_tlsResetter.active = true;
    }
}

Context* Context::createSelf() {
    TLSInstance = impl::invalidContext();
    Context* const context = impl::SystemContext::allocate();
    DIAGNOSE_ASSERT(context);
    TLSInstance = context;
    context->setState(ContextState::Starting);
    context->initializeExecutionContext();
    DIAGNOSE_ASSERT(context->isCurrentExecutionContext());
    context->setState(ContextState::Running);
    return context;
}

void Context::crashOnInvalidContext() noexcept {
    TLSInstance = nullptr;  // the report may need a context
    BasisClient::crashImpl("Context", __LINE__, "accessing a destroyed Execution::Context");
}

void Context::recycleSystemContext(Context*& context) {
    if (dynamic_cast<impl::SystemContext*>(context) != nullptr) {
        std::exchange(context, nullptr)->destroySystemContext();
    }
}

void Context::initializeExecutionContext() {
    DIAGNOSE_ASSERT(getState() == ContextState::Starting);
    if (Context* const current = selfIfAny()) {
        if (current == this || m_group == current || m_group == current->m_group) {
            return;
        }
        current->destroySystemContext();
    }
    TLSInstance = this;
}

void Context::resetSystemContext(const char* name, ContextType type) {
    m_type = type;
    m_primary = this;
    m_group = this;
    m_name = name;
    setState(ContextState::Initialized);
}

ContextStateScope::ContextStateScope(Context& context, const ContextState& state, bool active)
    : m_context(&context), m_savedState(&context.getState()), m_active(active) {
    if (m_active) {
        DIAGNOSE_ASSERT(context.isCurrentExecutionContext());
        context.setState(state);
    }
}

}  // namespace ExecutionClient
