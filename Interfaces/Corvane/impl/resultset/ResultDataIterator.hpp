// The walker over the rows of a reply. They are one run of values without a directory, so the only way to a value is
// over all that come before it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "Interfaces/Corvane/impl/resultset/ValueForm.hpp"

namespace Corvane {

class ConnectionItem;

/// Remembers where it stands, so that reading rows and columns in ascending order is one pass over the data. It owns
/// nothing, allocates nothing, and reads no byte outside the data, whatever that holds.
class ResultDataIterator {
public:
    using Bytes = std::span<const unsigned char>;
    using ColumnTypes = std::span<const Communication::Protocol::DataTypeCodeEnum>;

    /// Without rows and columns.
    ResultDataIterator() noexcept = default;
    /// Stands on the first row. `data` is below 4 GiB, like every part. `rowCount` is only what the server claims.
    ResultDataIterator(Bytes data, std::int32_t rowCount, ColumnTypes columnTypes,
                       std::int32_t dataFormatVersion) noexcept
        : m_data(data), m_columnTypes(columnTypes), m_forms(&valueFormsOf(dataFormatVersion)), m_rowCount(rowCount) {}

    /// Returns the value of a column (from 1) of the current row, with its NULL byte, length or descriptor. The result
    /// is empty when the data ends too early, which is recorded in `item`; and, without an error, when there is no such
    /// column, or it or one before it has a type of unknown size.
    Bytes getColumnData(std::int32_t column, ConnectionItem& item) {
        if (static_cast<std::size_t>(column) - 1 != m_column || m_column == m_columnTypes.size()) [[unlikely]] {
            return seekColumn(column, item);
        }
        return step(item, true);
    }

    /// Goes to a row, counted from 0. Returns false when it can't be reached, with an error as `getColumnData`.
    bool moveToRow(std::int64_t row, ConnectionItem& item) {
        if (row == m_row.index + 1 && row < m_rowCount && m_column == m_columnTypes.size() && m_column != 0) {
            enterRow({row, m_offset});
        }
        return (row == m_row.index && !m_columnTypes.empty()) || seekRow(row, item);
    }

    /// Returns the bytes of the current row. When one of its types has no known size, they reach to the end of the
    /// data.
    Bytes getRow(ConnectionItem& item);
    /// Returns a walker over a copy of that row alone.
    ResultDataIterator overCopyOfRow(Bytes copy) const noexcept {
        ResultDataIterator walker(*this);
        walker.m_data = copy;
        walker.m_rowCount = 1;
        walker.m_mark = {};
        walker.enterRow({});
        return walker;
    }

    /// Walks to the end of the last row. Returns false, with an error, when the data ends anywhere else: the row count
    /// or a length is false then. Rows with a type of unknown size can't be measured, and pass.
    bool checkEnd(ConnectionItem& item);

    /// Remembers the current row: the way back to it, or to a row after it, then starts there and not at row 0.
    void markRow() noexcept { m_mark = m_row; }

private:
    struct RowStart {
        std::int64_t index = 0;
        std::uint32_t offset = 0;
    };

    /// Steps over the next value of the row and returns it. `isWanted` makes a failure an error of that column.
    Bytes step(ConnectionItem& item, bool isWanted) {
        const std::uint64_t available = m_data.size() - m_offset;
        const unsigned char* const value = m_data.data() + m_offset;
        const ValueForm& form = (*m_forms)[static_cast<std::size_t>(m_columnTypes[m_column])];
        const std::uint64_t size = available != 0 ? form.measure(value, available) : 1;
        if (size == 0 || size > available) [[unlikely]] {
            return refuse(size, item, isWanted);
        }
        m_lastValue = value;
        m_offset += static_cast<std::uint32_t>(size);
        ++m_column;
        return {value, static_cast<std::size_t>(size)};
    }

    void enterRow(RowStart row) noexcept {
        m_row = row;
        m_offset = row.offset;
        m_column = 0;
    }

    Bytes seekColumn(std::int32_t column, ConnectionItem& item);
    bool seekRow(std::int64_t row, ConnectionItem& item);
    bool stepToColumn(std::size_t index, ConnectionItem& item);
    [[gnu::cold]] bool refuseFurtherRow(ConnectionItem& item) const;
    [[gnu::cold]] Bytes refuse(std::uint64_t size, ConnectionItem& item, bool isWanted) const;

    Bytes m_data;
    ColumnTypes m_columnTypes;
    const ValueForms* m_forms = nullptr;
    std::int64_t m_rowCount = 0;

    RowStart m_row;
    RowStart m_mark;
    std::size_t m_column = 0;                    ///< The values of the current row that have been stepped over.
    std::uint32_t m_offset = 0;                  ///< After them; never after the data.
    const unsigned char* m_lastValue = nullptr;  ///< The last of them.
};

}  // namespace Corvane
