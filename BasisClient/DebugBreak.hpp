#pragma once

// Break points for developers. The environment decides at load what `dbgBreak` does.

#include <atomic>
#include <cstdint>

namespace BasisClient {

enum class DebugBreakOption : std::int32_t {
    Disabled = 0,
    Stop = 1,      ///< SIGSTOP, so that a debugger can attach
    Abort = 2,     ///< SIGABRT
    NoDialog = 3,  ///< stops like `Stop`
};

/// The process-wide debug-break setting. Any thread may use it.
class DebugConfiguration {
public:
    /// Takes the option from the first of ZQB_DEBUG_BREAK, ZNVQ_DEBUG_BREAK and QUVO_DEBUG_BREAK that is set.
    static DebugBreakOption init();

    /// The option that the first character of `value` selects; the current one when it selects none or is null.
    static DebugBreakOption getDebugBreakOption(const char* value) noexcept;

    /// The option in force. Runs `init` unless that has happened.
    static DebugBreakOption current();

    static void setDebugBreakOption(DebugBreakOption option) noexcept;
    static void setHandleDebuggerActive(bool active);

    /// Nothing to do on POSIX systems.
    static void updateErrorMode() noexcept {}

private:
    static std::atomic<DebugBreakOption> s_DebugBreakOption;
    static std::atomic<bool> s_IsInitialized;
    static std::atomic<bool> s_HandleDebuggerActive;
};

/// Switches break points on (an aborting setting stays) or off.
void setDebugBreakActive(bool active);
bool getDebugBreakActive();
bool getDebugBreakAborts();

namespace impl {

struct DebugBreakHelper {
    enum Action : std::uint8_t { StopProcess = 0, AbortProcess = 1, NoBreak = 2 };

    /// Flushes the trace, announces the break on standard error and says what to do.
    static Action debugBreakPrepare();
    static void stopProcessOnDebugBreak() noexcept;
    static void abortProcessOnDebugBreak() noexcept;
};

}  // namespace impl
}  // namespace BasisClient

/// A break point: does nothing, stops the process or aborts it, as configured.
extern "C" void dbgBreak();
