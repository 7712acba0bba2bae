#pragma once

#include <atomic>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"
#include "Interfaces/Corvane/impl/support/Address.hpp"
#include "Interfaces/Corvane/impl/support/ClientSocket.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"
#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "interfaces-common/Trace.hpp"
#include "protocol/Layout.hpp"
#include "zemt/exception.hpp"

namespace Corvane {

class CaptureFiles;
class TracerSource;

/// The communication over a socket: it connects the transport that its URI asks for, greets the server and then moves
/// whole packets. Once a packet has failed half way the stream is out of step, so every failure closes it; the socket
/// stays, for error texts, until the next `open`.
///
/// The transport is TCP, a proxy or a WebSocket; a URI that names a proxy goes through it or fails. A URI may ask to
/// capture the session, or to replay one (CaptureFiles.hpp); a replay has no socket and ignores the transport's
/// options.
///
/// SocketCommunication.cpp opens and closes, TlsSetUp.cpp shakes hands, PacketExchange.cpp sends and receives.
class SocketCommunication : public ClientCommunication {
public:
    /// `allocator` holds the settings and the scratch buffer, the runtime's allocator the transport. `tracerSource` and
    /// `proxyPassword` must outlive the communication; they and `location` may be null.
    SocketCommunication(const ConnectionURI& uri, Runtime& runtime, zemtc::allocator& allocator,
                        const TracerSource* tracerSource, const char* proxyPassword,
                        zemtc::smart_ptr<Location> location);
    ~SocketCommunication() override;

    void open(std::uint32_t timeout, std::int64_t* networkTime) override;
    void request(void* packet, std::size_t length, std::uint32_t timeout, std::int64_t& networkTime,
                 bool compress) override;
    void receive(void** buffer, std::size_t capacity, std::size_t& length, std::uint32_t timeout,
                 std::int64_t& networkTime, zemtc::allocator& allocator) override;
    void checkDropped() override;
    void abort() override;

    void getLocalAddress(zemtc::ostream& stream) const override;
    std::uint16_t getLocalPort() override { return m_socket ? m_socket->getLocalPort() : 0; }
    void getDetails(zemtc::ostringstream& stream) const override;
    std::size_t getPacketSize() const override { return m_packetsize; }
    std::size_t getPacketSizeLimit() const override { return m_packetsizelimit; }
    const ConnectionURI& getConnectionURI() const override { return m_uri; }
    std::size_t getLastCompressedDataLength() override { return m_lastCompressedDataLength; }
    bool isEncrypted() override { return static_cast<bool>(m_sslFilter); }
    bool isReplay() const override;

    void setServerConnectionID(std::int32_t id) override;
    void setSessionID(std::uint64_t id) override;
    void setLocation(const zemtc::smart_ptr<Location>& location) override;
    void setRecvAvailBeforeSendAssertEnabled(bool enabled) override;
    void setLastPacketCount(std::int32_t count) override { m_lastPacketCount = count; }

    void setUserName(const char* name, std::size_t length, EncodedString::Encoding encoding) override;
    void getUserName(const char*& name, std::size_t& length, EncodedString::Encoding& encoding) override;

protected:
    /// The encrypting stream that the URI asks for, on top of the connected transport and ready for the first byte;
    /// null for a plain connection.
    virtual zemtc::auto_ptr<Communication::Raw::Filter> createFilter(Communication::Raw::Stream& transport,
                                                                     const support::StopWatch& watch);

private:
    using ClientSocket = Communication::Raw::ClientSocket;
    using ReplyHeader = Communication::Protocol::PacketHeaderAndReplySegmentHeader;

    /// Decides which error tells of a time limit that is used up.
    enum class Phase { Opening, Open };

    // ---- Opening and closing

    void initialize();
    /// Throws for options that are wrong, before there is a socket.
    void checkOptions() const;
    /// Makes `m_socket`, not yet connected.
    template <class Transport, class... Arguments>
    Transport& createTransport(Arguments&&... arguments);
    void connectSocket(const support::StopWatch& watch, std::int64_t* networkTime);
    void setUpEncryption(const support::StopWatch& watch);
    void exchangeInfo(const support::StopWatch& watch, std::int64_t* networkTime);
    std::int64_t sendInfoRequest(const support::StopWatch& watch);
    [[noreturn]] void parseUnexpectedHTTPResponse(std::string_view start, const support::StopWatch& watch);

    bool hasStream() const noexcept { return m_stream != nullptr; }
    bool isOpen() const noexcept { return hasStream() || m_isReplayOpen; }
    void requireOpen() const;
    /// Closes the communication and its capture files, but keeps socket and filter.
    void destroyStream() noexcept;
    /// Deletes the filter and then the socket, to which a filter may still write.
    void deleteTransport() noexcept;

    // ---- Packets. An operation that returns a number returns the time that it spent on the network.

