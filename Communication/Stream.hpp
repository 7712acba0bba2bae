// The byte stream that transports offer and that encryption wraps.
#pragma once

#include <cstddef>
#include <cstdint>

struct iovec;

namespace Communication::Raw {

/// Defined by the streams that encrypt.
struct EncryptionInfo;

/// Failures are `zemtc::exception`s. Every `send` and `receive` sets `elapsed` to the microseconds that it spent in the
/// network, and returns a count of bytes; 0 from an encrypting stream means that the peer has ended it.
///
/// Overriding one `send` or `receive` hides the others: bring them back with `using`.
class Stream {
public:
    enum class Mode : std::int32_t {
        Blocking = 0,     ///< Waits until data arrives.
        NonBlocking = 1,  ///< Gives only what the stream has buffered already.
    };

    Stream() noexcept = default;
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;
    virtual ~Stream() = default;

    /// Complete a connection that the stream has prepared, as a client or as a server that has read `data` already.
    virtual void connect() = 0;
    virtual void accept(const void* data, std::size_t length) = 0;

    /// Sends all bytes.
    virtual std::int64_t send(const void* data, std::size_t length, std::int64_t& elapsed) = 0;
    virtual std::int64_t send(const iovec* pieces, std::size_t count, std::int64_t& elapsed) = 0;

    /// Receives at least one byte.
    virtual std::int64_t receive(void* buffer, std::size_t size, std::int64_t& elapsed) = 0;
    virtual std::int64_t receive(void* buffer, std::size_t size, Mode mode, std::int64_t& elapsed) = 0;

    /// Ends the stream in an orderly way.
    virtual void shutdown() = 0;

    virtual std::uint32_t getMode() const = 0;
    virtual bool isEncrypted() const = 0;
    virtual const EncryptionInfo* getEncryptionInfo() const = 0;

    /// Waits for incoming data.
    virtual void waitMessage(std::uint64_t timeout) const = 0;

    /// Limits each later `send` and `receive`, in milliseconds; 0 and `support::NO_TIMEOUT` are no limit.
    virtual void setTimeout(std::uint32_t /*timeout*/) {}
};

/// A stream on top of another one, which it doesn't own.
class Filter : public Stream {
public:
    explicit Filter(Stream* inner) noexcept : m_inner(inner) {}

    std::uint32_t getMode() const override { return m_inner != nullptr ? m_inner->getMode() : 0; }
    const EncryptionInfo* getEncryptionInfo() const override {
        return m_inner != nullptr ? m_inner->getEncryptionInfo() : nullptr;
    }

    /// Reads one record that has begun to arrive, and keeps its data for the next `receive`. Returns false, having read
    /// nothing, when data is kept already, and at the end of the stream.
    virtual bool receiveAhead() { return false; }
    /// Whether the peer has been seen to end the stream.
    virtual bool hasEnded() const { return false; }

    /// Takes the inner stream away, so that the filter can end without sending anything.
    void detachInnerStream() noexcept { m_inner = nullptr; }

protected:
    /// May be null.
    Stream* getInnerStream() const noexcept { return m_inner; }

private:
    Stream* m_inner;
};

}  // namespace Communication::Raw
