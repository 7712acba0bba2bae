// Rows that are encoded once and sent round and round.
#pragma once

#include <vector>

#include "testserver/reply.hpp"

namespace testserver {

/// An endless run of rows. Taking a chunk costs the same for any number of them.
class RepeatedRows {
public:
    /// There must be at least one row.
    explicit RepeatedRows(const std::vector<Bytes>& rows);

    /// Returns how many of the next `rows` fit into `room` bytes. The first always does.
    std::size_t countWithin(std::size_t rows, std::size_t room) const;

    /// Returns the bytes of the next rows, and goes past them.
    Excerpt take(std::size_t rows);

private:
    /// Where the row with this index begins, counted through all rounds.
    std::size_t offsetOf(std::size_t row) const;

    std::vector<std::size_t> m_offsets;    ///< Of each row in a round, and last that of its end.
    std::shared_ptr<const Bytes> m_block;  ///< Whole rounds, as many as the longest chunk has needed.
    std::size_t m_next = 0;                ///< A row of the first round.
};

}  // namespace testserver
