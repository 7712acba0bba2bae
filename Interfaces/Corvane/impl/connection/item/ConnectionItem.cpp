// What an item does by itself. What it asks of its connection is in ../ConnectionItems.cpp.
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ReplyOptionParts.hpp"
#include "protocol/Segment.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::StatementContextEnum;
using Communication::Protocol::StatementContextPart;
using InterfacesCommon::tracepointer;

std::int64_t read(StatementContextPart& part, StatementContextEnum statistic) noexcept {
    return part.findOption(statistic) == Communication::Protocol::PI_OK ? part.getOptionBigIntValue() : 0;
}

/// The numbers are the server's word, so sums and differences wrap rather than overflow.
std::int64_t wrappingSum(std::int64_t left, std::int64_t right) noexcept {
    return static_cast<std::int64_t>(static_cast<std::uint64_t>(left) + static_cast<std::uint64_t>(right));
}

void traceCheck(const ConnectionItem& item, const char* what, const char* name, const Error& list) {
    if (zemtc::ostream* const stream = traceStream(item, Channel::METHOD_DEBUG)) {
        *stream << "::APPLICATION CHECKING " << what << " ON CONNECTIONITEM " << tracepointer(&item) << zemtc::endl
                << name << '=';
        list.sqltrace(*stream);
        *stream << zemtc::endl;
    }
}

std::int64_t traced(const ConnectionItem& item, const char* what, const char* label, std::int64_t value,
                    const char* unit) {
    TRACE_LINE(item, SQL_INFO,
               "::GET SERVER " << what << " OF " << label << ' ' << tracepointer(&item) << ": " << value << unit);
    return value;
}

}  // namespace

const Error& ConnectionItem::applicationCheckError() const {
    traceCheck(*this, "ERROR", "m_diag.errs", m_diag.errors);
    return m_diag.errors;
}

const Warns& ConnectionItem::applicationCheckWarnings() const {
    traceCheck(*this, "WARNINGS", "m_diag.warns", m_diag.warnings);
    return m_diag.warnings;
}

Corvane_Retcode ConnectionItem::assertNotReconnected() const {
    if (!m_reconnected) {
        return CORVANE_OK;
    }
    TRACE_FORCED(this, DISTRIBUTION_ERROR,
                 "::RECONNECT ERROR SET - assertNotReconnected - " << InterfacesCommon::currenttime << ' '
                                                                   << tracepointer(m_connection));
    m_diag.errors.setRuntimeError(getTracer(), ErrorCode::SessionReconnected);
    return CORVANE_NOT_OK;
}

void ConnectionItem::updateServerStat(const Communication::Protocol::ReplySegment& segment) {
    using namespace Communication::Protocol;
    if (!segment.isValid()) {
        return;
    }
    StatementContextPart part(segment.FindPart(PartKindEnum::STATEMENT_CONTEXT));
    if (!part.isValid()) {
        return;
    }
    const std::int64_t processingTime = read(part, StatementContextEnum::ServerProcessingTime);
    const std::int64_t cpuTime = read(part, StatementContextEnum::ServerCPUTime);
    const std::int64_t memoryUsage = read(part, StatementContextEnum::ServerMemoryUsage);
    m_serverProcessingTime = wrappingSum(m_serverProcessingTime, processingTime);
    m_serverCPUTime = wrappingSum(m_serverCPUTime, cpuTime);
    m_serverMemoryUsage = std::max(m_serverMemoryUsage, memoryUsage);

    if (zemtc::ostream* const stream = traceStream(this, Channel::SQL_DEBUG)) {
        *stream << "SERVER STATISTICS UPDATE OF " << tracepointer(this) << zemtc::endl
                << "  PROCESSING TIME INCREASED TO " << m_serverProcessingTime << " BY " << processingTime << " USEC"
                << zemtc::endl
                << "  CPU TIME INCREASED TO " << m_serverCPUTime << " BY " << cpuTime << " USEC" << zemtc::endl
                << "  PEAK MEMORY USAGE INCREASED TO " << m_serverMemoryUsage << " BY "
                << static_cast<std::uint64_t>(m_serverMemoryUsage) - static_cast<std::uint64_t>(memoryUsage) << " BYTES"
                << zemtc::endl;
    }
}

void ConnectionItem::resetServerStat() {
    TRACE_LINE(this, SQL_DEBUG, "SERVER STATISTICS RESET OF " << tracepointer(this));
    m_serverProcessingTime = 0;
    m_serverCPUTime = 0;
    m_serverMemoryUsage = 0;
}

std::int64_t ConnectionItem::getServerProcessingTime(const char* label) const {
    return traced(*this, "PROCESSING TIME", label, m_serverProcessingTime, " USEC");
}

std::int64_t ConnectionItem::getServerCPUTime(const char* label) const {
    return traced(*this, "CPU TIME", label, m_serverCPUTime, " USEC");
}

std::int64_t ConnectionItem::getServerMemoryUsage(const char* label) const {
    return traced(*this, "PEAK MEMORY USAGE", label, m_serverMemoryUsage, " BYTES");
}

}  // namespace Corvane
