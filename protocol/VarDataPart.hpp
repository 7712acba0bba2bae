// A part read as rows of variable-length fields. The client's own requests and replies don't use this format.
//
//     row   = 16-bit number of fields, fields
//     field = length byte 0 to 253, data  |  254 (NULL)  |  255, 16-bit length, data
#pragma once

#include <cstdint>

#include "protocol/Part.hpp"

namespace Communication::Protocol {

class VarDataPart : public TypedPart {
public:
    using TypedPart::TypedPart;

    /// Goes to the first or the next row. `PI_NO_DATA_FOUND` at the end of the data, `PI_NOT_OK` for a null view or
    /// when a field of the current row can't be read.
    PI_Retcode nextRow() noexcept;

    /// The next field, with `NULL_LENGTH` for a NULL. `PI_NOT_OK` before the first row, and when the field doesn't lie
    /// wholly in the used data.
    PI_Retcode nextField(char*& field, std::uint32_t& length) noexcept;

private:
    std::uint32_t m_cursor = 0;  ///< 0 before the first row.
    std::uint16_t m_fieldCount = 0;
    std::uint16_t m_fieldsRead = 0;
};

}  // namespace Communication::Protocol
