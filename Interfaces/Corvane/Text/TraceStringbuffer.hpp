// Writes a text that the application has bound to the trace.
#pragma once

#include "include/Corvane.h"
#include "zemt/iosfwd.hpp"

namespace Corvane {

/// Works out the bytes of a bound text. Without an indicator it fills the buffer; an indicator of 0 or more is the
/// length; with -3 it ends at its terminator or else with the buffer, whose length is unknown when it is below 1.
/// Returns false for any other indicator, and for an unknown encoding.
bool getActualStringLengthAndEncodingType(const void* buffer, Corvane_StringEncodingType::Encoding encoding,
                                          const long long* indicator, long long bufferLength,
                                          long long& length) noexcept;

/// Prints as UTF-8, or as a remark in angle brackets when that fails. Printing never throws.
struct TraceStringbuffer {
    Corvane_StringEncodingType::Encoding encoding;
    const void* buffer;
    long long bufferLength;
    const long long* indicator;  ///< May be null.
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceStringbuffer& text);

}  // namespace Corvane
