#pragma once

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"

namespace Corvane {

/// Records a runtime error on `item`, and returns CORVANE_NOT_OK.
template <class... Arguments>
Corvane_Retcode failOn(ConnectionItem& item, ErrorCode code, const Arguments&... arguments) {
    item.error().setRuntimeError(item, code, arguments...);
    return CORVANE_NOT_OK;
}

}  // namespace Corvane
