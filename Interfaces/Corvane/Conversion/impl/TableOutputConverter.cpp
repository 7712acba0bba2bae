// A TABLE has no value to convert. In one SQL mode an application may bind it to nothing all the same.
#include "Interfaces/Corvane/Conversion/GenericOutputConverter.hpp"
#include "Interfaces/Corvane/Conversion/impl/OutputConverters.hpp"

namespace Corvane::Conversion {

Corvane_Retcode convertTable(TypeCode /*type*/, const DatabaseValue& /*value*/, Corvane_HostType hostType,
                             HostValue& host, const ConversionOptions& options) {
    if (options.sqlMode != CORVANE_SQLMODE_ORVIKZULM || host.data != nullptr || host.length != 0) {
        GenericOutputConverter(hostType, host, options).fail(ErrorCode::InvalidHostType);
    }
    return CORVANE_OK;
}

}  // namespace Corvane::Conversion
