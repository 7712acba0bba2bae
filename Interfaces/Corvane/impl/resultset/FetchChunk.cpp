#include "Interfaces/Corvane/impl/resultset/FetchChunk.hpp"

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using Communication::Protocol::Part;
using Communication::Protocol::PartAttributesEnum;
using Communication::Protocol::PartKindEnum;
using InterfacesCommon::TracedCall;

void FetchChunk::load(const Part& part, std::int32_t connectionID) {
    const TracedCall call(streamerOf(m_item), "FetchChunk::FetchChunk", this);
    if (part.getPartKind() == PartKindEnum::RESULTSET) {
        m_part.set(connectionID, part, m_layout.dataFormatVersion, m_item.getAllocator(), m_layout.columnTypes);
    } else {
        m_part.release();
    }
    initialize(part);
}

void FetchChunk::initialize(const Part& part) {
    const TracedCall call(streamerOf(m_item), "FetchChunk::initialize", this);
    m_startRow += m_rowCount;
    m_rowCount = part.getArgumentCount();
    m_position = 0;
    m_isLast = part.hasAttribute(PartAttributesEnum::LAST_PACKET);
    m_isClosed = part.hasAttribute(PartAttributesEnum::RESULTSET_CLOSED) || (m_isLast && m_layout.closeOnLast);
    if (m_layout.maxRows > 0 && m_layout.maxRows <= getEndRow()) {
        m_rowCount = m_layout.maxRows + 1 - m_startRow;
        m_isLast = true;
    }
    TRACE_LINE(m_item, SQL_INFO,
               "FETCH BUFFER START: " << m_startRow << zemtc::endl
                                      << "FETCH BUFFER END  : " << getEndRow());
}

void FetchChunk::clear() noexcept {
    m_part.release();
    m_startRow += m_rowCount;
    m_rowCount = 0;
    m_position = 0;
    m_isLast = false;
    m_isClosed = false;
}

bool FetchChunk::setRow(std::int64_t row) {
    const TracedCall call(streamerOf(m_item), "FetchChunk::setRow", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "row=" << row << zemtc::endl;
    }
    if (!containsRow(row)) {
        return call.returns(false);
    }
    m_position = row - m_startRow;
    if (!walkTo(m_position)) {
        return call.returns(false);
    }
    m_part.iterator().markRow();
    return call.returns(true);
}

bool FetchChunk::reportFailedWalk() {
    if (m_item.error().getErrorCode() != SqlCode::BAD_RESULT_DATA) {
        m_item.error().setRuntimeError(m_item, ErrorCode::ResultSetMoveFailed);
    }
    return false;
}

}  // namespace Corvane
