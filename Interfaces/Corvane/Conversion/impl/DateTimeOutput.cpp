#include "Interfaces/Corvane/Conversion/impl/DateTimeOutput.hpp"

#include "zemt/impl/write_integer.hpp"

namespace Corvane::Conversion {
namespace {

constexpr long long COMPACT_TIME = sizeof "HHMMSS" - 1;
constexpr long long COMPACT_DATE = sizeof "YYYYMMDD" - 1;

/// Writes at least `Width` digits, and returns their end.
template <std::size_t Width>
char* putField(char* target, std::uint32_t field) noexcept {
    if (field >= zemtc::impl::powers_of_ten[Width]) [[unlikely]] {
        char* const end = target + zemtc::impl::countDecimalDigits(field);
        zemtc::impl::writeDecimalBackward(end, field);
        return end;
    }
    for (std::size_t left = Width; left >= 2; left -= 2, field /= 100) {
        std::memcpy(target + left - 2, &zemtc::impl::decimal_pairs[std::size_t{2} * (field % 100)], 2);
    }
    if constexpr (Width % 2 != 0) {
        *target = static_cast<char>('0' + field);
    }
    return target + Width;
}

}  // namespace

[[gnu::flatten]] std::string_view timestampToString(TimestampBuffer& buffer, const Timestamp& fields, DateTimeForm form,
                                                    const ConversionOptions& options) noexcept {
    const bool isCompact = options.tavecTimeFormat;
    const auto separate = [isCompact](char* target, char separator) {
        *target = separator;
        return isCompact ? target : target + 1;
    };
    char* end = buffer.data();
    if (form != DateTimeForm::Time) {
        end = putField<4>(end, static_cast<std::uint32_t>(fields.year));
        end = putField<2>(separate(end, '-'), fields.month);
        end = putField<2>(separate(end, '-'), fields.day);
    }
    if (form != DateTimeForm::Date) {
        end = form == DateTimeForm::Time ? end : separate(end, options.isoTimestampOutput ? 'T' : ' ');
        end = putField<2>(end, fields.hour);
        end = putField<2>(separate(end, ':'), fields.minute);
        end = putField<2>(separate(end, ':'), fields.second);
    }
    if (form == DateTimeForm::Fraction) {
        end = putField<9>(separate(end, '.'), fields.fraction) - (isCompact || options.timestampPadding ? 0 : 2);
    }
    return {buffer.data(), end};
}

DateTimeForm timestampFormOf(const GenericOutputConverter& out, DateTimeForm separated) noexcept {
    if (!out.options().tavecTimeFormat) {
        return separated;
    }
    switch (out.bufferLength() / out.unitSize()) {
    case COMPACT_TIME: return DateTimeForm::Time;
    case COMPACT_DATE: return DateTimeForm::Date;
    case COMPACT_DATE + COMPACT_TIME: return DateTimeForm::Seconds;
    default: return DateTimeForm::Fraction;
    }
}

long long compactSizeOf(const GenericOutputConverter& out, DateTimeForm form) noexcept {
    if (!out.options().tavecTimeFormat) {
        return 0;
    }
    return ((form == DateTimeForm::Date ? COMPACT_DATE : COMPACT_TIME) + (out.options().terminate ? 1 : 0)) *
           out.unitSize();
}

Corvane_Retcode writeExactText(const GenericOutputConverter& out, const Timestamp& fields, DateTimeForm form) {
    // The other fields come out of a division, and always fit.
    if ((form != DateTimeForm::Time && fields.year > 9999) || (form != DateTimeForm::Date && fields.hour > 99)) {
        const int year = fields.year;
        const int month = fields.month;
        const int day = fields.day;
        const int hour = fields.hour;
        const int minute = fields.minute;
        const int second = fields.second;
        switch (form) {
        case DateTimeForm::Date: out.raise(ErrorCode::InvalidDateFields, year, month, day);
        case DateTimeForm::Time: out.raise(ErrorCode::InvalidTimeFields, hour, minute, second);
        default: out.raise(ErrorCode::InvalidTimestampFields, year, month, day, hour, minute, second);
        }
    }
    TimestampBuffer text;  // NOLINT(*-member-init): filled next
    return out.writeText(timestampToString(text, fields, form, out.options()));
}

}  // namespace Corvane::Conversion
