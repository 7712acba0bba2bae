// Conversions between decimal text and binary floating point. They are reentrant, independent of the C library's
// locale, and neither throw nor set `errno`.
#pragma once

#include <cstddef>

namespace zemtc {

/// The correctly rounded value of the number at the start of the terminated `text`:
///
///     [+|-] digits with at most one '.' [e|E [+|-|blank] digits]
///
/// No white space is skipped, and there are no hexadecimal, "inf" or "nan" forms. What follows the number is ignored,
/// so is an exponent without digits. Above the range the result is a signed infinity. Zero is always positive: it is
/// the result for "-0", for a value below the smallest subnormal and for a text without a number.
double strtod(const char* text) noexcept;
long double strtold(const char* text) noexcept;

/// The result of `strtod`, converted.
float strtof(const char* text) noexcept;

/// Writes the leading significant digits of `value`, terminated, and returns `buffer`; null when `length` is below 2
/// (below 5 for the words). The magnitude is 0.DIGITS x 10^`*decpt`; `*sign` is the sign bit.
///
/// The digits are those of the shortest decimal that reads back as `value`, padded with '0' or rounded to 16 digits
/// (17 from 2^53 on). They are then cut, not rounded, to `ndigit` and to the buffer. With `*decpt` 0, zero gives "0",
/// and the other special values "QNaN", "SNaN" and "Infinity" ("Inf" when `length` is 8 or less).
char* ecvt_r(double value, int ndigit, int* decpt, int* sign, char* buffer, std::size_t length) noexcept;

/// Writes `value` with `ndigit` digits of `ecvt_r`, terminated, and returns `buffer`. With 6 digits:
///
///     123.456    1.23456e+8    0.500000    0.50000e-3    0.QNaN
///
/// A short buffer loses digits, never the exponent. Null when `ndigit` is below 2, `length` is below 3, or there is
/// no room for the exponent and one significant digit.
char* dtoa(double value, int ndigit, char* buffer, std::size_t length) noexcept;

}  // namespace zemtc
