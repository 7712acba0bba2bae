#include "Interfaces/Corvane/impl/connection/RoutingInfo.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/RoutingParts.hpp"
#include "protocol/Segment.hpp"

namespace Corvane {

RoutingInfo::RoutingInfo(Connection& connection, zemtc::allocator& allocator) noexcept
    : ConnectionItem(&connection), m_entries(allocator) {}

void RoutingInfo::add(Type type, const char* text, bool flag) {
    const std::string_view remark = text != nullptr ? text : "";
    if (std::any_of(m_entries.begin(), m_entries.end(),
                    [&](const Entry& entry) { return entry.type == type && entry.text.view() == remark; })) {
        TRACE_LINE(this, SQL_DEBUG, "In RoutingInfo::add - skipping duplicate: " << remark);
    } else if (m_entries.size() >= MAX_ENTRIES) {
        TRACE_LINE(this, SQL_WARNING,
                   "In RoutingInfo::add and there are already " << MAX_ENTRIES << " reasons stored.");
        TRACE_LINE(this, SQL_WARNING, "Skip adding: " << remark);
    } else {
        m_entries.push_back({type, zemtc::string(remark, m_entries.get_allocator()), flag});
    }
}

Corvane_Retcode RoutingInfo::addRoutingInfoPart(Communication::Protocol::RequestSegment& segment, ConnectionItem& item,
                                                Diagnostics& diagnostics) {
    using namespace Communication::Protocol;
    if (m_entries.empty()) {
        return CORVANE_OK;
    }

    ClientRoutingInfoPart part(segment.AddPart(PartKindEnum::CLIENT_ROUTING_INFO));
    const auto fits = [&](const Entry& entry) {
        if (entry.type < Type::AA_FALLBACK_REASON || entry.type > Type::GENERAL_ROUTING_REASON) {
            TRACE_LINE(this, METHOD_WARNING,
                       "Unhandled ClientRoutingInfoDescriptionType: " << static_cast<std::int32_t>(entry.type));
            return true;
        }
        return part.addLine(entry.type, entry.text.c_str(), entry.text.size(), entry.flag) == PI_OK;
    };
    if (!std::all_of(m_entries.begin(), m_entries.end(), fits)) {
        TRACE_LINE(this, SQL_ERROR, "RoutingInfo::addRoutingInfoPart got PACKET_EXHAUSTED");
        diagnostics.errors.setRuntimeError(item, ErrorCode::PacketExhausted);
        clear();
        return CORVANE_BUFFER_FULL;
    }
    segment.ClosePart(part);
    return CORVANE_OK;
}

}  // namespace Corvane
