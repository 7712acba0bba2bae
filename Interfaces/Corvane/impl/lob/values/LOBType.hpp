// The seven type codes of large objects, and the three types that they come down to.
#pragma once

#include <cstdint>

#include "protocol/Numbers.hpp"

namespace Corvane::Conversion {

/// What a descriptor says of the value of a LOCATOR column. Any other number stands for bytes.
enum class LOBSourceTypeEnum : std::uint8_t { BINARY = 1, CHARACTER = 2, NATIONAL_CHARACTER = 3 };

/// Returns CLOB, NCLOB or BLOB for a column's type or its NULL form, and NULL_TYPE for what is no large object.
constexpr Communication::Protocol::DataTypeCodeEnum lobTypeOf(Communication::Protocol::DataTypeCodeEnum column,
                                                              LOBSourceTypeEnum source) noexcept {
    using Type = Communication::Protocol::DataTypeCodeEnum;
    switch (static_cast<Type>(static_cast<unsigned>(column) & 0x7FU)) {
    case Type::CLOB: return Type::CLOB;
    case Type::BLOB: return Type::BLOB;
    case Type::NCLOB:
    case Type::NLOCATOR:
    case Type::TEXT: return Type::NCLOB;
    case Type::BINTEXT: return column == Type::BINTEXT ? Type::NCLOB : Type::NULL_TYPE;  // it has no NULL form
    case Type::LOCATOR:
        if (source == LOBSourceTypeEnum::CHARACTER) {
            return Type::CLOB;
        }
        return source == LOBSourceTypeEnum::NATIONAL_CHARACTER ? Type::NCLOB : Type::BLOB;
    default: return Type::NULL_TYPE;
    }
}

constexpr bool isLOBType(Communication::Protocol::DataTypeCodeEnum column) noexcept {
    return lobTypeOf(column, LOBSourceTypeEnum::BINARY) != Communication::Protocol::DataTypeCodeEnum::NULL_TYPE;
}

}  // namespace Corvane::Conversion
