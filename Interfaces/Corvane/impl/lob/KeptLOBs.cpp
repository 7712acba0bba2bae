#include "Interfaces/Corvane/impl/lob/KeptLOBs.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using InterfacesCommon::TracedCall;
using InterfacesCommon::tracepointer;

KeptLOBs::KeptLOBs(Connection& connection) noexcept
    : LOBHost(connection, connection.getAllocator()),
      ReadLOBHost(connection.getAllocator()),
      m_connection(connection),
      m_cursors(connection.getAllocator()) {}

LOBData KeptLOBs::registerKeepAliveLOB(const LOB& lob, const Conversion::ReadLOB& readLOB, const ResultSetID& id,
                                       bool quiet) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::registerKeepAliveLOB", &m_connection);
    zemtc::allocator& allocator = m_connection.getAllocator();
    const auto index = static_cast<std::int64_t>(m_connection.getNextLOBIndex());
    const auto value = zemtc::make_shared<Conversion::ReadLOB>(allocator, index, hostItem(), readLOB, id);
    const auto clone = zemtc::make_shared<LOB>(allocator, index, lob, hostItem());

    Cursor& cursor = m_cursors[id].get();
    addReadLOB(value);
    try {
        addLOB(clone);
    } catch (const zemtc::bad_alloc&) {
        removeReadLOB(*value);
        throw;
    }
    ++cursor.count;
    if (!quiet) {
        TRACE_LINE(m_connection, SQL_INFO,
                   "LOB CLONE LOB[column=" << lob.getColumn() << ", row=" << lob.getRow() << "] " << tracepointer(&lob)
                                           << " TO LOB[index=" << index << "] " << tracepointer(clone.get()));
    }
    return clone->variable();
}

bool KeptLOBs::needSession(std::int32_t id) const noexcept {
    return std::any_of(m_cursors.begin(), m_cursors.end(),
                       [=](const auto& entry) { return entry.first.connectionID == id && entry.second.count != 0; });
}

bool KeptLOBs::postponeClose(const ResultSetID& id) noexcept {
    const auto entry = m_cursors.find(id);
    if (entry == m_cursors.end() || entry->second.count == 0) {
        return false;
    }
    entry->second.closePending = true;
    return true;
}

Corvane_Retcode KeptLOBs::closeLOB(LOB& lob) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::closeLOB", &m_connection);
    TRACE_LINE(m_connection, SQL_INFO, "::LOB CLOSE (KEEPALIVE)" << zemtc::endl << "INDEX: " << lob.getRow());
    const ReadLOBPtr value = requireReadLOB(lob.getColumn(), lob.getRow());
    removeLOB(lob.getSerial());
    if (!value) {
        return call.returns(CORVANE_NOT_OK);
    }
    const ResultSetID& id = value->getResultSetID();
    TRACE_LINE(m_connection, SQL_INFO, "RESULT ID: " << id);
    removeReadLOB(*value);
    if (const auto entry = m_cursors.find(id); --entry->second.count == 0) {
        const bool isCloseDue = entry->second.closePending;
        m_cursors.erase(entry);
        if (isCloseDue) {
            m_connection.dropCursor(id, m_connection.diagnostics(), /*statement=*/nullptr);
        }
    }
    return call.returns(CORVANE_OK);
}

// A request that loses its session clears this object, so the list is taken out first.
void KeptLOBs::closeAll() {
    zemtc::map<ResultSetID, Cursor> cursors(m_connection.getAllocator());
    cursors.swap(m_cursors);
    clear();
    for (const auto& entry : cursors) {
        if (entry.second.closePending) {
            m_connection.dropCursor(entry.first, m_connection.diagnostics(), /*statement=*/nullptr, CommitFlag::Off);
        }
    }
}

void KeptLOBs::clear() noexcept {
    clearLOBs();
    clearReadLOBs();
    m_cursors.clear();
}

Corvane_Retcode KeptLOBs::getData(LOB& lob, const LOBTarget& target, long long& position) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::getData", &m_connection);
    TRACE_LINE(m_connection, SQL_INFO, "::LOB GETDATA (KEEPALIVE)" << zemtc::endl << "INDEX: " << lob.getRow());
    return call.returns(ReadLOBHost::getData(lob, target, position));
}

Corvane_Retcode KeptLOBs::findPattern(LOB& lob, const LOBPattern& pattern, long long& found) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::getData(pattern)", &m_connection);
    TRACE_LINE(m_connection, SQL_INFO, "::LOB SEARCH(KEEPALIVE) " << zemtc::endl << "INDEX:  " << lob.getRow());
    return call.returns(search(lob, pattern, found, hostItem()));
}

long long KeptLOBs::getLength(LOB& lob) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::getLength", &m_connection);
    TRACE_LINE(m_connection, SQL_INFO, "::LOB GETLENGTH (KEEPALIVE)" << zemtc::endl << "INDEX: " << lob.getRow());
    return call.returns(ReadLOBHost::getLength(lob));
}

}  // namespace Corvane
