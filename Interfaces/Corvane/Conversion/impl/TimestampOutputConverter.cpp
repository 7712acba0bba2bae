// TIMESTAMP is a DATE and a TIME, each of four bytes. No field is checked.
//
//     DATE   year (15 bits), present (1)    month - 1 (8)    day (8)
//     TIME   hour (7 bits), present (1)     minute (8)       milliseconds of the minute (16)
#include "Interfaces/Corvane/Conversion/impl/DateTimeOutput.hpp"
#include "Interfaces/Corvane/Conversion/impl/OutputConverters.hpp"

namespace Corvane::Conversion {

Corvane_Retcode convertTimestamp(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                                 const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    const std::uint32_t date = type != TypeCode::TIME ? out.read<std::uint32_t>(value) : 0;
    const std::uint32_t time =
        type != TypeCode::DATE ? out.read<std::uint32_t>(value, type == TypeCode::TIME ? 0 : 4) : 0;
    if ((date & 0x8000U) == 0 && (time & 0x80U) == 0) {
        return type == TypeCode::TIMESTAMP ? out.writeNull() : writeNullAndEmptyText(out);
    }

    const Timestamp fields{.year = static_cast<std::int16_t>(date & 0x7FFFU),
                           .month = static_cast<std::uint16_t>((date >> 16U & 0xFFU) + 1),
                           .day = static_cast<std::uint16_t>(date >> 24U),
                           .hour = static_cast<std::uint16_t>(time & 0x7FU),
                           .minute = static_cast<std::uint16_t>(time >> 8U & 0xFFU),
                           .second = static_cast<std::uint16_t>((time >> 16U) / 1000),
                           .fraction = (time >> 16U) % 1000 * 1'000'000};
    if (out.kind() == HostKind::DateTime) {
        return storeFields(out, fields);
    }

    DateTimeForm form = type == TypeCode::DATE ? DateTimeForm::Date : DateTimeForm::Time;
    if (type == TypeCode::TIMESTAMP) {
        form = timestampFormOf(out, DateTimeForm::Fraction);
    } else if (out.bufferLength() < compactSizeOf(out, form)) {
        out.failForColumn(type == TypeCode::DATE ? ErrorCode::IllegalDate : ErrorCode::IllegalTime);
    }
    TimestampBuffer text;  // NOLINT(*-member-init): filled next
    return out.writeText(timestampToString(text, fields, form, options));
}

}  // namespace Corvane::Conversion
