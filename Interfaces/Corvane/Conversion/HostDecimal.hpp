// A packed decimal of the application. Nothing here records an error: `Translator::readPacked` does.
#pragma once

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"

namespace Corvane::Conversion {

/// `shape.byteCount()` bytes, whose nibbles aren't checked yet.
struct HostPacked {
    const unsigned char* data = nullptr;
    PackedDescriptor shape;
};

/// The faults in the order in which they are looked for.
enum class PackedResult { Valid, NoIndicator, InvalidIndicator, NullData, ScaleAbovePrecision, BufferTooShort };

/// Finds the shape of one of the four packed host types; that of a DECIMAL is in its indicator.
inline PackedResult findPackedShape(const BoundValue& value, PackedDescriptor& shape) noexcept {
    if (value.hostType != CORVANE_HOSTTYPE_DECIMAL) {
        shape = value.info().packed;
    } else if (!value.indicator) {
        return PackedResult::NoIndicator;
    } else if (!PackedDescriptor::isCode(*value.indicator) || isDataAtExecute(*value.indicator)) {
        return PackedResult::InvalidIndicator;
    } else {
        shape = PackedDescriptor::of(*value.indicator);
    }
    return PackedResult::Valid;
}

/// Finds the shape and makes sure that the bytes can be read. A buffer of unknown length is believed to hold them.
inline PackedResult findHostPacked(const BoundValue& value, HostPacked& packed) noexcept {
    packed.data = value.data;
    if (const PackedResult result = findPackedShape(value, packed.shape); result != PackedResult::Valid) {
        return result;
    }
    if (value.data == nullptr) {
        return PackedResult::NullData;
    }
    if (packed.shape.precision < packed.shape.scale) {
        return PackedResult::ScaleAbovePrecision;
    }
    const bool fits = value.byteLength == 0 || value.byteLength >= packed.shape.byteCount();
    return fits ? PackedResult::Valid : PackedResult::BufferTooShort;
}

}  // namespace Corvane::Conversion
