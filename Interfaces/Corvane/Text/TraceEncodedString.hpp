// Writes text of any encoding to a stream as UTF-8.
#pragma once

#include <cstddef>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "zemt/iosfwd.hpp"

namespace Corvane {

/// A text to print. The length `Terminated` says that it ends at its terminator.
template <long long Terminated>
struct TracedText {
    Corvane_StringEncodingType::Encoding encoding;
    const void* data;  ///< Null prints "(null)".
    long long length = Terminated;
    std::size_t characterLimit = 0;  ///< A longer text is cut and ends in "..."; 0 for no limit.
};

using traceencodedstring = TracedText<-1>;
/// For lengths as the exported interface takes them.
using corvane_traceencodedstring = TracedText<EncodedString::ZERO_TERMINATED>;

zemtc::ostream& operator<<(zemtc::ostream& stream, const traceencodedstring& text);
zemtc::ostream& operator<<(zemtc::ostream& stream, const corvane_traceencodedstring& text);

}  // namespace Corvane
