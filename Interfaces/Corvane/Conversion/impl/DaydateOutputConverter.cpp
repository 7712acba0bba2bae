// DAYDATE and SECONDTIME: one more than the days since 0001-01-01, or the seconds since midnight. 0 is the empty value.
#include "Interfaces/Corvane/Conversion/PlainForm.hpp"
#include "Interfaces/Corvane/Conversion/impl/DateTimeOutput.hpp"
#include "Interfaces/Corvane/Conversion/impl/UsualPair.hpp"

namespace Corvane::Conversion {

Corvane_Retcode convertDaydate(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                               const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    const bool isDate = type == TypeCode::DAYDATE;
    const auto number = out.read<std::int32_t>(value);
    if (number == (isDate ? DAYDATE_NullValue : SECONDTIME_NullValue) ||
        (number == 0 && options.emptyTimestampIsNull)) {
        return writeNullAndEmptyText(out);
    }
    if (HostTypes::INTEGERS.contains(hostType)) {
        return out.writeInteger(number);
    }
    if (number == 0) {
        return out.kind() == HostKind::Text
                   ? out.writeText("")
                   : storeFields(out, isDate ? Timestamp{1, 12, 30, 19, 0, 0, 0} : Timestamp{1, 12, 31, 18, 59, 59, 0});
    }
    if (number < 0 || (!isDate && (number - 1) / 3600 > UINT16_MAX)) {
        out.failForColumn(isDate ? ErrorCode::IllegalDate : ErrorCode::IllegalTime);
    }

    Timestamp fields{};
    if (isDate) {
        setDate(fields, static_cast<std::uint32_t>(number - 1), out, ErrorCode::IllegalDate);
    } else {
        setTime(fields, static_cast<std::uint32_t>(number - 1));
    }
    if (out.kind() == HostKind::DateTime) {
        return storeFields(out, fields);
    }
    const DateTimeForm form = isDate ? DateTimeForm::Date : DateTimeForm::Time;
    if (const long long needed = compactSizeOf(out, form); out.bufferLength() < needed) {
        out.raise(ErrorCode::ConversionWouldTruncate, static_cast<int>(needed), static_cast<int>(out.bufferLength()));
    }
    return writeExactText(out, fields, form);
}

template ConverterFunction convertPair<convertDaydate, TypeCode::DAYDATE, CORVANE_HOSTTYPE_DATE>;
template ConverterFunction convertPair<convertDaydate, TypeCode::SECONDTIME, CORVANE_HOSTTYPE_TIME>;

}  // namespace Corvane::Conversion
