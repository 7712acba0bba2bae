// The two run-length formats in which the segments of an internal table travel.
#pragma once

#include <optional>

#include "testserver/bytes.hpp"

namespace testserver {

/// For rows and boxes: words of zeros and UCS-2 blanks are counted.
Bytes compressFill(ByteView bytes);

/// For strings: UCS-2 units below 0x80 lose their high byte. An odd last byte is left out.
Bytes compressUcs2(ByteView bytes);

/// Each returns nothing for a malformed stream.
std::optional<Bytes> expandFill(ByteView stream);
std::optional<Bytes> expandUcs2(ByteView stream);

}  // namespace testserver
