// The writer of a statement's input values.
//
//     value = type code (1), the type's fixed number of bytes  |  type code (1), length indicator (1, 3 or 5), bytes
//
// A row grows after the part's used length and becomes part of it only when it is committed, so that a row that
// fails or doesn't fit leaves nothing behind:
//
//     | committed rows | closed values of this row | header | data of the open value |
//     0                used length                 + row offset
#pragma once

#include <algorithm>
#include <array>
#include <cassert>
#include <cstdint>
#include <initializer_list>

#include "protocol/Part.hpp"

namespace Communication::Protocol {

/// Stands in `PARAMETER_SIZES` for a type whose values carry their length.
inline constexpr std::uint8_t VARIABLE_SIZE = 0xFF;

/// The bytes of a value after its type code, for each code. NULL forms and unknown codes have none.
inline constexpr std::array<std::uint8_t, 256> PARAMETER_SIZES = [] {
    using Type = DataTypeCodeEnum;
    std::array<std::uint8_t, 256> sizes{};
    const auto set = [&sizes](std::uint8_t size, std::initializer_list<Type> types) {
        for (const Type type : types) {
            sizes[static_cast<std::uint8_t>(type)] = size;
        }
    };
    set(1, {Type::TINYINT, Type::BOOLEAN});
    set(2, {Type::SMALLINT});
    set(4, {Type::INT, Type::REAL, Type::DATE, Type::TIME, Type::DAYDATE, Type::SECONDTIME});
    set(8, {Type::BIGINT, Type::DOUBLE, Type::TIMESTAMP, Type::LONGDATE, Type::SECONDDATE, Type::FIXED8});
    set(9, {Type::CLOB, Type::NCLOB, Type::BLOB});
    set(12, {Type::FIXED12});
    set(16, {Type::DECIMAL, Type::FIXED16});
    set(VARIABLE_SIZE,
        {Type::CHAR, Type::VARCHAR1, Type::NCHAR, Type::NVARCHAR, Type::STRING, Type::NSTRING, Type::VARCHAR2});
    set(VARIABLE_SIZE, {Type::TEXT, Type::SHORTTEXT, Type::BINTEXT, Type::ALPHANUM});
    set(VARIABLE_SIZE, {Type::BINARY, Type::VARBINARY, Type::BSTRING, Type::CIPHERTEXT});
    set(VARIABLE_SIZE, {Type::TAVECSTREAM, Type::TAVECSTRUCT});
    set(VARIABLE_SIZE, {Type::GEOMETRY, Type::POINT, Type::REAL_VECTOR, Type::HALF_VECTOR});
    return sizes;
}();

/// For each value: `addParameter`, write the bytes to `valuePosition()`, `closeValue`. For each row: `commitRow` or
/// `discardRow`. The argument count is the number of rows.
class ParametersPart : public TypedPart {
public:
    using TypedPart::TypedPart;

    /// Opens a value and writes its header. `length` counts only for a variable type; `longForm` gives that a 32-bit
    /// length field, which can grow later. `PI_BUFFER_FULL` when header and value don't fit, `PI_NOT_OK` while a value
    /// with data is open. An open value without data goes unnoticed and is overwritten: close every value.
    PI_Retcode addParameter(const DataTypeCodeType& type, std::uint64_t length, bool longForm = false,
                            bool /*unused*/ = false) noexcept {
        if (m_dataLength != 0) {
            return PI_NOT_OK;
        }
        const std::uint8_t code = type.number();
        if (PARAMETER_SIZES[code] != VARIABLE_SIZE) {
            return openValue(code, 0, PARAMETER_SIZES[code]);
        }
        if (length <= LengthIndicator::MAX_SHORT && !longForm) [[likely]] {
            return openValue(code, 1, static_cast<std::uint32_t>(length));
        }
        // No part has room for the largest 32-bit length, so it can stand for all longer ones.
        return openValue(code, longForm ? 5 : LengthIndicator::sizeFor(length),
                         static_cast<std::uint32_t>(std::min<std::uint64_t>(length, UINT32_MAX)));
    }

    /// Makes the open value, header and data, part of the row.
    void closeValue() noexcept {
        m_rowOffset += m_headerLength + m_dataLength;
        dropValue();
    }

    /// `addParameter`, a copy and `closeValue` in one step: for a type of the fixed size `length`, or for a variable
    /// one and at most `LengthIndicator::MAX_SHORT` bytes.
    PI_Retcode addValue(const DataTypeCodeType& type, const void* bytes, std::size_t length) noexcept {
        const std::uint8_t code = type.number();
        const bool isVariable = PARAMETER_SIZES[code] == VARIABLE_SIZE;
        assert(isVariable ? length <= LengthIndicator::MAX_SHORT : length == PARAMETER_SIZES[code]);
        if (m_dataLength != 0) [[unlikely]] {
            return PI_NOT_OK;
        }
        m_headerLength = 0;
        const std::uint32_t headerLength = isVariable ? 2 : 1;
        const std::uint64_t start = std::uint64_t{getBufferLength()} + m_rowOffset;
        if (start + headerLength + length > getBufferSize()) [[unlikely]] {
            return PI_BUFFER_FULL;
        }
        // The state first: after a store of bytes the compiler would have to read it again.
        unsigned char* const header = data() + start;
        m_rowOffset += headerLength + static_cast<std::uint32_t>(length);
        header[0] = code;
        if (isVariable) {
            header[1] = static_cast<unsigned char>(length);
        }
        copyBytes(header + headerLength, bytes, length);
        return PI_OK;
    }

