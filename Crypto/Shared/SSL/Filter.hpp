#pragma once

#include <string_view>

#include "Communication/StopWatch.hpp"
#include "Communication/Stream.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/SSL/Context.hpp"
#include "zemt/error_code.hpp"
#include "zemt/memory.hpp"

namespace Crypto::SSL {

/// TLS over any byte stream: it drives a provider's engine record by record, and never reads ahead. One thread at a
/// time uses a filter.
///
/// The time-out limits each call as a whole, however the peer spreads its bytes. After a failed handshake or a bad
/// record every call throws `ErrorSSLHandshakeGeneric`, and no closing bytes are sent. After `shutdown` every call
/// throws `zemtc::runtime_error`. Errors of the inner stream pass.
class Filter : public Communication::Raw::Filter {
public:
    using Type = Engine::Type;
    class Initiator;
    class Acceptor;

    /// Returns a filter over `inner`, which it doesn't own; null for an unknown type. Throws when the configuration
    /// can't make a context of `contextType`.
    static zemtc::auto_ptr<Filter> create(Stream* inner, Type type, ContextType contextType,
                                          ConfigurationHndl configuration, zemtc::allocator& allocator);
    /// The same with the default configuration, which doesn't require verification: not for a connection to a server.
    static zemtc::auto_ptr<Filter> create(Stream* inner, Type type, ContextType contextType,
                                          zemtc::allocator& allocator);

    /// Shuts down, and drops a failure of that.
    ~Filter() override;

    /// The connection must be established. Returns 0 when the peer has closed while the engine needed a record.
    std::int64_t send(const void* data, std::size_t length, std::int64_t& elapsed) override;
    /// These three return 0 unless the connection is established.
    std::int64_t send(const iovec* pieces, std::size_t count, std::int64_t& elapsed) override;
    std::int64_t receive(void* buffer, std::size_t size, std::int64_t& elapsed) override;
    std::int64_t receive(void* buffer, std::size_t size, Mode mode, std::int64_t& elapsed) override;

    bool receiveAhead() override;
    bool hasEnded() const override { return m_closedByPeer; }

    void shutdown() override;
    bool isEncrypted() const override { return true; }
    void waitMessage(std::uint64_t timeout) const override;
    /// 3000 ms at first.
    void setTimeout(std::uint32_t timeout) override { m_timeout = timeout; }

    /// Null before the handshake. The handle must not outlive the filter, which keeps the configuration alive.
    virtual EngineHndl getEngine() const { return m_engine; }
    virtual bool getSNIMatch(zemtc::string& name) const = 0;

protected:
    /// What one call may still take, and the microseconds that it has spent in the network.
    struct Call {
        support::StopWatch watch;
        std::int64_t& elapsed;
    };

    /// What a step of the engine has produced.
    struct Output {
        const void* data = nullptr;
        std::size_t length = 0;
    };

    Filter(Stream* inner, ContextType contextType, ConfigurationHndl configuration, zemtc::allocator& allocator);

    /// Throws when the filter is shut down or has failed.
    void requireUsable(const char* operation) const;
    Call startCall(std::int64_t& elapsed) const noexcept;

    /// Returns `length`, or 0 when the stream has ended before.
    std::size_t receiveRaw(void* buffer, std::size_t length, Call& call);
    void sendRaw(Output bytes, Call& call);
    /// Makes `m_record` a record with this header, and returns the room for its body.
    std::uint8_t* startRecord(const Header& header);

    ContextType getContextType() const noexcept { return m_context->getContextType(); }

    // In this order, since each refers to the one before it.
    const ConfigurationHndl m_configuration;
    const ContextHndl m_context;
    EngineHndl m_engine;

    zemtc::allocator& m_allocator;
    DynamicBuffer m_record;  ///< The last that was read.
    bool m_failed = false;

private:
    bool hasFailed() const noexcept { return m_failed || (m_engine && m_engine->hasFailed()); }
    bool isEstablished() const { return m_engine && m_engine->isEstablished(); }
    bool hasPendingData() const noexcept { return m_pendingOffset < m_pending.size_used(); }

    Stream& requireInnerStream() const;
    /// Returns the inner stream with the time that is left; throws `timeoutError` when none is.
    Stream& prepareInnerStream(const Call& call, const zemtc::error_code& timeoutError) const;
    /// Reads `m_record`. Returns false when the stream has ended.
    bool receiveSSLRecord(Call& call);
    /// Returns the application data of the next record. It may hold none, as a session ticket or a key update does.
    Output receivePlaintextOfRecord(Call& call);
    void keepForLater(const std::uint8_t* data, std::size_t length);
    std::size_t takePendingData(void* buffer, std::size_t size) noexcept;

    DynamicBuffer m_pending;  ///< Plaintext; delivered up to `m_pendingOffset`.
    std::size_t m_pendingOffset = 0;
    std::uint32_t m_timeout = 3000;
    bool m_closedByPeer = false;
    bool m_isShutDown = false;
};

/// A filter whose handshake can be interrupted, and taken up again by the next call.
class FilterWithStepByStepHandshake : public Filter {
public:
    enum class ClientHandshakePhase : std::int32_t {
        Complete = 0,
        FirstStep = 1,    ///< Returns after one step.
        UntilOutput = 2,  ///< Returns after a step that has sent something.
    };
    enum class ServerHandshakePhase : std::int32_t {
        Complete = 0,
        FirstReply = 1,
    };

    void connect() override { connect(ClientHandshakePhase::Complete); }
    void accept(const void* data, std::size_t length) override { accept(data, length, ServerHandshakePhase::Complete); }

    /// Each side does nothing for the other side's operation.
    virtual void connect(ClientHandshakePhase /*phase*/) {}
    virtual void accept(const void* /*data*/, std::size_t /*length*/, ServerHandshakePhase /*phase*/) {}

protected:
    using Filter::Filter;

    /// Returns `length`; throws when the stream has ended before.
    std::size_t receiveHandshakeBytes(void* buffer, std::size_t length, Call& call);
    bool isHandshakeFinished() const { return m_engine->getHandshakeStatus() == Engine::Result::Finished; }
};

class Filter::Initiator final : public FilterWithStepByStepHandshake {
public:
    Initiator(Stream* inner, ContextType contextType, ConfigurationHndl configuration, zemtc::allocator& allocator)
        : FilterWithStepByStepHandshake(inner, contextType, std::move(configuration), allocator) {}

    using FilterWithStepByStepHandshake::connect;
    void connect(ClientHandshakePhase phase) override;
    bool getSNIMatch(zemtc::string& /*name*/) const override { return false; }

private:
    void createEngine();
    void shakeHands(ClientHandshakePhase phase, Call& call);
    void receiveReply(Call& call);
};

class Filter::Acceptor final : public FilterWithStepByStepHandshake {
public:
    Acceptor(Stream* inner, ContextType contextType, ConfigurationHndl configuration, zemtc::allocator& allocator)
        : FilterWithStepByStepHandshake(inner, contextType, std::move(configuration), allocator) {}

    using FilterWithStepByStepHandshake::accept;
    /// `data` is what the caller has read from the client already.
    void accept(const void* data, std::size_t length, ServerHandshakePhase phase) override;
    bool getSNIMatch(zemtc::string& name) const override { return m_engine && m_engine->getSNIMatch(name); }

private:
    void receiveRequest(std::string_view& input, Call& call);
    void answerRequest(Call& call);
};

}  // namespace Crypto::SSL
