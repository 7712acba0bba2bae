#include "Interfaces/Corvane/Conversion/DataConversion.hpp"

#include <algorithm>
#include <array>

#include "Interfaces/Corvane/Conversion/HostText.hpp"
#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"
#include "Interfaces/Corvane/Conversion/impl/OutputConverters.hpp"

namespace Corvane::Conversion {
namespace {

using Type = Communication::Protocol::DataTypeCodeEnum;

Corvane_Retcode refusePair(Type /*type*/, const DatabaseValue& /*value*/, Corvane_HostType /*hostType*/,
                           HostValue& /*host*/, const ConversionOptions& options) {
    zemtc::tThrow(OutputConversionException(__FILE__, __LINE__, ErrorCode::InvalidHostType, options, false));
}

struct Row {
    HostTypeSet hostTypes;
    ConverterFunction* converter = refusePair;
    HostTypeSet usualHostTypes = {};
    ConverterFunction* usualConverter = nullptr;  ///< Does the same for these, in less time.
};

/// Gives a pair its own converter, which also serves the host types that are `alike` for this column type.
template <ConverterFunction* Family, Type Column, Corvane_HostType Host>
constexpr void setUsual(std::array<Row, 256>& rows, HostTypeSet alike = {}) {
    Row& row = rows[static_cast<std::uint8_t>(Column)];
    row.usualHostTypes = HostTypeSet{Host} | alike;
    row.usualConverter = convertPair<Family, Column, Host>;
}

/// For each type code, the host types that it can be read as.
constexpr std::array<Row, 256> ROWS = [] {
    using namespace HostTypes;
    constexpr HostTypeSet SEVEN_BIT = {CORVANE_HOSTTYPE_ASCII_7BIT};
    constexpr HostTypeSet CHARACTERS = TEXT - SEVEN_BIT;
    constexpr HostTypeSet NUMBERS =
        CHARACTERS | INTEGERS | FLOATING | NUMERIC | DECIMAL_FLOAT | HostTypeSet{CORVANE_HOSTTYPE_DECIMAL};
    constexpr HostTypeSet SHORT_PACKED = {CORVANE_HOSTTYPE_PACKED_8_3};
    constexpr HostTypeSet WIDE_NUMBERS = NUMBERS | SHORT_PACKED | HostTypeSet{CORVANE_HOSTTYPE_PACKED_15_3};
    constexpr HostTypeSet ASCII_AND_UCS2 = {CORVANE_HOSTTYPE_ASCII, CORVANE_HOSTTYPE_UCS2_BE, CORVANE_HOSTTYPE_UCS2_LE};
    constexpr HostTypeSet TICKS = TEXT | INTEGERS | DATE_TIME;

    std::array<Row, 256> rows{};
    const auto set = [&rows](std::initializer_list<Type> types, const Row& row) {
        for (const Type type : types) {
            rows[static_cast<std::uint8_t>(type)] = row;
        }
    };
    set({Type::TINYINT, Type::SMALLINT, Type::INT}, {NUMBERS, convertInteger});
    set({Type::BIGINT}, {WIDE_NUMBERS, convertInteger});
    set({Type::BOOLEAN}, {NUMBERS, convertBoolean});
    set({Type::FIXED8, Type::FIXED12, Type::FIXED16}, {WIDE_NUMBERS, convertFixed});
    set({Type::DECIMAL}, {WIDE_NUMBERS, convertDecimal});
    set({Type::REAL, Type::DOUBLE}, {NUMBERS | SHORT_PACKED, convertFloating});
    set({Type::NVARCHAR}, {NUMBERS | BINARY | DATE_TIME, convertString});
    set({Type::ALPHANUM}, {CHARACTERS | INTEGERS, convertString});
    set({Type::BINARY, Type::VARBINARY, Type::BSTRING, Type::GEOMETRY, Type::POINT},
        {BINARY | CHARACTERS, convertBinary});
    set({Type::REAL_VECTOR, Type::HALF_VECTOR}, {BINARY, convertBinary});
    set({Type::TAVECSTRUCT}, {BINARY | ASCII_AND_UCS2, convertBinary});
    set({Type::TABLE}, {ASCII_AND_UCS2, convertTable});
    set({Type::DATE, Type::TIME, Type::TIMESTAMP}, {CHARACTERS | DATE_TIME, convertTimestamp});
    set({Type::LONGDATE, Type::SECONDDATE}, {TICKS, convertLongdate});
    set({Type::DAYDATE}, {TICKS - HostTypeSet{CORVANE_HOSTTYPE_TIME}, convertDaydate});
    set({Type::SECONDTIME}, {TICKS - HostTypeSet{CORVANE_HOSTTYPE_DATE}, convertDaydate});

    setUsual<convertInteger, Type::TINYINT, CORVANE_HOSTTYPE_UINT1>(rows);
    setUsual<convertInteger, Type::SMALLINT, CORVANE_HOSTTYPE_INT2>(rows);
    setUsual<convertInteger, Type::INT, CORVANE_HOSTTYPE_INT4>(rows);
    setUsual<convertInteger, Type::BIGINT, CORVANE_HOSTTYPE_INT8>(rows);
    setUsual<convertFloating, Type::REAL, CORVANE_HOSTTYPE_FLOAT>(rows);
    setUsual<convertFloating, Type::DOUBLE, CORVANE_HOSTTYPE_DOUBLE>(rows);
    setUsual<convertFixed, Type::FIXED8, CORVANE_HOSTTYPE_ASCII>(rows, NARROW_TEXT - SEVEN_BIT);
    setUsual<convertString, Type::NVARCHAR, CORVANE_HOSTTYPE_UTF8>(rows);
    setUsual<convertLongdate, Type::LONGDATE, CORVANE_HOSTTYPE_TIMESTAMP>(rows);
    setUsual<convertLongdate, Type::SECONDDATE, CORVANE_HOSTTYPE_TIMESTAMP>(rows);
    setUsual<convertDaydate, Type::DAYDATE, CORVANE_HOSTTYPE_DATE>(rows);
    setUsual<convertDaydate, Type::SECONDTIME, CORVANE_HOSTTYPE_TIME>(rows);

    set({Type::CHAR, Type::VARCHAR1, Type::NCHAR, Type::STRING, Type::NSTRING, Type::VARCHAR2, Type::SHORTTEXT},
        rows[static_cast<std::uint8_t>(Type::NVARCHAR)]);
    return rows;
}();

/// Three types have changed their encoding with the data format.
Type encodedAs(Type type, std::int32_t dataFormatVersion) noexcept {
    using Communication::Protocol::DATA_FORMAT_3;
    switch (type) {
    case Type::ALPHANUM: return dataFormatVersion <= DATA_FORMAT_3 ? Type::NVARCHAR : type;
    case Type::DATE: return dataFormatVersion >= DATA_FORMAT_3 ? Type::DAYDATE : type;
    case Type::TIME: return dataFormatVersion >= DATA_FORMAT_3 ? Type::SECONDTIME : type;
    default: return type;
    }
}

}  // namespace

OutputConverter DataConversion::findConverter(Type type, Corvane_HostType hostType,
                                              std::int32_t dataFormatVersion) noexcept {
    const Type encoded = encodedAs(type, dataFormatVersion);
    const Row& row = ROWS[static_cast<std::uint8_t>(encoded)];
    if (row.usualHostTypes.contains(hostType)) {
        return {row.usualConverter, encoded, hostType};
    }
    return {row.hostTypes.contains(hostType) ? row.converter : refusePair, encoded, hostType};
}

long long DataConversion::getHostValueDataLength(Corvane_HostType hostType, const HostValue& host,
                                                 const ConversionOptions& options, bool truncated) noexcept {
    const HostTypeInfo& info = hostTypeInfo(hostType);
    constexpr HostTypeSet COUNTED = (HostTypes::BINARY | HostTypes::TEXT) - HostTypeSet{CORVANE_HOSTTYPE_ASCII_7BIT};
    if (*host.lengthIndicator == CORVANE_NULL_DATA || !COUNTED.contains(hostType)) {
        return 0;
    }
    const auto unit = static_cast<long long>(support::UC::terminatorSize(info.encoding));
    const long long terminator = options.terminate ? unit : 0;
    const long long bytes = std::max(truncated ? host.length - terminator : *host.lengthIndicator, 0LL);
    if (info.encoding != support::UC::UTF8 && info.encoding != support::UC::CESU8) {
        return bytes / unit;
    }
    const auto written = static_cast<std::size_t>(host.data != nullptr ? std::clamp(host.length, 0LL, bytes) : 0);
    return static_cast<long long>(
        countCharacters(static_cast<const unsigned char*>(host.data), written, info.encoding == support::UC::CESU8));
}

}  // namespace Corvane::Conversion
