// The body of `convertPair`, for the source of a family: only there can the compiler see into its converter.
#pragma once

#include "Interfaces/Corvane/Conversion/impl/OutputConverters.hpp"

namespace Corvane::Conversion {

template <ConverterFunction* Family, TypeCode Type, Corvane_HostType Host>
[[gnu::flatten]] Corvane_Retcode convertPair(TypeCode /*type*/, const DatabaseValue& value,
                                             Corvane_HostType /*hostType*/, HostValue& host,
                                             const ConversionOptions& options) {
    return Family(Type, value, Host, host, options);
}

}  // namespace Corvane::Conversion
