#pragma once

#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/trace/Tracer.hpp"
#include "include/Corvane.h"
#include "zemt/shared_ptr.hpp"
#include "zemt/string.hpp"

namespace Corvane {

class ClientInfo;
class ConnectionItem;
class ConnectProperties;
struct LogonData;
struct ServerIdentity;

/// The tracer that a connection has of its own: its life, what it is told about the connection, and where the
/// application sends it. It follows the runtime's tracer until it is given options. Where there is no memory for one,
/// the connection goes on with the environment's, and all of this does nothing.
class ConnectionTracer {
public:
    using TraceCallback = Tracer::TraceCallback;

    /// Counts the connections of the process from 1.
    static std::uint64_t nextConnectionNumber() noexcept;

    /// `connection` gets the errors. The others are its parts by which the trace is filtered.
    ConnectionTracer(ConnectionItem& connection, std::uint64_t connectionNumber, const LogonData& logon,
                     const ServerIdentity& server, const ClientInfo& clientInfo) noexcept;

    /// Makes the tracer. Returns the one that the connection is to use: this one, or else what it has used so far.
    Tracer* allocateConnTracer(Tracer* parent) noexcept;
    /// Ends the trace. The connection must use another tracer from then on.
    void clearConnTracer() noexcept;

    std::uint64_t connectionNumber() const noexcept { return m_connectionNumber; }
    /// For the sessions, which may outlive the connection; may be empty.
    const zemtc::shared_ptr<Tracer>& shared() const noexcept { return m_tracer; }

    // What about.

    /// Tells the tracer the connection's ids and users anew, after one of them has changed.
    void refreshTraceFilter() noexcept;
    /// The same when a connect has given the connection its ids, by which the trace file may be named.
    void refreshTraceFilename() noexcept;
    /// The hash of the running statement; may be null.
    void setCurrentStatementHash(const char* hash);
    /// The session's user after a switch that no reconnect can repeat. While it is empty, that of the logon counts.
    EncodedString& sqlUser() noexcept { return m_sqlUser; }

    // Where to.

    /// Obeys the properties "traceFile" and "traceOptions". Fails for any file but standard output and standard error.
    Corvane_Retcode startConnectionTracing(const ConnectProperties& properties);
    /// Sends the trace to `callback`. Null, or options that switch nothing on, remove it. Returns CORVANE_OK.
    Corvane_Retcode setTraceCallback(TraceCallback callback, const char* options, void* context);
    /// Keeps the trace in memory. Options that switch nothing on end that. Returns CORVANE_OK.
    Corvane_Retcode enableTraceBuffering(const char* options);
    /// Forgets the callback or the buffer. Throws `zemtc::bad_alloc`.
    void forgetOwnDestinations();

private:
    void describe(void (Tracer::*refresh)(const TraceIdentity&)) noexcept;

    ConnectionItem& m_connection;
    const std::uint64_t m_connectionNumber;
    const LogonData& m_logon;
    const ServerIdentity& m_server;
    const ClientInfo& m_clientInfo;

    zemtc::shared_ptr<Tracer> m_tracer;
    zemtc::string m_currentStatementHash;
    EncodedString m_sqlUser;
};

}  // namespace Corvane
