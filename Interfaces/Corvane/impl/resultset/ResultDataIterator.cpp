#include "Interfaces/Corvane/impl/resultset/ResultDataIterator.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"

namespace Corvane {

ResultDataIterator::Bytes ResultDataIterator::seekColumn(std::int32_t column, ConnectionItem& item) {
    if (column <= 0 || static_cast<std::size_t>(column) > m_columnTypes.size()) {
        return {};
    }
    const std::size_t index = static_cast<std::size_t>(column) - 1;
    if (index + 1 == m_column) {
        return {m_lastValue, m_data.data() + m_offset};
    }
    if (index < m_column) {
        enterRow(m_row);
    }
    return stepToColumn(index, item) ? step(item, true) : Bytes();
}

bool ResultDataIterator::seekRow(std::int64_t row, ConnectionItem& item) {
    if (row < 0 || row > m_rowCount || m_columnTypes.empty()) {
        return false;
    }
    if (row < m_row.index) {
        enterRow(m_mark.index <= row ? m_mark : RowStart());
    }
    while (m_row.index < row) {
        if (!stepToColumn(m_columnTypes.size(), item)) {
            return false;
        }
        if (m_row.index + 1 == m_rowCount) {
            return refuseFurtherRow(item);
        }
        enterRow({m_row.index + 1, m_offset});
    }
    return true;
}

ResultDataIterator::Bytes ResultDataIterator::getRow(ConnectionItem& item) {
    const bool isMeasured = stepToColumn(m_columnTypes.size(), item);
    return {m_data.data() + m_row.offset, isMeasured ? m_data.data() + m_offset : m_data.data() + m_data.size()};
}

bool ResultDataIterator::checkEnd(ConnectionItem& item) {
    const auto isUnknown = [this](Communication::Protocol::DataTypeCodeEnum type) {
        return (*m_forms)[static_cast<std::size_t>(type)].kind == ValueForm::Kind::Unknown;
    };
    if (m_columnTypes.empty() || std::any_of(m_columnTypes.begin(), m_columnTypes.end(), isUnknown)) {
        return true;
    }
    return seekRow(m_rowCount - 1, item) && stepToColumn(m_columnTypes.size(), item) &&
           (m_offset == m_data.size() || refuseFurtherRow(item));
}

bool ResultDataIterator::stepToColumn(std::size_t index, ConnectionItem& item) {
    while (m_column < index) {
        if (step(item, false).empty()) {
            return false;
        }
    }
    return true;
}

bool ResultDataIterator::refuseFurtherRow(ConnectionItem& item) const {
    item.error().setRuntimeError(item, ErrorCode::RowPastResultData, m_rowCount + 1, m_rowCount);
    return false;
}

ResultDataIterator::Bytes ResultDataIterator::refuse(std::uint64_t size, ConnectionItem& item, bool isWanted) const {
    if (size == 0) {
        return {};
    }
    const std::uint64_t end = m_offset + size;
    const std::uint64_t dataSize = m_data.size();
    if (isWanted) {
        item.error().setFieldError(item, static_cast<std::int32_t>(m_column), ErrorCode::PositionPastResultData, end,
                                   dataSize);
    } else {
        item.error().setRuntimeError(item, ErrorCode::PositionPastResultData, end, dataSize);
    }
    return {};
}

}  // namespace Corvane
