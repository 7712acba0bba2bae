#pragma once

#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

/// While it lives, a session that is chosen for a write may join the distributed transaction with its next request,
/// which saves the round trip of an XA JOIN.
class ImplicitJoinScope {
public:
    explicit ImplicitJoinScope(Connection& connection) : m_connection(connection) {
        if (connection.isImplicitJoinActive()) {
            connection.setAndTraceImplicitJoinStatus(Connection::ImplicitJoinStatus::Possible);
        }
    }
    ImplicitJoinScope(const ImplicitJoinScope&) = delete;
    ImplicitJoinScope& operator=(const ImplicitJoinScope&) = delete;
    ~ImplicitJoinScope() {
        m_connection.setAndTraceImplicitJoinStatus(Connection::ImplicitJoinStatus::None);
        m_connection.transaction().clearWriteTransactionCandidates();
    }

private:
    Connection& m_connection;
};

}  // namespace Corvane
