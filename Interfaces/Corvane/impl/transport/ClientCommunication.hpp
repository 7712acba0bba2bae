#pragma once

#include <cstddef>
#include <cstdint>

#include "include/Corvane.h"
#include "zemt/allocator.hpp"
#include "zemt/smart_ptr.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {

class ConnectionURI;
class Location;
class RoundTripObserver;

/// Carries the packets of one server session. Used by one thread at a time, except for `abort`.
///
/// Time-outs are milliseconds, with `support::NO_TIMEOUT` for no limit; network times are microseconds. Failures are
/// `zemtc::exception`s, and a failed `open`, `request` or `receive` leaves the communication closed.
class ClientCommunication {
public:
    ClientCommunication() noexcept = default;
    ClientCommunication(const ClientCommunication&) = delete;
    ClientCommunication& operator=(const ClientCommunication&) = delete;
    virtual ~ClientCommunication() = default;

    /// The numeric address and the port of this end; nothing and 0 without a socket. They never raise.
    virtual void getLocalAddress(zemtc::ostream& stream) const = 0;
    virtual std::uint16_t getLocalPort() = 0;

    virtual std::size_t getPacketSize() const = 0;
    /// The size of the largest reply that is accepted.
    virtual std::size_t getPacketSizeLimit() const = 0;

    /// Connects and greets the server. A `timeout` of 0 is one that is used up. Adds to `networkTime` unless it is
    /// null.
    virtual void open(std::uint32_t timeout, std::int64_t* networkTime) = 0;

    /// Raises when the session is known to be gone.
    virtual void checkDropped() = 0;

    /// Appends a one-line description for error texts and traces.
    virtual void getDetails(zemtc::ostringstream& stream) const { stream << "{details not implemented}"; }

    /// Sends one packet and sets `networkTime`. A `timeout` of 0 is no limit.
    virtual void request(void* packet, std::size_t length, std::uint32_t timeout, std::int64_t& networkTime,
                         bool compress) = 0;

    /// Receives one packet, decompressed, and sets `length` and `networkTime`. A `timeout` of 0 is no limit.
    ///
    /// `capacity` is the true size of `*buffer`. An error reply, and one that doesn't fit, go into a new buffer from
    /// `allocator`, which replaces `*buffer`. The caller owns both buffers, also when the call fails afterwards.
    virtual void receive(void** buffer, std::size_t capacity, std::size_t& length, std::uint32_t timeout,
                         std::int64_t& networkTime, zemtc::allocator& allocator) = 0;

    virtual const ConnectionURI& getConnectionURI() const = 0;

    /// Makes the running round trip fail, wherever it waits; the next `request` is not affected. From any thread.
    virtual void abort() = 0;

    // What error texts say about the session. Ignored while the communication is closed.
    virtual void setServerConnectionID(std::int32_t id) = 0;
    virtual void setSessionID(std::uint64_t id) = 0;
    virtual void setLocation(const zemtc::smart_ptr<Location>& location) = 0;

    virtual void setRecvAvailBeforeSendAssertEnabled(bool enabled) = 0;

    /// The packet count that the next request is expected to follow.
    virtual void setLastPacketCount(std::int32_t count) = 0;

    /// The bytes on the wire of the last `request` that was asked to compress, or of the last `receive` if its reply
    /// was compressed; else 0.
    virtual std::size_t getLastCompressedDataLength() = 0;

    /// Keeps the name under which the session logged on. The text that is read back is never null.
    virtual void setUserName(const char* name, std::size_t length, Corvane_StringEncodingType::Encoding encoding) = 0;
    virtual void getUserName(const char*& name, std::size_t& length,
                             Corvane_StringEncodingType::Encoding& encoding) = 0;

    virtual bool isEncrypted() = 0;

    /// Whether the replies come from a capture file. Such a communication never has a socket.
    virtual bool isReplay() const { return false; }

    /// Not owned; may be null.
    RoundTripObserver* getPassportHandler() const noexcept { return m_passportHandler; }
    void setPassportHandler(RoundTripObserver* handler) noexcept { m_passportHandler = handler; }

private:
    RoundTripObserver* m_passportHandler = nullptr;
};

}  // namespace Corvane
