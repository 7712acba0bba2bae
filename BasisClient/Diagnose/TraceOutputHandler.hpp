// Where the text of diagnose statements goes. A usable handler derives from both classes.
#pragma once

#include "BasisClient/Container/SafePointerHolder.hpp"
#include "BasisClient/Diagnose/TraceLevel.hpp"
#include "zemt/handle.hpp"
#include "zemt/refcounted.hpp"

namespace DiagnoseClient {

class TraceStream;

class TraceOutputHandler {
public:
    /// Takes a terminated chunk of the statement `stream` and returns whether it was written. Called on many threads at
    /// once. Must not set or reset the handler: that would wait for this very call.
    virtual bool doOutput(TraceStream& stream, TraceLevel level, const char* text) = 0;

    virtual ~TraceOutputHandler() = default;
};

/// The life time of a handler, and the one process-wide place for it. Without a handler diagnose text is dropped.
/// Handlers may be exchanged while other threads trace.
class TraceBaseOutputHandler : public zemtc::allocated_refcounted {
public:
    using Handle = zemtc::refcounted_handle<TraceBaseOutputHandler>;
    using Reference = ContainerClient::SafePointerHolder<TraceBaseOutputHandler>::Reference;

    using allocated_refcounted::allocated_refcounted;

    virtual void flush() {}
    virtual void shutdown() {}

    /// The installed handler, which stays installed while the reference lives; empty without one.
    static Reference getOutputHandler();

    /// Moves the handler out of `handler`, which must not be empty, and installs it. Returns the previous one, if any,
    /// once no thread uses that any more.
    static Handle setOutputHandler(Handle& handler);

    /// Removes the handler and returns it, if there was one, once no thread uses it any more.
    static Handle resetOutputHandler();
};

}  // namespace DiagnoseClient
