// One server session of a logical connection:
//
//     open -> [getCoordinatorIndexServerByDBName] -> authenticate -> request, receive, ... -> close
//
// After a failed `request` or `receive`, a failed heartbeat or a fork, both fail at once until the next `open`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "BasisClient/Synchronization/SpinLock.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PacketSize.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"
#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "Interfaces/Corvane/impl/transport/Traffic.hpp"
#include "protocol/Layout.hpp"
#include "zemt/vector.hpp"

namespace support {
struct StopWatch;
}

namespace zemtc {
class exception;
}

namespace Corvane {

class ConnectProperties;
class Error;
class LocationManager;
class PhysicalConnectionOwner;
class SessionVariableCacheDelta;
struct Diagnostics;

/// Lives in a `zemtc::shared_ptr`. The application's thread, the idle thread and a cancelling thread share it.
///
/// The recursive `mutex` is held for the whole of `open`, `authenticate`, `request`, `receive`, `close` and whatever
/// touches the saved error. `abort`, `killConnection` and the readers of members never wait for it. Whoever gives a
/// session up closes it first: the idle thread may hold the last reference, and a closed session touches nothing of its
/// connection.
class PhysicalConnection : public TracerSource {
public:
    using CommunicationPtr = Runtime::CommunicationPtr;
    using DeltaPtr = zemtc::shared_ptr<SessionVariableCacheDelta>;
    using DroppedStatements = zemtc::vector<StatementID>;

    /// Not connected. It traces to the runtime's tracer until `setConnTracer`. The delta may be empty.
    PhysicalConnection(std::int32_t clientConnectionID, const RuntimeItem& item, LocationManager& locationManager,
                       zemtc::smart_ptr<Location> location, const DeltaPtr& variableCacheDelta, bool qsrRouted,
                       bool smvrRouted);
    PhysicalConnection(const PhysicalConnection&) = delete;
    PhysicalConnection& operator=(const PhysicalConnection&) = delete;
    ~PhysicalConnection() override;

    // ---- Life

    /// Opens the transport within the time of `watch`, and adds the time that it took to `connectTime` unless that is
    /// null. A further session (`isAdditional`, or a routed one) names the anchor and the primary session to the
    /// server, unless it is being reattached. A failure is in `diagnostics` and marks the location unreachable.
    Corvane_Retcode open(PhysicalConnectionOwner& owner, Diagnostics& diagnostics, const support::StopWatch& watch,
                         std::int64_t* connectTime, bool isAdditional, bool isReattach);

    /// Sets `url` to "znvq:remote://host:port/KEY=value&KEY=value", as a secure string, and `hostPort` to the address
    /// in it, which another connection may change meanwhile. A property that this text can't carry is left out.
    Corvane_Retcode getConnectionURL(EncodedString& url, EncodedString& hostPort, const ConnectProperties& properties,
                                     Diagnostics& diagnostics);

    /// Asks the open session's server where the database runs: here (`isConnected`), or at `host` and `port`. A host
    /// that is no address reads as empty, an impossible port as 0; `host` is left alone when the reply names none.
    /// Leaves the rest of `watch` behind as the communication time-out. Throws ERR_CORVANE_PROTOCOL_ERROR for a
    /// malformed reply.
    Corvane_Retcode getCoordinatorIndexServerByDBName(PhysicalConnectionOwner& owner, const EncodedString& databaseName,
                                                      const EncodedString& networkGroup, bool& isConnected,
                                                      std::int32_t& port, zemtc::string& host,
                                                      const support::StopWatch& watch, zemtc::allocator& allocator,
                                                      Diagnostics& diagnostics);

    /// Logs on, and sets `userName` to the name that was used. Fills in communication, request packet, tracer,
    /// application names, time-out and client type of `data`. `CORVANE_OK` says only that the exchange ended in an
    /// orderly way: the caller judges `data` and its reply. Throws `zemtc::bad_alloc`.
    Corvane_Retcode authenticate(PhysicalConnectionOwner& owner, const support::StopWatch& watch,
                                 Diagnostics& diagnostics, EncodedString& userName, Runtime::AuthenticateData& data);

