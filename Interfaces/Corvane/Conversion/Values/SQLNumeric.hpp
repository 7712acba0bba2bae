// Conversions of the ODBC numeric structure, the host type NUMERIC.
#pragma once

#include <string_view>

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/Conversion/Values/Magnitude.hpp"
#include "include/Corvane.h"
#include "zemt/impl/byte_order.hpp"

namespace Corvane::SQLNumeric {

/// In place of a scale: the one that the source has.
inline constexpr int OWN_SCALE = 0x7FFF;

inline int scaleInForce(const SQL_NUMERIC_STRUCT& numeric, int scale) noexcept {
    return scale == OWN_SCALE ? numeric.scale : scale;
}

inline bool isNegative(const SQL_NUMERIC_STRUCT& numeric) noexcept {
    return numeric.sign == 0 || numeric.sign == 2;
}

inline Conversion::Magnitude magnitude(const SQL_NUMERIC_STRUCT& numeric) noexcept {
    return zemtc::impl::loadLittleEndian<Conversion::Magnitude>(numeric.val);
}

/// Sets the sign and the value bytes.
inline void store(SQL_NUMERIC_STRUCT& numeric, bool negative, Conversion::Magnitude magnitude) noexcept {
    numeric.sign = negative ? 0 : 1;
    zemtc::impl::storeLittleEndian(numeric.val, magnitude);
}

/// Reads `numeric` at `scale` and drops trailing zeros; digits below the lowest exponent are cut. Returns
/// `CORVANE_OVERFLOW` for a magnitude from 2^113 or of more than 34 significant digits, and for too high an exponent.
Corvane_Retcode numericToDecimal(Decimal& decimal, const SQL_NUMERIC_STRUCT& numeric, int scale) noexcept;

/// Fills `numeric` at `scale`; `precision` is stored (38 at most) but not checked. Returns `CORVANE_DATA_TRUNC` when
/// the number was rounded (ties to even), and `CORVANE_OVERFLOW` when it is not finite, needs more than 34 digits or
/// has a scale that doesn't fit a signed byte.
Corvane_Retcode decimalToNumeric(SQL_NUMERIC_STRUCT& numeric, const Decimal& decimal, int precision,
                                 int scale) noexcept;

/// Reads a number without exponent, between blanks and up to a zero byte, with the precision 38 and as many places as
/// it needs and has room for. Returns `CORVANE_NOT_OK` for another text, `CORVANE_OVERFLOW` beyond 38 integer digits.
Corvane_Retcode asciiStringToNumeric(SQL_NUMERIC_STRUCT& numeric, std::string_view text) noexcept;

}  // namespace Corvane::SQLNumeric
