#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>

#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

class LocationManager;
class SessionLogon;
struct ProxyOptions;

/// The road of one connect from the list of servers to the first session, the anchor.
///
/// The servers are tried in order. One that can't be reached, falls silent or is of the wrong site or role gives way to
/// the next; one that redirects is replaced by its target; one that refuses the logon ends the search, so that a wrong
/// password is tried only once. When what a server announces changes what the client must ask for, all starts over, at
/// most twice. In Orvik ZULM mode it also starts over, three times in all, when none of the servers would do.
///
/// The environment marks the servers that could not be reached, and has the next connect try them last. When that keeps
/// programs from a server that is up again, the marks are taken back.
///
/// Failures are in the connection's diagnostics. Exceptions pass, and leave no socket open.
class AnchorSearch {
public:
    AnchorSearch(Connection& connection, bool isReconnect);
    AnchorSearch(const AnchorSearch&) = delete;
    AnchorSearch& operator=(const AnchorSearch&) = delete;
    /// Closes a session that was not taken.
    ~AnchorSearch() { dropSession(); }

    /// Reads site type, role and time limit from the checked properties. Fails when they contradict each other.
    Corvane_Retcode prepare();

    /// Traces what is asked for, and searches unless `preparation` is a failure, which it returns.
    Corvane_Retcode obtainAnchorConnection(Corvane_Retcode preparation);

    /// After a success: the session, which is logged on and not yet in the connection's set.
    const Connection::SessionPtr& anchor() const noexcept { return m_session; }
    Connection::SessionPtr takeAnchor() noexcept { return std::exchange(m_session, {}); }

    /// For a connect that has failed after the search, with the session `anchor`.
    void onUselessAnchor(const PhysicalConnection& anchor);

private:
    using LocationPtr = zemtc::smart_ptr<Location>;

    /// What became of one attempt.
    enum class Attempt { Connected, GoOn, Failed };

    /// Whether a server that the application has named has the port of the cloud, which speaks only TLS.
    bool checkCloudIsPort443() const;
    void traceRequest() const;
    void traceProxy(zemtc::ostream& stream, const ProxyOptions& options) const;
    bool listLocations();
    Attempt walk();
    bool hasCoordinatorChanged() const;
    Corvane_Retcode failWithoutSession();

    Attempt connectToLocation();
    Attempt leaveUnreachableLocation();
    void stepOn();
    Attempt failWithTimeout();
    void passTurnOn();
    void mark(Location& server);
    void unmark(Location& server);
    void takeMarksBack();
    bool isSuitable(const Location& location);

    bool getPhysicalConnection(const LocationPtr& location, const support::StopWatch& watch, bool databaseNameLookup);
    bool followDatabaseName(const support::StopWatch& watch);

    /// A failure that sets `redirectTarget` is a redirect. After one that sets `isLost` the next server may do better.
    Corvane_Retcode doConnection(LocationPtr& redirectTarget, bool& isLost);
    Corvane_Retcode cloudRedirectHelper(LocationPtr& redirectTarget);
    Corvane_Retcode onRefusal(const SessionLogon& logon);
    Corvane_Retcode evaluateReply(const SessionLogon& logon);

    LocationPtr makeLocation(std::string_view host, std::uint16_t port) const;
    bool isProperty(const char* key, const char* word) const;
    /// Makes sure that a failure has an error: the diagnostics may hold nothing but warnings.
    void requireFailure();
    void dropSession() noexcept;

    template <class... Arguments>
    void setError(ErrorCode code, const Arguments&... arguments) {
        m_errors.setRuntimeError(m_connection, code, arguments...);
    }

    Connection& m_connection;
    ConnectionSettings& m_settings;
    ConnectProperties& m_properties;
    LogonData& m_logon;
    Error& m_errors;
    LocationManager& m_locationManager;
    const bool m_isReconnect;

    // For the whole connect.
    support::StopWatch m_watch;
    Connection::SiteType m_requestedSiteType = Connection::SiteType::NONE;
    Connection::SMVRRole m_requestedRole = Connection::SMVRRole::NONE;
    Connection::SiteType m_workerSiteType = Connection::SiteType::NONE;  ///< Of a worker that ORVIKZULM has refused.

    // For one walk through the list.
    Connection::Locations m_listed;     ///< The servers of the list, in the order in which they are tried.
    Connection::Locations m_locations;  ///< The same, but for redirects that have been followed.
    std::size_t m_position = 0;
    ServerSiteReplicaVolumeID m_coordinator;  ///< As known when the list was made.
    LocationPtr m_preferredLocation;          ///< The one that has redirected, to fall back to.
    Error m_lastError;                        ///< Of the attempt before.
    bool m_metWrongSiteType = false;
    bool m_metWrongRole = false;

    // For one server of the list.
    std::optional<std::size_t> m_triedPosition;
    std::uint32_t m_timeLeftAtFirst = 0;  ///< Of a limited `m_watch`.

    // For one attempt.
    Connection::SessionPtr m_session;
    bool m_hasWarnings = false;
    bool m_forceReconnect = false;
};

}  // namespace Corvane
