// The parameter collections of which logon messages are made: a 16-bit count, then byte strings with their lengths.
// A length below 246 is one byte, another is FF and 16 bits big-endian. A byte string may be a collection again.
#pragma once

#include <optional>
#include <vector>

#include "testserver/bytes.hpp"

namespace testserver {

using Parameters = std::vector<Bytes>;

Bytes encodeParameters(const Parameters& parameters);

/// One level of a collection; nothing unless the bytes are exactly what `encodeParameters` makes of it.
std::optional<Parameters> decodeParameters(ByteView bytes);

}  // namespace testserver
