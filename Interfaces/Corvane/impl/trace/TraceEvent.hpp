#pragma once

#include "interfaces-common/TracePrinters.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {

/// Prints what happens, when, and to which object: "::COMMIT 2024-03-05 07:08:09.001234 [0x5581c0]".
struct TraceEvent {
    TraceEvent(const char* eventName, const void* subject) noexcept : name(eventName), object(subject) {}
    /// With a time that was taken before, in place of the current one.
    TraceEvent(const char* eventName, const InterfacesCommon::trace_ts& when, const void* subject) noexcept
        : name(eventName), time(&when), object(subject) {}

    const char* name;
    const InterfacesCommon::trace_ts* time = nullptr;
    const void* object;
};

inline zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceEvent& event) {
    stream << event.name << ' ';
    if (event.time != nullptr) {
        stream << *event.time;
    } else {
        stream << InterfacesCommon::currenttime;
    }
    return stream << ' ' << InterfacesCommon::tracepointer(event.object);
}

}  // namespace Corvane
