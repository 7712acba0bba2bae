// The text of REAL and DOUBLE values for character host types.
#pragma once

#include <cstddef>

namespace support::UC {

/// Writes `value` with at most `digits` significant digits of `zemtc::ecvt_r`, which cuts, and returns `buffer`. With
/// 6:
///
///     123.456    1.23456e+5    0.000123456    0.150000e-19    0.QNaN
///
/// A value from 1 on is plain when a digit remains behind its point; one below 1 is plain when its magnitude lies
/// strictly between `low` and `high` and the buffer has room. In a short buffer an exponent form loses digits.
/// Returns null for fewer than 2 digits, and when the buffer is too small for a plain form or for the exponent.
char* doubleToString(double value, int digits, char* buffer, std::size_t size, double low, double high) noexcept;

}  // namespace support::UC
