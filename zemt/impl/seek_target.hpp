#pragma once

#include "zemt/ios_base.hpp"

namespace zemtc::impl {

/// Where a seek ends in storage of `size` characters whose present position is `current`; -1 when that lies outside
/// [0, size] or `from` is no direction.
constexpr streamoff seekTarget(streamoff offset, ios_base::seekdir from, streamoff current, streamoff size) noexcept {
    streamoff origin = 0;
    if (from == ios_base::cur) {
        origin = current;
    } else if (from == ios_base::end) {
        origin = size;
    } else if (from != ios_base::beg) {
        return -1;
    }
    return offset >= -origin && offset <= size - origin ? origin + offset : -1;
}

}  // namespace zemtc::impl
