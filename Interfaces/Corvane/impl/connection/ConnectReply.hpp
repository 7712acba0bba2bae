// The reply to a connect, in which the server says what it is and what it supports.
#pragma once

#include "include/Corvane.h"
#include "protocol/ConnectOptionsPart.hpp"
#include "protocol/Numbers.hpp"
#include "protocol/Segment.hpp"

namespace Corvane {

class Connection;
class ConnectionSettings;
class ConnectProperties;
class EncodedString;
class Error;
class PhysicalConnection;
struct LogonData;
struct ServerIdentity;

/// What every session takes from its reply. Nothing of it reaches the connection, which gets the trace.
class ConnectReply {
public:
    using Segment = Communication::Protocol::ReplySegment;

    ConnectReply(Connection& connection, PhysicalConnection& session, const Segment& segment) noexcept;

    bool hasOptions() const noexcept { return m_options.isValid(); }
    /// Sets `dbsid` to what tells one database from another, if the server has said it.
    void setDBSIDFromConnectOptions(EncodedString& dbsid);
    /// Takes the session's id and its compression. Returns CORVANE_NOT_OK, without an error, when there are no options.
    Corvane_Retcode evaluateConnectOptions();
    void setReattachTokenFromConnectReply();
    /// Records that the server has not told its place in the topology.
    void setVolumeZeroError(Error& errors) const;

protected:
    bool takeSessionOptions();

    Connection& m_connection;
    ConnectionSettings& m_settings;
    PhysicalConnection& m_session;
    const Segment m_segment;
    Communication::Protocol::ConnectOptionsPart m_options;
};

/// The anchor's reply, by which the settings of the whole connection are agreed with the server.
class AnchorReply : public ConnectReply {
public:
    /// The properties and the logon data are those of `connection`, which also gets the errors.
    AnchorReply(Connection& connection, PhysicalConnection& session, const Segment& segment,
                ConnectProperties& properties, LogonData& logon) noexcept
        : ConnectReply(connection, session, segment), m_properties(properties), m_logon(logon) {}

    void takeServerIdentity(ServerIdentity& server);
    /// Comes before the reply's topology is read, which depends on it.
    void evaluateQSRAndSMVRConnectOptions();
    /// Comes after that, with the number of servers of one site. Sets `forceReconnect` when the connect has to start
    /// over, because the client must ask for something else.
    Corvane_Retcode evaluateConnectOptions(int nodeCount, bool& forceReconnect);

private:
    using DistributionMode = Communication::Protocol::DistributionMode;

    bool evaluateEnhancedWarnings();
    void negotiateDistribution(int nodeCount, bool& forceReconnect);
    void updateDistributionMode(DistributionMode mode, int nodeCount, bool& forceReconnect);
    void evaluateClientSideEncryption(bool& forceReconnect);
    void updateClientsideEncryptionVersion(bool& forceReconnect);

    ConnectProperties& m_properties;
    LogonData& m_logon;
};

}  // namespace Corvane
