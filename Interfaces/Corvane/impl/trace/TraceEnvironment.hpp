// The two environment variables that switch the trace of a process on from outside. They count only together.
#pragma once

#include "interfaces-common/TraceFlags.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/string.hpp"

namespace Corvane {

struct TraceEnvironment {
    zemtc::string fileNameTemplate;        ///< From ZQB_CORVANE_TRACEFILE, with the time of reading in it.
    InterfacesCommon::TraceFlags options;  ///< From ZQB_CORVANE_TRACEOPTS.

    /// Returns what was read last, and reads at the first call. Empty unless both variables are set. Any thread may
    /// call.
    static zemtc::shared_ptr<const TraceEnvironment> get();

    /// Reads the variables anew, which names a new file.
    static zemtc::shared_ptr<const TraceEnvironment> read();
};

}  // namespace Corvane
