// LONGDATE and SECONDDATE: one more than the ticks of 100 ns, or the seconds, since 0001-01-01. 0 is the empty value.
#include "Interfaces/Corvane/Conversion/PlainForm.hpp"
#include "Interfaces/Corvane/Conversion/impl/DateTimeOutput.hpp"
#include "Interfaces/Corvane/Conversion/impl/UsualPair.hpp"

namespace Corvane::Conversion {
namespace {

constexpr std::uint64_t TICKS_PER_SECOND = 10'000'000;
constexpr std::uint64_t SECONDS_PER_DAY = 86400;

}  // namespace

Corvane_Retcode convertLongdate(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                                const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    const bool hasTicks = type == TypeCode::LONGDATE;
    const auto number = out.read<std::int64_t>(value);
    if (number == (hasTicks ? LONGDATE_NullValue : SECONDDATE_NullValue) ||
        (number == 0 && options.emptyTimestampIsNull)) {
        return out.writeNull();
    }
    if (HostTypes::INTEGERS.contains(hostType)) {
        return out.writeInteger(number);
    }
    if (number == 0) {
        return out.kind() == HostKind::Text ? out.writeText("")
                                            : storeFields(out, {1, 12, 31, 18, 59, 59, hasTicks ? 999'999'900U : 0});
    }
    if (number < 0) {
        out.failForColumn(ErrorCode::IllegalTimestamp);
    }

    const auto elapsed = static_cast<std::uint64_t>(number - 1);
    const std::uint64_t seconds = hasTicks ? elapsed / TICKS_PER_SECOND : elapsed;
    Timestamp fields{};
    setDate(fields, seconds / SECONDS_PER_DAY, out, ErrorCode::IllegalTimestamp);
    setTime(fields, static_cast<std::uint32_t>(seconds % SECONDS_PER_DAY));
    fields.fraction = hasTicks ? static_cast<std::uint32_t>(elapsed % TICKS_PER_SECOND * 100) : 0;
    if (out.kind() == HostKind::DateTime) {
        return storeFields(out, fields);
    }
    return writeExactText(out, fields, timestampFormOf(out, hasTicks ? DateTimeForm::Fraction : DateTimeForm::Seconds));
}

template ConverterFunction convertPair<convertLongdate, TypeCode::LONGDATE, CORVANE_HOSTTYPE_TIMESTAMP>;
template ConverterFunction convertPair<convertLongdate, TypeCode::SECONDDATE, CORVANE_HOSTTYPE_TIMESTAMP>;

}  // namespace Corvane::Conversion
