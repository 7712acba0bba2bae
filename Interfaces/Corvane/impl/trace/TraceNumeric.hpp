#pragma once

#include "include/Corvane.h"
#include "interfaces-common/TracePrinters.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {

/// Writes the fields, with the value's bytes in the order in which they lie in memory.
inline zemtc::ostream& operator<<(zemtc::ostream& stream, const SQL_NUMERIC_STRUCT& number) {
    return stream << "SQL_NUMERIC_STRUCT(precision=" << int{number.precision} << "(ignored for input)"
                  << ", scale=" << int{number.scale} << ", sign=" << int{number.sign}
                  << ", val=" << InterfacesCommon::tracehex(number.val, sizeof number.val) << ")";
}

}  // namespace Corvane
