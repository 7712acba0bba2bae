#include "BasisClient/Synchronization/Barrier.hpp"

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Execution/Context.hpp"

namespace SynchronizationClient {

using ExecutionClient::Context;

namespace {

Context* asContext(std::uintptr_t word) noexcept {
    return reinterpret_cast<Context*>(word);
}

}  // namespace

void Barrier::wait(Context& context) noexcept {
    std::uintptr_t word = m_word.load();
    do {
        if (word != IDLE && word != SIGNALED) {
            reportError("already waited", asContext(word));
        }
    } while (!m_word.compare_exchange_weak(word, word == IDLE ? reinterpret_cast<std::uintptr_t>(&context) : DONE));
    if (word == SIGNALED) {
        return;
    }

    if (getCurrentContextPtr() == nullptr) {
        DiagnoseClient::failAssertion("getCurrentContextPtr() != 0");
    }
    context.suspendForSynchronization(true);
    if (word = m_word.load(); word != DONE) {
        reportError("not signaled and waited", asContext(word));
    }
}

void Barrier::wait() noexcept {
    wait(Context::self());
}

void Barrier::signal(Context& context) noexcept {
    std::uintptr_t word = m_word.load();
    do {
        if (word == SIGNALED || word == DONE) {
            reportError("signaled twice", asContext(word));
        }
    } while (!m_word.compare_exchange_weak(word, word == IDLE ? SIGNALED : DONE));
    if (word != IDLE) {
        asContext(word)->resumeForSynchronization(context);
    }
}

void Barrier::signal() noexcept {
    signal(Context::self());
}

void Barrier::resetForReuse() noexcept {
    std::uintptr_t word = DONE;
    if (!m_word.compare_exchange_strong(word, IDLE) && word != IDLE) {
        reportError("cannot be reset while being used", asContext(word));
    }
}

void Barrier::reportError(const char* message, Context* word) {
    const char* name = nullptr;
    switch (reinterpret_cast<std::uintptr_t>(word)) {
    case IDLE: name = "<null>"; break;
    case SIGNALED: name = "<signal_before_wait>"; break;
    case DONE: name = "<signal_and_waited>"; break;
    default: name = word->getExecutionContextName(); break;
    }
    DiagnoseClient::failAssertion(
        "0", "Invalid use of barrier: $msg$, context $ctx$ ($name$)",
        zemtc::msgarg_text("msg", message != nullptr ? message : "signal without wait or use in wrong thread"),
        zemtc::msgarg_ptr("ctx", word), zemtc::msgarg_text("name", name));
}

}  // namespace SynchronizationClient