    std::int64_t sendBuffer(const void* packet, std::size_t length, std::uint32_t timeout, bool compress);
    /// Replaces packet and length by the compressed copy in the scratch buffer, where that is worth it.
    void compressRequest(const void*& packet, std::size_t& length);

    std::int64_t receiveHeader(ReplyHeader& header, const support::StopWatch& watch);
    /// For the sign of life that a server gives in the middle of a long-running request (LRR).
    void traceLRRPing(const ReplyHeader& header) const;
    /// The length of the whole reply once it is decompressed; raises unless that is acceptable.
    std::size_t checkedLengthOf(const ReplyHeader& header) const;
    std::int64_t receiveAndDecompressBody(unsigned char* packet, std::uint32_t compressedLength,
                                          std::uint32_t bodyLength, const support::StopWatch& watch);
    std::int64_t receiveBuffer(void* buffer, std::size_t length, const support::StopWatch& watch, Phase phase);
    unsigned char* scratchBuffer(std::size_t size);

    /// For every packet but a heartbeat, once it has travelled.
    void notePacket(const void* packet, bool isSend);
    /// Requests and replies must alternate, and their packet counts should match.
    void checkSendRecvState(std::int32_t count, bool isSend);
    void badSendRecvState(std::int32_t packetCount, bool nonFatal, bool isSend, const char* reason);

    // ---- The only calls of the stream

    std::int64_t sendAll(const void* data, std::size_t length, std::uint32_t timeout);
    /// Returns the count of bytes, at least 1, and adds to `networkTime`. Takes what was read ahead before it waits.
    std::size_t receiveSome(void* buffer, std::size_t size, const support::StopWatch& watch, Phase phase,
                            std::int64_t& networkTime);
    std::size_t receiveFromStream(void* buffer, std::size_t size, std::uint32_t timeout, std::int64_t& networkTime);
    /// Whether the session is idle and the socket alone can't tell that the server has ended it: a closing alert or the
    /// answer to a heartbeat may come before the end.
    bool mayHideItsEnd() const noexcept { return !m_lastWasSend && (m_sslFilter || m_hasSentHeartbeat); }
    /// Reads what has arrived, and skips answers to heartbeats. Raises when the session is gone.
    void readWhileIdle(std::uint32_t timeout);
    void skipHeartbeats();
    /// Never 0, which the stream would take for no limit: that raises.
    std::uint32_t timeLeft(const support::StopWatch& watch, Phase phase) const;
    /// Raises `error` with the socket's description as its `host`.
    [[noreturn]] void throwWithHost(zemtc::exception error) const;

    zemtc::ostream* traceStream(InterfacesCommon::Trace::Type type,
                                Corvane_TraceLevel level = CORVANE_TRACE_DEBUG) const;

    RuntimeItem m_runtimeItem;
    zemtc::allocator& m_allocator;
    const TracerSource* const m_tracerSource;
    zemtc::smart_ptr<Location> m_location;
    const std::uint32_t m_forkCount;  ///< The runtime's, in the process that made this object.

    /// The filter if there is one, else the socket; null while closed. Set only while there is a socket.
    std::atomic<Communication::Raw::Stream*> m_stream = nullptr;
    zemtc::auto_ptr<ClientSocket> m_socket;
    zemtc::auto_ptr<Communication::Raw::Filter> m_sslFilter;
    /// Keeps the socket from being deleted while another thread aborts it.
    SynchronizationClient::SystemMutex m_abortLock;

    zemtc::auto_ptr<CaptureFiles> m_captureFiles;  ///< Null unless the session is captured or replayed.
    std::atomic<bool> m_isReplayOpen = false;

    // The settings.
    ConnectionURI m_uri;
    zemtc::string m_host;
    std::uint16_t m_port = 0;
    std::size_t m_packetsize = 0;
    std::size_t m_packetsizelimit = 0;
    ProxyOptions m_proxyOptions;  ///< It points into `m_uri`.
    const char* m_proxyPassword;  ///< Never null, and never traced.
    Network::Address::Resolve m_resolveHostName = Network::Address::Resolve::IPv4First;
    bool m_pollBeforeSend = true;

    EncodedString m_userName;

    // The state of the exchange.
    bool m_firstReplyChecked = false;
    zemtc::auto_ptr<unsigned char> m_compressBuffer;  ///< Only grows.
    std::size_t m_compressBufferSize = 0;
    std::size_t m_lastCompressedDataLength = 0;
    bool m_checkSendRecvState = true;  ///< Off for good after the first mismatch of packet counts.
    std::int32_t m_lastPacketCount = 0;
    bool m_lastWasSend = false;       ///< A reply is outstanding.
    bool m_hasSentHeartbeat = false;  ///< As the last request.

    /// One call of the system brings most replies whole, and may bring the start of the next packet.
    char m_readAhead[4096];
    std::string_view m_unread;  ///< In `m_readAhead`.
};

}  // namespace Corvane
