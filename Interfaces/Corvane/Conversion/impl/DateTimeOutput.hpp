// What the three families of dates and times share: each decodes to one structure, which is stored or printed.
#pragma once

#include <array>

#include "Interfaces/Corvane/Conversion/GenericOutputConverter.hpp"
#include "Interfaces/Corvane/Conversion/Values/Calendar.hpp"

namespace Corvane::Conversion {

using Timestamp = tagSQL_TIMESTAMP_STRUCT;

/// Which fields a text shows.
enum class DateTimeForm : std::uint8_t { Date, Time, Seconds, Fraction };

using TimestampBuffer = std::array<char, 48>;

/// Returns the text of a structure, in `buffer`. Separators and the length of the fraction are as the options say. A
/// field that is too wide for its digits is printed in full.
std::string_view timestampToString(TimestampBuffer& buffer, const Timestamp& fields, DateTimeForm form,
                                   const ConversionOptions& options) noexcept;

/// Returns the form for a timestamp: `separated`, unless the option `tavecTimeFormat` lets the buffer's size choose.
DateTimeForm timestampFormOf(const GenericOutputConverter& out, DateTimeForm separated) noexcept;

/// Returns the bytes that a date or a time needs with the option `tavecTimeFormat`, when it must not be cut; else 0.
long long compactSizeOf(const GenericOutputConverter& out, DateTimeForm form) noexcept;

/// Sets year, month and day, and fails with `code` when the year doesn't fit its field.
inline void setDate(Timestamp& fields, std::uint64_t dayIndex, const GenericOutputConverter& out, ErrorCode code) {
    constexpr std::uint32_t LAST_DAY = 11'967'901;
    static_assert(convertDate(LAST_DAY).year == INT16_MAX && convertDate(LAST_DAY + 1).year > INT16_MAX);
    if (dayIndex > LAST_DAY) {
        out.failForColumn(code);
    }
    const CalendarDate date = convertDate(static_cast<std::uint32_t>(dayIndex));
    fields.year = static_cast<std::int16_t>(date.year);
    fields.month = static_cast<std::uint16_t>(date.month);
    fields.day = static_cast<std::uint16_t>(date.day);
}

inline void setTime(Timestamp& fields, std::uint32_t seconds) noexcept {
    fields.hour = static_cast<std::uint16_t>(seconds / 3600);
    fields.minute = static_cast<std::uint16_t>(seconds / 60 % 60);
    fields.second = static_cast<std::uint16_t>(seconds % 60);
}

/// For the three structure hosts.
inline Corvane_Retcode storeFields(const GenericOutputConverter& out, const Timestamp& fields) {
    switch (out.hostType()) {
    case CORVANE_HOSTTYPE_DATE: return out.storeFields(fields.year, fields.month, fields.day);
    case CORVANE_HOSTTYPE_TIME: return out.storeFields(fields.hour, fields.minute, fields.second);
    default:
        return out.storeFields(fields.year, fields.month, fields.day, fields.hour, fields.minute, fields.second,
                               fields.fraction);
    }
}

/// Writes the text, and fails when a field that it shows is too wide for its digits.
Corvane_Retcode writeExactText(const GenericOutputConverter& out, const Timestamp& fields, DateTimeForm form);
/// The NULL of a date or a time, which also empties a text buffer.
inline Corvane_Retcode writeNullAndEmptyText(const GenericOutputConverter& out) {
    if (out.kind() == HostKind::Text && out.bufferLength() >= out.unitSize()) {
        out.putUnit(0, '\0');
    }
    return out.writeNull();
}

}  // namespace Corvane::Conversion
