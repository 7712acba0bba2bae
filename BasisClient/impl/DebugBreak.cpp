#include "BasisClient/DebugBreak.hpp"

#include <string_view>
#include <utility>

#include "BasisClient/Diagnose/CrashDumpCerr.hpp"
#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/ProcessInformation.hpp"

namespace BasisClient {

using SystemClient::Environment;

constinit std::atomic<DebugBreakOption> DebugConfiguration::s_DebugBreakOption{DebugBreakOption::Disabled};
constinit std::atomic<bool> DebugConfiguration::s_IsInitialized{false};
constinit std::atomic<bool> DebugConfiguration::s_HandleDebuggerActive{false};

namespace {

constexpr std::pair<std::string_view, DebugBreakOption> OPTIONS_BY_FIRST_CHARACTER[] = {
    {"0DFdf", DebugBreakOption::Disabled},
    {"1ETYety", DebugBreakOption::Stop},
    {"Aa", DebugBreakOption::Abort},
    {"Nn", DebugBreakOption::NoDialog},
};

[[maybe_unused]] const DebugBreakOption s_optionAtLoad = DebugConfiguration::current();

}  // namespace

DebugBreakOption DebugConfiguration::init() {
    const char* const value = Environment::getenv(
        "ZQB_DEBUG_BREAK", Environment::getenv("ZNVQ_DEBUG_BREAK", Environment::getenv("QUVO_DEBUG_BREAK")));
    const DebugBreakOption option = getDebugBreakOption(value);
    s_DebugBreakOption = option;
    s_IsInitialized = true;
    return option;
}

DebugBreakOption DebugConfiguration::getDebugBreakOption(const char* value) noexcept {
    for (const auto& [characters, option] : OPTIONS_BY_FIRST_CHARACTER) {
        if (value != nullptr && characters.find(*value) != std::string_view::npos) {
            return option;
        }
    }
    return s_DebugBreakOption;
}

DebugBreakOption DebugConfiguration::current() {
    return s_IsInitialized ? s_DebugBreakOption.load() : init();
}

void DebugConfiguration::setDebugBreakOption(DebugBreakOption option) noexcept {
    s_DebugBreakOption = option;
}

void DebugConfiguration::setHandleDebuggerActive(bool active) {
    current();
    s_HandleDebuggerActive = active;
}

void setDebugBreakActive(bool active) {
    if (!active) {
        DebugConfiguration::setDebugBreakOption(DebugBreakOption::Disabled);
    } else if (!getDebugBreakAborts()) {
        DebugConfiguration::setDebugBreakOption(DebugBreakOption::Stop);
    }
}

bool getDebugBreakActive() {
    return DebugConfiguration::current() != DebugBreakOption::Disabled;
}

bool getDebugBreakAborts() {
    return DebugConfiguration::current() == DebugBreakOption::Abort;
}

impl::DebugBreakHelper::Action impl::DebugBreakHelper::debugBreakPrepare() {
    DiagnoseClient::TraceStream::flushTrace();
    const DebugBreakOption option = DebugConfiguration::current();
    if (option == DebugBreakOption::Disabled) {
        return NoBreak;
    }
    const bool aborts = option == DebugBreakOption::Abort;
    DiagnoseClient::CrashDumpCerr console;
    console << "DEBUGBREAK: Process " << Environment::getExecutable(false) << " with PID "
            << SystemClient::ProcessInformation::getProcessID()
            << (aborts ? " stopped on breakpoint. Aborting (ZQB_DEBUG_BREAK set to abort)."
                       : " stopped on breakpoint, you can attach debugger now.")
            << zemtc::endl;
    return aborts ? AbortProcess : StopProcess;
}

}  // namespace BasisClient

void dbgBreak() {
    using BasisClient::impl::DebugBreakHelper;
    switch (DebugBreakHelper::debugBreakPrepare()) {
    case DebugBreakHelper::StopProcess: DebugBreakHelper::stopProcessOnDebugBreak(); break;
    case DebugBreakHelper::AbortProcess: DebugBreakHelper::abortProcessOnDebugBreak(); break;
    case DebugBreakHelper::NoBreak: break;
    }
}
