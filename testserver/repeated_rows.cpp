#include "testserver/repeated_rows.hpp"

#include <algorithm>

namespace testserver {

RepeatedRows::RepeatedRows(const std::vector<Bytes>& rows) : m_offsets{0} {
    Bytes round;
    for (const Bytes& row : rows) {
        round += row;
        m_offsets.push_back(round.size());
    }
    m_block = std::make_shared<const Bytes>(std::move(round));
}

std::size_t RepeatedRows::offsetOf(std::size_t row) const {
    const std::size_t rowsOfRound = m_offsets.size() - 1;
    return row / rowsOfRound * m_offsets.back() + m_offsets[row % rowsOfRound];
}

std::size_t RepeatedRows::countWithin(std::size_t rows, std::size_t room) const {
    std::size_t fitting = std::min<std::size_t>(rows, 1);
    while (fitting < rows) {
        const std::size_t middle = rows - (rows - fitting) / 2;
        if (offsetOf(m_next + middle) - offsetOf(m_next) <= room) {
            fitting = middle;
        } else {
            rows = middle - 1;
        }
    }
    return fitting;
}

Excerpt RepeatedRows::take(std::size_t rows) {
    const std::size_t start = offsetOf(m_next);
    const std::size_t end = offsetOf(m_next + rows);
    while (m_block->size() < end) {
        m_block = std::make_shared<const Bytes>(*m_block + *m_block);
    }
    m_next = (m_next + rows) % (m_offsets.size() - 1);
    return {m_block, ByteView(*m_block).substr(start, end - start)};
}

}  // namespace testserver
