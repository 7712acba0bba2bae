// A FILETIME counts steps of 100 nanoseconds since 1601-01-01.
#pragma once

#include <bit>
#include <cstdint>

#include "zemt/impl/windows_api.h"

namespace SystemClient::impl {

inline constexpr std::int64_t FILE_TIME_STEPS_PER_SECOND = 10'000'000;
inline constexpr std::int64_t SECONDS_FROM_1601_TO_1970 = 11'644'473'600;

constexpr std::int64_t secondsSince1970(FILETIME time) noexcept {
    return std::bit_cast<std::int64_t>(time) / FILE_TIME_STEPS_PER_SECOND - SECONDS_FROM_1601_TO_1970;
}

}  // namespace SystemClient::impl
