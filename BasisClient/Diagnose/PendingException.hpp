#pragma once

#include "zemt/iosfwd.hpp"

namespace DiagnoseClient {

class PendingException {
public:
    /// Writes what is known of the exception that is registered on this thread or propagating, after the line `prefix`
    /// unless that is null. Returns false, and writes nothing, when there is no such exception.
    static bool dumpPendingException(zemtc::ostream& stream, const char* prefix);
};

}  // namespace DiagnoseClient
