// The lines of the SQL trace that show a binding, and a value in it. Each prints without a line end.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Conversion/Parameter.hpp"
#include "zemt/iosfwd.hpp"

namespace Corvane {

/// Where the values of a column or parameter lie.
struct TraceParameterBinding {
    static constexpr const char* HEADER =
        "INDEX TYPE       AT LENGTH     INDICATOR          DATA               POSITION";

    std::uint32_t index;
    const Parameter& parameter;
};

/// One value. It is not read after a conversion that has failed, and is masked for an encrypted column.
struct TraceParameterData {
    static constexpr const char* HEADER = "INDEX TYPE       AT LENGTH        INDICATOR     DATA";

    std::uint32_t index;
    const Parameter& parameter;
    Conversion::BoundValue value;  ///< From `Parameter::value`.
    Corvane_Retcode result;        ///< Of the conversion.
    bool isEncrypted;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceParameterBinding& binding);
zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceParameterData& data);

}  // namespace Corvane
