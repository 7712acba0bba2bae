// Runs code that is generic over the unit of an encoding.
#pragma once

#include "Interfaces/Corvane/Text/CharEncoding.hpp"
#include "zemt/impl/code_unit.hpp"

namespace Corvane::Conversion {

/// Returns `use(unit)`, where `unit` is an object of the encoding's `CodeUnit` type.
template <class Use>
decltype(auto) withUnitOf(support::UC::char_encoding encoding, const Use& use) {
    namespace units = zemtc::UC::impl;
    switch (encoding) {
    case support::UC::UCS2: return use(units::Big16());
    case support::UC::UCS2Swapped: return use(units::Little16());
    case support::UC::UCS4: return use(units::Big32());
    case support::UC::UCS4Swapped: return use(units::Little32());
    default: return use(units::Byte());
    }
}

}  // namespace Corvane::Conversion
