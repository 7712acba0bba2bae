// What the application's handles on large objects ask of their row set.
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using InterfacesCommon::TracedCall;

Corvane_Retcode RowSet::getData(LOB& lob, const LOBTarget& target, long long& position) {
    const TracedCall call(streamerOf(this), "RowSet::getData", this);
    return call.returns(getObject(lob.getColumn(), target.buffer, target.size, target.hostType, target.indicator,
                                  target.terminate, &position, lob.getRow(), /*existingLOBOnly=*/true));
}

Corvane_Retcode RowSet::findPattern(LOB& lob, const LOBPattern& pattern, long long& found) {
    const TracedCall call(streamerOf(this), "RowSet::getData(pattern)", this);
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << "::LOB SEARCH " << TraceResultSet{m_resultSet} << zemtc::endl
                   << "COLUMN:  " << lob.getColumn() << zemtc::endl
                   << "ROW   :  " << lob.getRow());
    seek(lob.getColumn(), nullptr);
    const Corvane_Retcode result = search(lob, pattern, found, m_resultSet);
    m_resultSet.getStatement().noteTransactionCount();
    return call.returns(error() ? error().getReturnCode() : result);
}

long long RowSet::getLength(LOB& lob) {
    const TracedCall call(streamerOf(this), "RowSet::getLength", this);
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << "::LOB GETLENGTH" << zemtc::endl
                   << "ROW   : " << lob.getRow() << zemtc::endl
                   << "COLUMN: " << lob.getColumn());
    return call.returns(ReadLOBHost::getLength(lob));
}

Corvane_Retcode RowSet::closeLOB(LOB& lob) {
    const TracedCall call(streamerOf(this), "RowSet::closeLOB", this);
    return call.returns(ReadLOBHost::closeLOB(lob));
}

Corvane_Retcode RowSet::setKeepAlive(bool keepAlive, LOB& lob, LOBData& variable, bool quiet) {
    const TracedCall call(streamerOf(this), "RowSet::setKeepAlive", this);
    TRACE_LINE(this, METHOD_DEBUG, "keepalive=" << keepAlive);
    if (!quiet) {
        TRACE_LINE(this, SQL_INFO,
                   zemtc::endl
                       << "::LOB KEEPALIVE " << (keepAlive ? "TRUE" : "FALSE") << zemtc::endl
                       << "ROW   : " << lob.getRow() << zemtc::endl
                       << "COLUMN: " << lob.getColumn());
    }
    const ReadLOBPtr readLOB = requireReadLOB(lob.getColumn(), lob.getRow());
    // The clone of a closed handle could be neither used nor closed, and would hold its cursor open.
    if (readLOB && keepAlive && lob.isOpen()) {
        variable = m_connection->keptLOBs().registerKeepAliveLOB(lob, *readLOB, m_resultSet.getResultSetID(), quiet);
    }
    return call.returns(readLOB ? CORVANE_OK : CORVANE_NOT_OK);
}

const char* RowSet::getStatementHashDirectForLOB() const {
    return m_resultSet.getStatement().getStatementHashDirect();
}

}  // namespace Corvane