    /// Gives the transport up, without a word to the server. Waits for a running heartbeat.
    void close();
    /// Makes the running round trip fail. From any thread.
    void abort();
    /// Takes the transport away and returns it; it closes when the caller lets go of it.
    virtual CommunicationPtr killConnection();
    /// Puts back what `killConnection` returned, which may be empty.
    void setCommunication(CommunicationPtr communication);
    CommunicationPtr getCommunication() const;

    virtual bool isConnected() const;
    /// Returns false in a process that was forked after the session was made.
    bool isForkCountValid() const { return m_runtime.getForkCount() == m_forkCount; }
    /// Returns true, with the reason, when the session is known to be gone.
    virtual bool isSessionDropped(Runtime::Error& error);

    // ---- Traffic. A `timeout` of 0 is the communication time-out. Nothing is thrown: the reason is in `error`.

    /// Sends one packet and adds what went over the wire to `bytesOnWire`.
    virtual bool request(void* data, std::size_t length, std::uint64_t& bytesOnWire, Runtime::Error& error,
                         std::uint32_t timeout);
    /// Receives one packet. `length` is the capacity of `*buffer` at first, and then the length of the reply. A new
    /// buffer of `allocator` may take the place of `*buffer`: the caller owns both, also after a failure.
    bool receive(void** buffer, std::size_t& length, std::uint64_t& bytesOnWire, zemtc::allocator& allocator,
                 Runtime::Error& error, std::uint32_t timeout);
    /// Frees a reply's buffer and, when it is another one, the request's. Either may be null.
    static void destroyPackets(Communication::Protocol::RawPacket* reply, Communication::Protocol::RawPacket* request,
                               zemtc::allocator& allocator) noexcept;

    /// Sends a PING and reads no reply. A failure becomes the saved error.
    virtual void sendHeartbeatPing(std::uint32_t timeout = 0);

    SynchronizationClient::SystemMutex& mutex() noexcept { return m_mutex; }
    /// Returns the mutex, locked for the caller, or null when another thread holds it.
    virtual SynchronizationClient::SystemMutex* tryLock();

    /// Milliseconds; 0 is no limit.
    virtual void setCommunicationTimeout(std::uint32_t timeout) { m_communicationTimeout = timeout; }
    virtual std::uint32_t getCommunicationTimeout() const { return m_communicationTimeout; }

    /// Whether a request has been sent whose reply has not been read. The logical connection keeps this mark.
    virtual bool isRequestOutstanding() const { return m_requestOutstanding; }
    virtual void setRequestOutstanding(bool outstanding) { m_requestOutstanding = outstanding; }

    void enableCompression() noexcept { m_compressionEnabled = true; }
    bool isCompressionEnabled() const noexcept { return m_compressionEnabled; }

    const Traffic& sent() const noexcept { return m_sent; }
    const Traffic& received() const noexcept { return m_received; }
    /// Microseconds, or `Traffic::NOT_MEASURED`.
    std::int64_t getLastSendDuration() const noexcept { return m_sent.lastDuration; }
    std::int64_t getLastReceiveDuration() const noexcept { return m_received.lastDuration; }
    std::int64_t getAuthenticationNetworkTime() const noexcept { return m_authenticationNetworkTime; }
    std::int64_t getServerProcessingTime() const noexcept { return m_serverProcessingTime; }
    void addServerProcessingTime(std::int64_t microseconds) noexcept;

    // ---- Errors

    bool hasSendRecvFailed() const noexcept { return m_sendRecvFailed; }
    void setSendRecvFailed(bool failed) noexcept { m_sendRecvFailed = failed; }

