// The operations of `ConnectionItem` that need to know `Connection`.
#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

ConnectionItem::ConnectionItem(Connection* connection) noexcept
    : m_diag(connection->getAllocator(), connection->m_diag.warningAPIEnabled, connection->m_diag.enhancedWarnings),
      m_connection(connection),
      m_allocator(connection->getAllocator()),
      m_connectionItem(connection) {}

void ConnectionItem::observe(ReplyPacket& reply) {
    if (reply.getRawPacket() != nullptr) {
        updateServerStat(reply.GetFirstSegment());
    }
    m_connection->getPassportHandler().handleReturn();
}

}  // namespace Corvane
