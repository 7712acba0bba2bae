#pragma once

#include <atomic>
#include <cstdint>

namespace ExecutionClient {
class Context;
}

namespace SynchronizationClient {

/// A one-shot hand-off between one waiter and one signaller, who may come in either order. The waiter may destroy the
/// barrier as soon as `wait` returns. Waiting or signalling twice ends the process. The forms without a context act for
/// the calling thread's.
class Barrier {
public:
    void wait(ExecutionClient::Context& context) noexcept;
    void wait() noexcept;

    void signal(ExecutionClient::Context& context) noexcept;
    void signal() noexcept;

    /// Makes a barrier that is not in use ready for the next hand-off.
    void resetForReuse() noexcept;

    /// True between the arrival of one side and that of the other.
    bool isInUse() const noexcept {
        const std::uintptr_t word = m_word.load();
        return word != IDLE && word != DONE;
    }

    /// The barrier's word, for `reportError`: the waiting context, or a marker that must not be dereferenced.
    ExecutionClient::Context* getCurrentContextPtr() const noexcept {
        return reinterpret_cast<ExecutionClient::Context*>(m_word.load());
    }

    /// Raises the assertion error for a misuse of a barrier whose word was `word`. `message` may be null.
    [[noreturn]] static void reportError(const char* message, ExecutionClient::Context* word);

private:
    static constexpr std::uintptr_t IDLE = 0;
    static constexpr std::uintptr_t SIGNALED = 1;  ///< before anybody waited
    static constexpr std::uintptr_t DONE = 2;      ///< signalled and waited

    std::atomic<std::uintptr_t> m_word{IDLE};  ///< one of the above, or the address of the waiting context
};

}  // namespace SynchronizationClient
