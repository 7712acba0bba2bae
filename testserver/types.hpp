// The types: how a declaration is described, what a parameter's field means, and what a value looks like in a row.
#pragma once

#include <optional>

#include "testserver/description.hpp"
#include "testserver/value.hpp"

namespace testserver {

inline constexpr Type kAnyText{TypeCode::NVarChar, 5000};
inline constexpr Type kAnyBytes{TypeCode::VarBinary, 5000};
inline constexpr Type kAnyDecimal{TypeCode::Decimal, 34, kNoScale};
inline constexpr Type kAnyInteger{TypeCode::BigInt, 19};
inline constexpr Type kAnyReal{TypeCode::Double, 15};

/// The type of a column that is declared so, under a data format. Nothing for a declaration that isn't known.
std::optional<Type> declaredType(std::string_view declaration, int dataFormat);

bool isLob(TypeCode code);

// ---- Parameters

/// The size of a field after its type code: 0 when a length is there, nothing when no field has this code.
std::optional<std::size_t> fieldSize(TypeCode code);

/// Whether a field with this code may be sent for the parameter.
bool accepts(const Parameter& parameter, TypeCode sent);

/// What a statement does with a parameter.
enum class Use {
    AsItComes,  ///< It has no column, and a value keeps its own type.
    Compared,
    Stored,
};

/// What SQLite is given for a field that isn't NULL; of a LOB, `bytes` is its data. The value may point into `bytes` or
/// `room`. Throws `SqlError` when it can't be stored.
Value decodeField(TypeCode sent, ByteView bytes, const Type& described, Use use, Bytes& room);

// ---- Results

/// What a value stands for that SQLite holds in a column of this type: a blob of a decimal's digits is that text.
Value meaningOf(const Value& stored, const Type& type);

/// Whether the value can stand in a column of this type.
bool fits(const Value& value, const Type& type);

/// Whether a value that fits the type also keeps all its digits there, and is no text that only reads as a number.
bool isExact(const Value& stored, const Type& type);

/// Appends the value as it is in a row; of a LOB only NULL. In a column of characters, numbers become text and
/// blobs hexadecimal digits. Returns false when any other value doesn't fit.
bool appendValue(Bytes& row, const Value& value, const Type& type, int dataFormat);

}  // namespace testserver
