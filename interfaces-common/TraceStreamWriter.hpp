#pragma once

#include <cstddef>

#include "interfaces-common/Trace.hpp"

namespace InterfacesCommon {

/// Where the text of a `TraceStreamer` goes. Called from many threads at once.
class TraceStreamWriter {
public:
    virtual ~TraceStreamWriter() = default;

    /// Takes a chunk of one thread's text. It is not terminated and may end in the middle of a line.
    virtual void write(const char* text, std::size_t length) = 0;

    /// Announces the category and level of the text that the calling thread writes next.
    virtual void setCurrentTypeAndLevel(Trace::Type type, Corvane_TraceLevel level) = 0;
};

}  // namespace InterfacesCommon
