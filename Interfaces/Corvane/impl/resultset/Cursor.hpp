// Where a result set stands in its result.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/resultset/FetchChunk.hpp"

namespace Corvane {

/// The chunk at hand, the row set that the application is on, and what is known of the end. It only moves forward, and
/// never fetches: its result set gives it the chunks.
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

    Cursor(ConnectionItem& item, const FetchChunk::Layout& layout) noexcept : m_chunk(item, layout) {}

    Position position() const noexcept { return m_position; }
    /// Has no rows before the first have come, and after the server has said that there are no more. While the position
    /// is `Inside` it has.
    FetchChunk& chunk() noexcept { return m_chunk; }
    const FetchChunk& chunk() const noexcept { return m_chunk; }
    /// The first row of the row set. It lies before the chunk after a row set that has crossed chunks.
    std::int64_t getRowSetStartRow() const noexcept { return m_rowSetStartRow; }
    /// Known once the chunk with the last row has come.
    std::int64_t getRowsInResultSet() const noexcept { return m_rowsInResultSet; }
    /// Whether the end has come as a reply without rows.
    bool isRowNotFound() const noexcept { return m_rowNotFound; }

    /// Returns the row that lies `distance` (0 or more) rows behind the start of the row set, or the highest number.
    std::int64_t rowAhead(std::int64_t distance) const noexcept {
        return distance > INT64_MAX - m_rowSetStartRow ? INT64_MAX : m_rowSetStartRow + distance;
    }

    Reach reachOf(std::int64_t row) const noexcept {
        if (row <= m_chunk.getEndRow()) {
            return row < m_chunk.getStartRow() ? Reach::Passed : Reach::InChunk;
        }
        if (m_chunk.isLast()) {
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
        m_rowSetStartRow = row;
        return true;
    }
    void moveAfterLast() noexcept { m_position = Position::AfterLast; }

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
        moveAfterLast();
    }
    /// Notes that the execution has found no row.
    void takeEmptyResult() noexcept {
        m_rowNotFound = true;
        m_rowsInResultSet = 0;
    }

private:
    FetchChunk m_chunk;
    Position m_position = Position::BeforeFirst;
    bool m_rowNotFound = false;
    std::int64_t m_rowSetStartRow = 1;
    std::int64_t m_rowsInResultSet = UNKNOWN_ROW_COUNT;
};

}  // namespace Corvane
