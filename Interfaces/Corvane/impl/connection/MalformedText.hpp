#pragma once

#include <algorithm>
#include <cstddef>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"

namespace Corvane {

/// Whether an `EncodedString` would keep only a part of a name or password. So a wrong password might be right, and
/// without a name the password would count as a token. A negative length, if it isn't the mark for a terminator, is 0.
inline bool isMalformed(const char* text, long long length, EncodedString::Encoding encoding) {
    if (text == nullptr) {
        return false;
    }
    const bool isTerminated = length == EncodedString::ZERO_TERMINATED;
    const auto limit = isTerminated ? support::UC::ZERO_TERMINATED : static_cast<std::size_t>(std::max(length, 0LL));
    const support::UC::StringInfo info = support::UC::stringInfo(encoding, text, limit, /*lengthInBytes=*/true);
    return info.corrupted || (info.exhausted && (encoding == EncodedString::Encoding::UTF8 ||
                                                 encoding == EncodedString::Encoding::CESU8));
}

}  // namespace Corvane
