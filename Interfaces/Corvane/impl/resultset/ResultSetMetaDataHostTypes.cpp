// The host types in which values can be read and written back unchanged.
#include <utility>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSetMetaData.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using Type = Communication::Protocol::DataTypeCodeEnum;

std::pair<Corvane_HostType, long long> naturalHostTypeOf(Type type, long long length, bool isFloating) noexcept {
    constexpr long long LONGEST_CHARACTER = 6;
    switch (type) {
    case Type::TINYINT:
    case Type::BOOLEAN: return {CORVANE_HOSTTYPE_UINT1, 1};
    case Type::SMALLINT: return {CORVANE_HOSTTYPE_INT2, 2};
    case Type::INT: return {CORVANE_HOSTTYPE_INT4, 4};
    case Type::BIGINT: return {CORVANE_HOSTTYPE_INT8, 8};
    case Type::DECIMAL:
        if (isFloating) {
            return {CORVANE_HOSTTYPE_DECFLOAT_INTEL, 16};
        }
        [[fallthrough]];
    case Type::FIXED16:
    case Type::FIXED8:
    case Type::FIXED12: return {CORVANE_HOSTTYPE_DECIMAL, (length + 2) / 2};
    case Type::REAL: return {CORVANE_HOSTTYPE_FLOAT, 4};
    case Type::DOUBLE: return {CORVANE_HOSTTYPE_DOUBLE, 8};
    case Type::VARCHAR1:
    case Type::STRING:
    case Type::VARCHAR2:
    case Type::NCHAR:
    case Type::NVARCHAR:
    case Type::NSTRING: return {CORVANE_HOSTTYPE_CESU8, length * LONGEST_CHARACTER};
    case Type::BINARY:
    case Type::VARBINARY:
    case Type::BSTRING: return {CORVANE_HOSTTYPE_BINARY, length};
    case Type::DATE:
    case Type::DAYDATE: return {CORVANE_HOSTTYPE_DATE, 6};
    case Type::TIME:
    case Type::SECONDTIME: return {CORVANE_HOSTTYPE_TIME, 6};
    case Type::TIMESTAMP:
    case Type::LONGDATE:
    case Type::SECONDDATE: return {CORVANE_HOSTTYPE_TIMESTAMP, 16};
    default: return {CORVANE_HOSTTYPE_NOT_SET, 0};
    }
}

}  // namespace

Corvane_HostType ResultSetMetaData::getColumnNaturalHostType(std::int32_t column, long long& length) const {
    const InterfacesCommon::TracedCall call(m_tracedConnection.getTraceStreamer(),
                                            "ResultSetMetaData::getColumnNaturalHostType", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "column=" << column << zemtc::endl;
    }
    const Conversion::Translator* const translator =
        column > 0 ? getColumnTranslator(static_cast<std::uint64_t>(column)) : nullptr;
    const auto natural =
        naturalHostTypeOf(translator != nullptr ? translator->getTypeCode() : Type::NULL_TYPE, getColumnLength(column),
                          getScale(column, /*decfloatReportingScale=*/true) == Conversion::NO_SCALE);
    length = natural.second;
    call.returns(static_cast<int>(natural.first));
    return natural.first;
}

}  // namespace Corvane
