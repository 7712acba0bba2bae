#include "Interfaces/Corvane/Conversion/NullMarkers.hpp"

#include <bit>

namespace Corvane::Conversion {
namespace {

static_assert(std::endian::native == std::endian::little, "numbers are sent as they lie in memory");

template <class T>
std::span<const unsigned char> bytesOf(const T& constant) noexcept {
    return {reinterpret_cast<const unsigned char*>(&constant), sizeof(constant)};
}

}  // namespace

std::span<const unsigned char> nullMarkerOf(Communication::Protocol::DataTypeCodeEnum type) noexcept {
    using Type = Communication::Protocol::DataTypeCodeEnum;
    switch (type) {
    case Type::TINYINT:
    case Type::SMALLINT:
    case Type::INT:
    case Type::BIGINT:
    case Type::VARCHAR1:
    case Type::NVARCHAR:
    case Type::VARBINARY:
    case Type::STRING:
    case Type::NSTRING:
    case Type::BSTRING:
    case Type::VARCHAR2:
    case Type::FIXED16:
    case Type::FIXED8:
    case Type::FIXED12: return bytesOf(MARKER_NullValue);
    case Type::DECIMAL: return DECIMAL_NullValue;
    case Type::REAL: return bytesOf(REAL_NullValue);
    case Type::DOUBLE: return bytesOf(DOUBLE_NullValue);
    case Type::DATE: return DATE_NullValue;
    case Type::TIME: return TIME_NullValue;
    case Type::TIMESTAMP: return TIMESTAMP_NullValue;
    case Type::BOOLEAN: return bytesOf(BOOLEAN_NullValue);
    case Type::LONGDATE: return bytesOf(LONGDATE_NullValue);
    case Type::SECONDDATE: return bytesOf(SECONDDATE_NullValue);
    case Type::DAYDATE: return bytesOf(DAYDATE_NullValue);
    case Type::SECONDTIME: return bytesOf(SECONDTIME_NullValue);
    default: return {};
    }
}

}  // namespace Corvane::Conversion
