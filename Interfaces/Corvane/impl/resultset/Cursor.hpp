// Where a result set is in its result.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/resultset/FetchChunk.hpp"

namespace Corvane {

/// The chunk at hand, the row set that the application is on, and what is known of the end. The current row is the
/// first of the row set. The cursor only moves forward, and never fetches: its result set gives it the chunks.
class Cursor {
public:
    enum class Position : std::uint8_t { BeforeFirst, Inside, AfterLast };

    /// Where a row lies, seen from the chunk at hand.
    enum class Reach : std::uint8_t {
        Passed,
        InChunk,
        StartOfNextChunk,
        Further,
        BehindEnd,
    };

    static constexpr std::int64_t UNKNOWN_ROW_COUNT = -1;

    Cursor(ConnectionItem& item, const FetchChunk::Layout& layout) noexcept : m_item(item), m_chunk(item, layout) {}

    Position position() const noexcept { return m_position; }
    /// Has no rows before the first have come, and after the server has said that there are no more.
    FetchChunk& chunk() noexcept { return m_chunk; }
    const FetchChunk& chunk() const noexcept { return m_chunk; }
    /// 0 before the first row. After a row set that has crossed chunks, the row lies before the chunk.
    std::int64_t getCurrentRow() const noexcept { return m_currentRow; }
    /// Known once the chunk with the last row has come.
    std::int64_t getRowsInResultSet() const noexcept { return m_rowsInResultSet; }
    /// Whether the end has come as a reply without rows.
    bool isRowNotFound() const noexcept { return m_rowNotFound; }

    /// Returns the row that lies `distance` (0 or more) rows after the current one, or the highest number.
    std::int64_t rowAhead(std::int64_t distance) const noexcept {
        return distance > INT64_MAX - m_currentRow ? INT64_MAX : m_currentRow + distance;
    }

    Reach reachOf(std::int64_t row) const noexcept {
        if (row <= m_chunk.getEndRow()) {
            return row < m_chunk.getStartRow() ? Reach::Passed : Reach::InChunk;
        }
        if (m_chunk.isLast() || m_rowNotFound) {
            return Reach::BehindEnd;
        }
        return row == m_chunk.getEndRow() + 1 ? Reach::StartOfNextChunk : Reach::Further;
    }

    /// Starts the row set on a row of the chunk. Returns false, with an error, when the data doesn't lead there.
    bool moveTo(std::int64_t row) {
        if (!m_chunk.setRow(row)) {
            return false;
        }
        m_position = Position::Inside;
        m_currentRow = row;
        return true;
    }
    void moveAfterLast() noexcept { m_position = Position::AfterLast; }

    /// To be called before a row set goes on in the next chunk: keeps a copy of the current row, unless there is one.
    /// Throws `zemtc::bad_alloc`.
    void keepCurrentRow() {
        if (m_chunk.containsRow(m_currentRow) && m_chunk.walkTo(m_currentRow - m_chunk.getStartRow())) {
            m_keptRow.setRow(m_chunk.part(), m_item.getAllocator(), m_item);
            m_keptRowNumber = m_currentRow;
        }
    }
    /// Returns the chunk's rows, or the copy, with the walker on the current row. Returns null, with an error, when the
    /// row has gone or the data doesn't lead there.
    HeapResultSetPart* currentRowData() {
        if (m_chunk.containsRow(m_currentRow)) [[likely]] {
            // A fill has left the walker at the end of the row set.
            return m_chunk.walkTo(m_currentRow - m_chunk.getStartRow()) ? &m_chunk.part() : nullptr;
        }
        if (m_keptRowNumber == m_currentRow) {
            return &m_keptRow;
        }
        m_item.error().setRuntimeError(m_item, ErrorCode::ForwardOnly);
        return nullptr;
    }

    /// Makes the rows of `part` the chunk at hand, as `FetchChunk::load` does. Position and row set stay.
    void takeChunk(const Communication::Protocol::Part& part, std::int32_t connectionID) {
        m_chunk.load(part, connectionID);
        if (m_chunk.isLast()) {
            m_rowsInResultSet = m_chunk.getEndRow();
        }
    }
    /// Notes that a FETCH has found no more rows.
    void takeEnd() noexcept {
        m_chunk.clear();
        m_rowNotFound = true;
    }
    /// Notes that the execution has found no row.
    void takeEmptyResult() noexcept {
        m_rowNotFound = true;
        m_rowsInResultSet = 0;
    }
    /// Frees the rows.
    void clear() noexcept {
        m_chunk.clear();
        m_keptRow.release();
    }

private:
    ConnectionItem& m_item;
    FetchChunk m_chunk;
    HeapResultSetPart m_keptRow;
    std::int64_t m_keptRowNumber = 0;
    Position m_position = Position::BeforeFirst;
    bool m_rowNotFound = false;
    std::int64_t m_currentRow = 0;
    std::int64_t m_rowsInResultSet = UNKNOWN_ROW_COUNT;
};

}  // namespace Corvane
