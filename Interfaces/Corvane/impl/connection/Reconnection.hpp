#pragma once

#include <chrono>
#include <cstdint>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

/// One run of `Connection::reconnect`: the attempts to connect, and the modes that the new session gets from the old.
/// After a failure there is no session, and the connection is ready for the next run.
class Reconnection {
public:
    explicit Reconnection(Connection& connection) noexcept;

    /// Sets `id` to that of the new anchor. Errors go to the connection's diagnostics.
    Corvane_Retcode run(std::int32_t& id);

private:
    using Clock = std::chrono::steady_clock;

    /// By default those of a new session.
    struct Modes {
        std::uint16_t isolationLevel = 1;
        bool ddlAutocommit = true;
        bool transactionDDL = true;
    };

    void prepare();
    Corvane_Retcode connectUntilBudgetIsSpent(std::int32_t& id);
    bool isHopeless(bool hadCookie);
    bool waitForNextAttempt(Clock::time_point start, std::chrono::seconds budget);
    Corvane_Retcode restoreModes(Corvane_Retcode resultOfConnect);
    Corvane_Retcode switchDDLAutocommitOff();
    void setModes(const Modes& modes) noexcept;

    Connection& m_connection;
    ConnectionSettings& m_settings;
    Modes m_modes;  ///< Of the lost session.
    const bool m_autocommit;
    EncodedString m_hosts;
};

}  // namespace Corvane
