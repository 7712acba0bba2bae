#pragma once

#include "Communication/Stream.hpp"
#include "zemt/smart_ptr.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {
class Location;
}

namespace Communication::Raw {

/// The client's end of a transport, with the defaults of one that neither buffers nor encrypts. Each transport has a
/// `connect` of its own. Used by one thread at a time, except for `abort`.
class ClientSocket : public Stream {
public:
    using Stream::send;

    void connect() override {}
    void accept(const void* /*data*/, std::size_t /*length*/) override {}

    /// Sends nothing.
    std::int64_t send(const iovec* /*pieces*/, std::size_t /*count*/, std::int64_t& elapsed) override {
        elapsed = 0;
        return 0;
    }

    std::int64_t receive(void* buffer, std::size_t size, std::int64_t& elapsed) override {
        return receive(buffer, size, true, elapsed);
    }

    std::int64_t receive(void* buffer, std::size_t size, Mode mode, std::int64_t& elapsed) override {
        elapsed = 0;
        return mode == Mode::NonBlocking ? 0 : receive(buffer, size, elapsed);
    }

    void shutdown() override {}
    std::uint32_t getMode() const override { return 0; }
    bool isEncrypted() const override { return false; }
    const EncryptionInfo* getEncryptionInfo() const override { return nullptr; }
    void waitMessage(std::uint64_t /*timeout*/) const override {}

    /// Without `allowPartial`, returns only when the buffer is full.
    virtual std::int64_t receive(void* buffer, std::size_t size, bool allowPartial, std::int64_t& elapsed) = 0;

    /// The numeric address and the port of this end; nothing and 0 until it is connected.
    virtual void getLocalAddress(zemtc::ostream& stream) const = 0;
    virtual std::uint16_t getLocalPort() const = 0;

    /// Makes the `send` or `receive` that waits fail, and all later ones until `resetAbort`. From any thread.
    virtual void abort() = 0;

    /// Raises when the connection is known to be dead. Returns whether data waits to be received, as far as that is
    /// known.
    virtual bool checkDropped() { return false; }

    // What `getDetails` tells.
    virtual void setServerConnectionID(std::int32_t id) = 0;
    virtual void setSessionID(std::uint64_t id) = 0;
    virtual void setLocation(const zemtc::smart_ptr<Corvane::Location>& location) = 0;

    virtual void setRecvAvailBeforeSendAssertEnabled(bool /*enabled*/) {}

    /// Appends a one-line description of the connection.
    virtual void getDetails(zemtc::ostringstream& stream) const { stream << "{details not implemented}"; }

    /// Forgets the aborts so far. Only the caller knows where a round trip begins: one takes many sends and receives.
    virtual void resetAbort() {}
};

}  // namespace Communication::Raw
