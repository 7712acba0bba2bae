#pragma once

#include <chrono>
#include <cstdint>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

/// One run of `Connection::reconnect`: the attempts to connect, and the modes that the new session still lacks.
/// After a failure there is no session, and the connection is ready for the next run.
class Reconnection {
public:
    explicit Reconnection(Connection& connection) noexcept;

    /// Sets `id` to that of the new anchor. Errors go to the connection's diagnostics.
    Corvane_Retcode run(std::int32_t& id);

    /// For an operation that must wait, and holds the connection: `cancel` and `abort` end this wait as they end that
    /// between two attempts. Returns false when they have.
    static bool pause(Connection& connection, std::uint64_t milliseconds) noexcept;

private:
    using Clock = std::chrono::steady_clock;

    void prepare();
    Corvane_Retcode connectUntilBudgetIsSpent(std::int32_t& id);
    bool isHopeless(bool hadCookie);
    bool waitForNextAttempt(Clock::time_point start, std::chrono::seconds budget);
    /// Brings the new session up to the modes that the application wants.
    Corvane_Retcode sendModes(Corvane_Retcode resultOfConnect);
    Corvane_Retcode switchDDLAutocommitOff();

    Connection& m_connection;
    ConnectionSettings& m_settings;
    EncodedString m_hosts;
};

}  // namespace Corvane
