#include "Interfaces/Corvane/Conversion/PlainForm.hpp"

#include <algorithm>
#include <bit>

namespace Corvane::Conversion {

static_assert(std::endian::native == std::endian::little, "numbers are sent as they lie in memory");

const PlainForm* PlainForm::of(Type type) noexcept {
    // clang-format off
    static constexpr PlainForm FORMS[] = {
        {Type::TINYINT,    1,     Marker,      &MARKER_NullValue},
        {Type::SMALLINT,   2,     Marker,      &MARKER_NullValue},
        {Type::INT,        4,     Marker,      &MARKER_NullValue},
        {Type::BIGINT,     8,     Marker,      &MARKER_NullValue},
        {Type::VARCHAR1,   TEXT,  Marker,      &MARKER_NullValue},
        {Type::NCHAR,      TEXT,  Marker,      &MARKER_NullValue},
        {Type::NVARCHAR,   TEXT,  Marker,      &MARKER_NullValue},
        {Type::BINARY,     BYTES, Marker,      &MARKER_NullValue},
        {Type::VARBINARY,  BYTES, Marker,      &MARKER_NullValue},
        {Type::STRING,     TEXT,  Marker,      &MARKER_NullValue},
        {Type::NSTRING,    TEXT,  Marker,      &MARKER_NullValue},
        {Type::BSTRING,    BYTES, Marker,      &MARKER_NullValue},
        {Type::VARCHAR2,   TEXT,  Marker,      &MARKER_NullValue},
        {Type::FIXED16,    16,    Marker,      &MARKER_NullValue},
        {Type::FIXED8,     8,     Marker,      &MARKER_NullValue},
        {Type::FIXED12,    12,    Marker,      &MARKER_NullValue},
        {Type::DECIMAL,    16,    Value,       &DECIMAL_NullValue},
        {Type::REAL,       4,     Value,       &REAL_NullValue},
        {Type::DOUBLE,     8,     Value,       &DOUBLE_NullValue},
        {Type::BOOLEAN,    1,     Value,       &BOOLEAN_NullValue},
        {Type::LONGDATE,   8,     ValueOrZero, &LONGDATE_NullValue},
        {Type::SECONDDATE, 8,     ValueOrZero, &SECONDDATE_NullValue},
        {Type::DAYDATE,    4,     ValueOrZero, &DAYDATE_NullValue},
        {Type::SECONDTIME, 4,     ValueOrZero, &SECONDTIME_NullValue},
        // The server describes the same columns by one of the four above to a client of a later data format.
        {Type::DATE,       0,     Unencrypted, nullptr},
        {Type::TIME,       0,     Unencrypted, nullptr},
        {Type::TIMESTAMP,  0,     Unencrypted, nullptr},
    };
    // clang-format on
    const PlainForm* const found = std::ranges::find(FORMS, type, &PlainForm::type);
    return found != std::end(FORMS) ? found : nullptr;
}

}  // namespace Corvane::Conversion