    /// Saves an error, which every `request` and `receive` reports until the next `open`.
    virtual void markHeartbeatFailed(const Runtime::Error& error);
    /// Saves "Error from reattach: " and `text`, which may be null, unless an error has been saved before.
    void saveReattachSendRecvErrorText(const char* text);

    /// Writes "(10.0.0.5:51234 -> db1:30015)", or "(db1:30015)" without a local port.
    void buildAddressInfoForError(zemtc::ostream& stream) const;
    void buildAddressInfoForError(zemtc::string& text) const;
    void setConnectTimeoutError(Error& error) const;
    /// Also marks the session as failed.
    void setConnectErrorFromRuntimeError(Error& error, const Runtime::Error& cause);
    /// Records why `open` failed, and gives the transport up.
    virtual void handleOpenException(const zemtc::exception& exception, Diagnostics& diagnostics);
    /// Has later connects try this server after the others, until it can be reached again.
    void markUnreachable();

    // ---- Who and where

    std::int32_t getClientConnectionID() const noexcept { return m_clientConnectionID; }
    /// -1 until the logical connection has read it from the connect reply.
    std::int32_t getServerConnectionID() const noexcept { return m_serverConnectionID; }
    /// Also tells the communication, for its error texts.
    void setServerConnectionID(std::int32_t id);
    std::uint64_t getSessionID() const noexcept { return m_sessionID; }

    bool isQSRRouted() const noexcept { return m_qsrRouted; }
    bool isQSROrSMVRRouted() const noexcept { return m_qsrRouted || m_smvrRouted; }

    zemtc::smart_ptr<Location> getLocation() const;
    /// Also tells the communication, if there is one.
    void setLocation(zemtc::smart_ptr<Location> location);

    /// Nothing and 0 while not connected. They wait for a running transfer, which may close the socket.
    virtual void getLocalAddress(zemtc::ostream& stream) const;
    virtual void getLocalAddress(zemtc::string& text) const;
    virtual std::uint16_t getLocalPort() const;

    std::uint64_t getPacketSize() const noexcept { return m_packetSize; }
    std::uint64_t getPacketSizeLimit() const noexcept { return m_packetSizeLimit; }

    // ---- What the next request carries. Used under the lock of the logical connection.

    /// The count for the header of the next request. A logon sets it to the count of its connect reply.
    std::uint32_t getPacketCount() const noexcept { return m_packetCount; }
    void setPacketCount(std::uint32_t count) noexcept { m_packetCount = count; }
    /// Returns the count and advances it.
    std::uint32_t nextPacketCount() noexcept {
        const std::uint32_t count = m_packetCount;
        m_packetCount = count + 1;
        return count;
    }

    bool isPrimarySessionChanged() const noexcept { return m_primarySessionChanged; }
    void setPrimarySessionChanged(bool changed) noexcept { m_primarySessionChanged = changed; }
    bool isClientInfoChanged() const noexcept { return m_clientInfoChanged; }
    void setClientInfoChanged(bool changed) noexcept { m_clientInfoChanged = changed; }

    /// The statements that the next request drops, oldest first.
    DroppedStatements& droppedStatements() noexcept { return m_droppedStatements; }

    /// May be null or empty.
    SessionVariableCacheDelta* getVariableCacheDelta() const noexcept { return m_variableCacheDelta.get(); }
    const DeltaPtr& shareVariableCacheDelta() const noexcept { return m_variableCacheDelta; }

    /// What the server wants to see when the session is reattached. It is wiped when it is replaced, and by an `open`
    /// that is no reattach.
    std::span<const char> getReattachToken() const noexcept { return {m_reattachToken.data(), m_reattachTokenLength}; }
    void setReattachToken(const void* token, std::size_t length);

    // ---- Trace

    Runtime& getRuntime() const noexcept { return m_runtime; }
    zemtc::allocator& getAllocator() const noexcept { return m_allocator; }

