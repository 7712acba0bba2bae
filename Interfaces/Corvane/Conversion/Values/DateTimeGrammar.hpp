// Dates and times in text. Everything here reads bytes, in one pass and without allocating; any byte that isn't ASCII
// is a mismatch. A blank is a space or one of the five control characters from tab to carriage return.
#pragma once

#include <optional>
#include <string_view>

#include "include/Corvane.h"

namespace Corvane::Conversion {

/// Which fields of a timestamp count.
enum class DateTimeKind { Date, Time, Timestamp };

/// Returns whether the text is a time that `time_valid` accepts, such as
///
///     9:05    1234    12:34:56.789    1:23:45 PM    '12:34:56'    {t '12:34:56'}
bool parse_time(tagSQL_TIME_STRUCT& time, std::string_view text) noexcept;

/// Returns whether the text is a timestamp that `timestamp_valid` accepts, such as
///
///     2024-03    24.3.5    2024/03/15 1 PM    2024-03-15T12:34:56.5+01:00    '2024-03-15'    {ts '2024-03-15'}
///
/// A time zone is checked and ignored. Both flags are set after a mismatch too: `dateOnly` when no hour was read,
/// `zero` when there were digits, all of them 0, and no time zone.
bool parse_timestamp(tagSQL_TIMESTAMP_STRUCT& stamp, std::string_view text, bool& dateOnly, bool& zero) noexcept;

/// Cuts a text of digits alone into the fields of `kind`, which aren't checked. A date whose digits are all 0 gives the
/// zero timestamp. Returns nothing for a number of digits that means nothing for `kind`.
std::optional<tagSQL_TIMESTAMP_STRUCT> readDigitString(std::string_view digits, DateTimeKind kind) noexcept;

std::string_view trimDateTimeBlanks(std::string_view text) noexcept;

}  // namespace Corvane::Conversion
