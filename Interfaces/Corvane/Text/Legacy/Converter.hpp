// Conversion from any encoding to any other, through a matrix of converters. Only its names are old: this is the
// converter that the whole client uses.
#pragma once

#include <cstddef>

#include "Interfaces/Corvane/Text/Legacy/Conversion.hpp"
#include "Interfaces/Corvane/Text/Legacy/Encoding.hpp"

namespace support::legacy {

/// An entry of the matrix. The code page may be null.
using sp78Converter = Conversion (*)(Target target, Source source, const tsp81_CodePage* codePage) noexcept;

/// The row or column of an encoding in the matrix, or -1.
int sp78getConvertFuncIndex(const tsp77encoding* encoding) noexcept;

/// Converts the whole characters of `source`; both out lengths are required, and count bytes. With `terminate`, a
/// conversion that went well gets a terminator unless it ends in one, and `targetLength` includes it (though not for
/// an empty source).
///
/// UCS-4 converts neither to ASCII nor to UCS-4, and to and from UCS-2 only in the same byte order.
ConversionResult sp78convertStringCp(const tsp77encoding* targetEncoding, void* target, std::size_t targetSize,
                                     std::size_t* targetLength, bool terminate, const tsp77encoding* sourceEncoding,
                                     const void* source, std::size_t sourceLength, std::size_t* sourceConsumed,
                                     const tsp81_CodePage* codePage) noexcept;

inline ConversionResult sp78convertString(const tsp77encoding* targetEncoding, void* target, std::size_t targetSize,
                                          std::size_t* targetLength, bool terminate,
                                          const tsp77encoding* sourceEncoding, const void* source,
                                          std::size_t sourceLength, std::size_t* sourceConsumed) noexcept {
    return sp78convertStringCp(targetEncoding, target, targetSize, targetLength, terminate, sourceEncoding, source,
                               sourceLength, sourceConsumed, nullptr);
}

}  // namespace support::legacy