    /// Appends encoded values to the row. An open value is dropped. `PI_BUFFER_FULL`, and nothing copied, when the
    /// bytes or the open value don't fit.
    PI_Retcode addRawData(const void* bytes, std::uint64_t count) noexcept {
        const bool fits =
            hasRoom(m_rowOffset, std::uint64_t{m_headerLength} + m_dataLength) && hasRoom(m_rowOffset, count);
        dropValue();
        if (!fits) {
            return PI_BUFFER_FULL;
        }
        copyBytes(writePosition(), bytes, count);
        m_rowOffset += static_cast<std::uint32_t>(count);
        return PI_OK;
    }

    /// Adds the row to the used length and counts it. `PI_BUFFER_FULL` only for a null view, or when the row offset was
    /// set beyond the room.
    PI_Retcode commitRow() noexcept {
        const PI_Retcode result = ExtendLength(m_rowOffset);
        if (result == PI_OK) {
            m_rowOffset = 0;
            setArgumentCount(getArgumentCount() + 1);
        }
        return result;
    }

    /// Forgets the row with its open value and last field.
    void discardRow() noexcept {
        dropValue();
        m_rowOffset = 0;
        m_lastFieldOffset = 0;
        m_lastFieldLength = 0;
        m_heldBackBlanks = 0;
        m_holdsStandInBlank = false;
    }

    /// Where the open value starts, or the next one will. Not for a null view.
    unsigned char* writePosition() const noexcept { return data() + getBufferLength() + m_rowOffset; }
    /// Where the data of the open value goes.
    unsigned char* valuePosition() const noexcept { return writePosition() + m_headerLength; }
    /// The room from `writePosition` on; `freeBytes` includes the row.
    std::uint32_t freeBytesBehindRow() const noexcept {
        const std::uint32_t room = freeBytes();
        return room > m_rowOffset ? room - m_rowOffset : 0;
    }

    // The state, for writers that learn a value's length as they go or append pieces to it. The setters check nothing.

    /// The lengths of the open value; both 0 when none is open.
    std::uint32_t getHeaderLength() const noexcept { return m_headerLength; }
    std::uint32_t getDataLength() const noexcept { return m_dataLength; }
    void setDataLength(std::uint32_t length) noexcept { m_dataLength = length; }
    /// The bytes of the row's closed values.
    std::uint32_t getRowOffset() const noexcept { return m_rowOffset; }
    void setRowOffset(std::uint32_t offset) noexcept { m_rowOffset = offset; }
    /// The row offset at which the value starts that pieces are appended to, and its data so far. Kept by its writer.
    std::uint32_t getLastFieldOffset() const noexcept { return m_lastFieldOffset; }
    void setLastFieldOffset(std::uint32_t offset) noexcept { m_lastFieldOffset = offset; }
    std::uint32_t getLastFieldLength() const noexcept { return m_lastFieldLength; }
    void setLastFieldLength(std::uint32_t length) noexcept { m_lastFieldLength = length; }
    /// The blanks that were chopped off the pieces of that value, and are due when more text follows.
    std::uint64_t getHeldBackBlanks() const noexcept { return m_heldBackBlanks; }
    void setHeldBackBlanks(std::uint64_t count) noexcept { m_heldBackBlanks = count; }
    /// Whether its data is only the blank that stands for an empty text.
    bool holdsStandInBlank() const noexcept { return m_holdsStandInBlank; }
    void setHoldsStandInBlank(bool holds) noexcept { m_holdsStandInBlank = holds; }

private:
    PI_Retcode openValue(std::uint8_t code, std::uint32_t indicatorSize, std::uint32_t length) noexcept {
        const std::uint64_t start = std::uint64_t{getBufferLength()} + m_rowOffset;
        if (start + 1 + indicatorSize + length > getBufferSize()) [[unlikely]] {
            dropValue();
            return PI_BUFFER_FULL;
        }
        unsigned char* const header = data() + start;
        header[0] = code;
        if (indicatorSize != 0) {
            LengthIndicator::write(header + 1, indicatorSize, length);
        }
        m_headerLength = 1 + indicatorSize;
        m_dataLength = length;
        return PI_OK;
    }

    void dropValue() noexcept {
        m_headerLength = 0;
        m_dataLength = 0;
    }

    std::uint32_t m_headerLength = 0;
    std::uint32_t m_dataLength = 0;
    std::uint32_t m_rowOffset = 0;
    std::uint32_t m_lastFieldOffset = 0;
    std::uint32_t m_lastFieldLength = 0;
    std::uint64_t m_heldBackBlanks = 0;
    bool m_holdsStandInBlank = false;
};

}  // namespace Communication::Protocol
