// One block of the rows of a result: those that one reply has brought.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/resultset/HeapResultSetPart.hpp"

namespace Corvane {

/// Keeps a copy of the rows, their place in the result, and a current row. Rows are numbered from 1 in the whole
/// result. One object serves for all chunks of a result, each of which takes over the buffer of the one before.
class FetchChunk {
public:
    /// What all chunks of a result have in common.
    struct Layout {
        ResultDataIterator::ColumnTypes columnTypes;  ///< They must outlive the chunk.
        std::int32_t dataFormatVersion = 1;
        std::int64_t maxRows = 0;  ///< The row limit; 0 or less for none.
        bool closeOnLast = false;  ///< The server closes the cursor by itself when it sends the last rows.
    };

    /// A chunk without rows. `item` gives the allocator and the trace, and gets the errors of moves.
    FetchChunk(ConnectionItem& item, const Layout& layout) noexcept : m_item(item), m_layout(layout) {}

    /// Replaces the rows by those of `part`, which has at least one, and is on the first. They follow the present
    /// ones in the result. Of a part that is no RESULTSET only the count is taken, so none of its rows can be reached.
    /// Throws `zemtc::bad_alloc`, and has changed nothing then.
    void load(const Communication::Protocol::Part& part, std::int32_t connectionID);
    /// Frees the rows.
    void clear() noexcept;

    bool hasRows() const noexcept { return m_rowCount != 0; }
    /// Without the rows after the row limit, which the part still holds.
    std::int64_t getRowCount() const noexcept { return m_rowCount; }
    std::int64_t getStartRow() const noexcept { return m_startRow; }
    std::int64_t getEndRow() const noexcept { return m_startRow + m_rowCount - 1; }
    std::int64_t getCurrentRow() const noexcept { return m_startRow + m_position; }
    /// The current row, counted from 0 within the chunk.
    std::int64_t getPosition() const noexcept { return m_position; }
    /// Whether the chunk holds the last row of the result.
    bool isLast() const noexcept { return m_isLast; }
    /// Whether the server has closed the cursor with this chunk.
    bool isClosed() const noexcept { return m_isClosed; }
    /// Returns the bytes of data for each row; 0 without rows or data.
    std::int64_t getAverageRowSize() const noexcept { return hasRows() ? m_part.getBufferLength() / m_rowCount : 0; }

    bool containsRow(std::int64_t row) const noexcept { return m_startRow <= row && row <= getEndRow(); }

    /// Makes `row` the current one. Returns false, without an error or any change, when the chunk doesn't contain it.
    /// When the data doesn't lead to it, it is the current row all the same, and the result is that of `walkTo`.
    bool setRow(std::int64_t row);

    /// Puts the walker of the part on a row of the chunk, counted from 0; the current row stays. Returns false, with
    /// an error, when the data doesn't lead there.
    bool walkTo(std::int64_t position) { return m_part.iterator().moveToRow(position, m_item) || reportFailedWalk(); }

    /// To be called before the chunk is left behind. Returns false, with an error, when its data holds more or fewer
    /// rows than the server has counted. What follows the row limit doesn't matter. The current row stays.
    bool checkEnd() { return getEndRow() == m_layout.maxRows || m_part.iterator().checkEnd(m_item); }

    HeapResultSetPart& part() noexcept { return m_part; }

private:
    void initialize(const Communication::Protocol::Part& part);
    [[gnu::cold]] bool reportFailedWalk();

    ConnectionItem& m_item;
    const Layout m_layout;
    HeapResultSetPart m_part;
    std::int64_t m_startRow = 1;
    std::int64_t m_rowCount = 0;
    std::int64_t m_position = 0;
    bool m_isLast = false;
    bool m_isClosed = false;
};

}  // namespace Corvane
