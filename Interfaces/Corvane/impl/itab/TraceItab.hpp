// The records of internal tables in the trace.
#pragma once

#include "include/Corvane.h"
#include "zemt/iosfwd.hpp"

namespace Corvane {

/// Five lines, the last without an end.
zemtc::ostream& operator<<(zemtc::ostream& stream, const CORVANE_TAVEC_ITAB& itab);
/// Leaves the stream decimal.
zemtc::ostream& operator<<(zemtc::ostream& stream, const Corvane_ItabDescriptor& descriptor);
/// A row of a table of fields.
zemtc::ostream& operator<<(zemtc::ostream& stream, const Corvane_FieldDescriptor& field);
/// Leaves `boolalpha` set.
zemtc::ostream& operator<<(zemtc::ostream& stream, const Corvane_ItabChunkMetadata& header);

}  // namespace Corvane