    Tracer* getCurrentTracer() const final { return m_currentTracer.load(std::memory_order_acquire); }
    InterfacesCommon::TraceStreamer* getCurrentTraceStreamer() const final {
        Tracer* const tracer = getCurrentTracer();
        return tracer != nullptr ? &tracer->getTraceStreamer() : nullptr;
    }
    /// With an empty pointer the session traces nothing. Waits for a running heartbeat.
    void setConnTracer(zemtc::shared_ptr<Tracer> tracer);

    void sqlTrace(zemtc::ostream& stream) const;

private:
    struct Direction;

    template <class Transfer>
    bool transfer(const Direction& direction, Traffic& traffic, const std::size_t& length, std::uint64_t& bytesOnWire,
                  Runtime::Error& error, const Transfer& run);

    void addSessionContext(PhysicalConnectionOwner& owner, ConnectProperties& properties);
    void connect(PhysicalConnectionOwner& owner, const EncodedString& url, const EncodedString& hostPort,
                 const ConnectProperties& properties, const support::StopWatch& watch, std::int64_t* connectTime);
    Corvane_Retcode takeOverLogon(PhysicalConnectionOwner& owner, ClientCommunication& communication,
                                  Diagnostics& diagnostics, EncodedString& userName,
                                  const Runtime::AuthenticateData& data);
    /// Makes the rest of `watch` the communication time-out; returns false, with the error, when nothing is left.
    bool limitTimeTo(const support::StopWatch& watch, Error& error);
    /// Sets a time stamp to now and returns it.
    InterfacesCommon::trace_ts stamp(InterfacesCommon::trace_ts& time);
    void traceStatistics(zemtc::ostream& stream) const;

    Runtime& m_runtime;
    zemtc::allocator& m_allocator;
    LocationManager& m_locationManager;
    const std::int32_t m_clientConnectionID;
    const std::uint32_t m_forkCount;
    const bool m_qsrRouted;
    const bool m_smvrRouted;

    Relaxed<bool> m_sendRecvFailed;
    Relaxed<bool> m_primarySessionChanged = true;
    Relaxed<bool> m_clientInfoChanged;
    Relaxed<bool> m_compressionEnabled;
    Relaxed<bool> m_requestOutstanding;
    Relaxed<std::int32_t> m_serverConnectionID = -1;
    Relaxed<std::uint32_t> m_packetCount;
    Relaxed<std::uint32_t> m_communicationTimeout;
    Relaxed<std::uint64_t> m_sessionID;
    Relaxed<std::uint64_t> m_packetSize = PacketSize::STANDARD;
    Relaxed<std::uint64_t> m_packetSizeLimit = PacketSize::LARGEST;
    Relaxed<std::int64_t> m_authenticationNetworkTime;
    Relaxed<std::int64_t> m_serverProcessingTime;
    Traffic m_sent;
    Traffic m_received;

    DeltaPtr m_variableCacheDelta;
    DroppedStatements m_droppedStatements;
    InterfacesCommon::MemoryBuffer m_reattachToken;
    std::size_t m_reattachTokenLength = 0;

    mutable SynchronizationClient::SystemMutex m_mutex;
    Runtime::Error m_savedError;  ///< Under `m_mutex`.

    /// Guards what follows and the time stamps of the traffic. Held only to copy or exchange them: the last reference
    /// to anything is dropped outside.
    mutable SynchronizationClient::impl::SpinLock m_pointerLock;
    InterfacesCommon::trace_ts m_connectedAt;
    InterfacesCommon::trace_ts m_disconnectedAt;
    zemtc::smart_ptr<Location> m_location;
    zemtc::shared_ptr<Tracer> m_connectionTracer;
    std::atomic<Tracer*> m_currentTracer;  ///< Read without the lock.
    CommunicationPtr m_communication;      ///< Traces through this object, so it is the first member to go.
};

}  // namespace Corvane
