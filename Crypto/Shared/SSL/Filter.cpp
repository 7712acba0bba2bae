// The filter's records and application data. FilterHandshake.cpp has the two handshakes.
#include "Crypto/Shared/SSL/Filter.hpp"

#include <algorithm>
#include <cstring>
#include <span>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "Communication/IoVector.hpp"
#include "Communication/NetworkErrorCodes.hpp"
#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "zemt/raise.hpp"

namespace Crypto::SSL {
namespace {

using Result = Engine::Result;

/// Room for a full record with what the usual ciphers add, so that the buffers don't grow record by record.
constexpr std::size_t USUAL_RECORD_SIZE = 17 * 1024;

ContextHndl contextOf(Configuration& configuration, ContextType type) {
    switch (type) {
    case ContextType::INTERNAL: return configuration.getInternalSSLContext();
    case ContextType::SYSTEMPKI: return configuration.getSystemPKISSLContext();
    case ContextType::DATABASE_REPLICATION: return configuration.getDatabaseReplicationSSLContext();
    case ContextType::HTTPS: return configuration.getHttpsSSLContext();
    case ContextType::EXTERNAL: break;
    }
    return configuration.getExternalSSLContext();
}

}  // namespace

zemtc::auto_ptr<Filter> Filter::create(Stream* inner, Type type, ContextType contextType,
                                       ConfigurationHndl configuration, zemtc::allocator& allocator) {
    switch (type) {
    case Type::Initiator:
        return zemtc::make_auto<Initiator>(allocator, inner, contextType, std::move(configuration), allocator);
    case Type::Acceptor:
        return zemtc::make_auto<Acceptor>(allocator, inner, contextType, std::move(configuration), allocator);
    }
    return nullptr;
}

zemtc::auto_ptr<Filter> Filter::create(Stream* inner, Type type, ContextType contextType, zemtc::allocator& allocator) {
    return create(inner, type, contextType, Configuration::getConfiguration(), allocator);
}

Filter::Filter(Stream* inner, ContextType contextType, ConfigurationHndl configuration, zemtc::allocator& allocator)
    : Communication::Raw::Filter(inner),
      m_configuration(std::move(configuration)),
      m_context(contextOf(*m_configuration, contextType)),
      m_allocator(allocator),
      m_record(allocator),
      m_pending(allocator) {
    if (!m_context) {
        zemtc::raise(Crypto__ErrorSSLCreateContextGeneric());
    }
}

Filter::~Filter() {
    try {
        Filter::shutdown();
    } catch (const zemtc::exception& error) {
        error.mark_processed();
    }
}

void Filter::requireUsable(const char* operation) const {
    if (m_isShutDown) {
        zemtc::raise<zemtc::runtime_error>("Filter: called $operation$ after shutdown",
                                           zemtc::msgarg_text("operation", operation));
    }
    if (hasFailed()) {
        zemtc::raise(Crypto__ErrorSSLHandshakeGeneric());
    }
}

// ---- The inner stream

Filter::Call Filter::startCall(std::int64_t& elapsed) const noexcept {
    elapsed = 0;
    const bool hasLimit = m_timeout != 0 && m_timeout != support::NO_TIMEOUT;
    return {hasLimit ? support::StopWatch(m_timeout) : support::StopWatch(0, 0), elapsed};
}

Communication::Raw::Stream& Filter::requireInnerStream() const {
    if (getInnerStream() == nullptr) {
        zemtc::raise(Network__ERR_NETWORK_SOCKET_SHUTDOWN());
    }
    return *getInnerStream();
}

Communication::Raw::Stream& Filter::prepareInnerStream(const Call& call, const zemtc::error_code& timeoutError) const {
    Stream& inner = requireInnerStream();
    const std::uint32_t timeLeft = call.watch.remaining();
    if (timeLeft == 0) {
        zemtc::raise(timeoutError, zemtc::message_argument("timeout", m_timeout), zemtc::msgarg_text("host", ""));
    }
    inner.setTimeout(timeLeft);
    return inner;
}

std::size_t Filter::receiveRaw(void* buffer, std::size_t length, Call& call) {
    for (std::size_t done = 0; done < length;) {
        std::int64_t elapsed = 0;
        const std::int64_t count = prepareInnerStream(call, Network__ERR_NETWORK_RECV_TIMEOUT())
                                       .receive(static_cast<char*>(buffer) + done, length - done, elapsed);
        call.elapsed += elapsed;
        if (count <= 0) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Info)
                << " Filter::receiveRaw: receive returns " << (count < 0 ? "invalid state" : "zero length packet")
                << " - connection has been closed";
            return 0;
        }
        done += static_cast<std::size_t>(count);
    }
    return length;
}

void Filter::sendRaw(Output bytes, Call& call) {
    for (std::size_t done = 0; done < bytes.length;) {
        std::int64_t elapsed = 0;
        const std::int64_t count = prepareInnerStream(call, Network__ERR_NETWORK_SEND_TIMEOUT())
                                       .send(static_cast<const char*>(bytes.data) + done, bytes.length - done, elapsed);
        call.elapsed += elapsed;
        if (count <= 0) {
            zemtc::raise(Network__ERR_NETWORK_SOCKET_SHUTDOWN());
        }
        done += static_cast<std::size_t>(count);
    }
}

std::uint8_t* Filter::startRecord(const Header& header) {
    const std::size_t size = sizeof header + header.getLength();
    m_record.resize(std::max(size, USUAL_RECORD_SIZE));
    m_record.size_used(size);
    std::memcpy(m_record.get_nc(), &header, sizeof header);
    return m_record.get_nc() + sizeof header;
}

bool Filter::receiveSSLRecord(Call& call) {
    Header header;
    if (receiveRaw(&header, sizeof header, call) == 0) {
        return false;
    }
    if (!header.isAcceptable()) {
        m_failed = true;
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << "Filter::receiveSSLRecord: " << getContextType() << ": Received invalid SSL Record Header: " << header;
        zemtc::raise(Crypto__ErrorSSLCreateEngine(),
                     zemtc::msgarg_text("ErrorText", "Received invalid SSL Record Header"));
    }
    return receiveRaw(startRecord(header), header.getLength(), call) != 0;
}

// ---- Application data

std::int64_t Filter::send(const void* data, std::size_t length, std::int64_t& elapsed) {
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "ENTER Filter::send: length=" << length;
    requireUsable("send");
    Call call = startCall(elapsed);
    if (!isEstablished()) {
        DiagnoseClient::AssertError::triggerAssertUnreachable(__FILE__, __LINE__);
    }
    const std::size_t chunkSize = m_engine->getPacketBufferSize();
    for (std::size_t done = 0; done < length; done += chunkSize) {
        Output output;
        while (m_engine->wrap(static_cast<const char*>(data) + done, std::min(chunkSize, length - done), output.data,
                              output.length) == Result::NeedUnwrap) {
            if (!receiveSSLRecord(call)) {
                return 0;
            }
            m_engine->unwrap(m_record.get(), m_record.size_used(), output.data, output.length);
        }
        sendRaw(output, call);
    }
    return static_cast<std::int64_t>(length);
}

std::int64_t Filter::send(const iovec* pieces, std::size_t count, std::int64_t& elapsed) {
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "ENTER Filter::send: size=" << count;
    requireUsable("send");
    elapsed = 0;
    if (!isEstablished()) {
        return 0;
    }
    std::size_t total = 0;
    for (const iovec& piece : std::span(pieces, count)) {
        total += piece.iov_len;
    }
    DynamicBuffer joined(m_allocator, total);
    for (const iovec& piece : std::span(pieces, count)) {
        joined.append(piece.iov_base, piece.iov_len);
    }
    return send(joined.get(), joined.size_used(), elapsed);
}

std::int64_t Filter::receive(void* buffer, std::size_t size, std::int64_t& elapsed) {
    return Filter::receive(buffer, size, Mode::Blocking, elapsed);
}

std::int64_t Filter::receive(void* buffer, std::size_t size, Mode mode, std::int64_t& elapsed) {
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "ENTER Filter::receive: appLength=" << size;
    requireUsable("receive");
    elapsed = 0;
    if (!isEstablished()) {
        return 0;
    }
    if (hasPendingData() || mode != Mode::Blocking) {
        return static_cast<std::int64_t>(takePendingData(buffer, size));
    }

    Call call = startCall(elapsed);
    Output plaintext;
    while (plaintext.length == 0 && !m_closedByPeer) {
        plaintext = receivePlaintextOfRecord(call);
    }
    const auto* const bytes = static_cast<const std::uint8_t*>(plaintext.data);
    const std::size_t count = std::min(plaintext.length, size);
    std::copy_n(bytes, count, static_cast<std::uint8_t*>(buffer));
    keepForLater(bytes + count, plaintext.length - count);
    return static_cast<std::int64_t>(count);
}

bool Filter::receiveAhead() {
    requireUsable("receive");
    if (!isEstablished() || hasPendingData() || m_closedByPeer) {
        return false;
    }
    std::int64_t elapsed = 0;
    Call call = startCall(elapsed);
    const Output plaintext = receivePlaintextOfRecord(call);
    keepForLater(static_cast<const std::uint8_t*>(plaintext.data), plaintext.length);
    return true;
}

Filter::Output Filter::receivePlaintextOfRecord(Call& call) {
    if (!receiveSSLRecord(call)) {
        m_closedByPeer = true;
        return {};
    }
    Output output;
    const Result result = m_engine->unwrap(m_record.get(), m_record.size_used(), output.data, output.length);
    m_closedByPeer = result == Result::Closed;
    if (result == Result::NeedWrap) {
        sendRaw(output, call);
    }
    return result == Result::NeedWrap || result == Result::NeedUnwrap ? Output() : output;
}

void Filter::keepForLater(const std::uint8_t* data, std::size_t length) {
    if (length != 0) {
        m_pending.resize(USUAL_RECORD_SIZE);
        m_pendingOffset = 0;
        m_pending.append(data, length);
    }
}

std::size_t Filter::takePendingData(void* buffer, std::size_t size) noexcept {
    if (!hasPendingData()) {
        return 0;
    }
    const std::size_t count = std::min(size, m_pending.size_used() - m_pendingOffset);
    std::copy_n(m_pending.get() + m_pendingOffset, count, static_cast<std::uint8_t*>(buffer));
    m_pendingOffset += count;
    return count;
}

void Filter::waitMessage(std::uint64_t timeout) const {
    requireUsable("waitMessage");
    if (!hasPendingData()) {
        requireInnerStream().waitMessage(timeout);
    }
}

void Filter::shutdown() {
    if (std::exchange(m_isShutDown, true) || !m_engine || hasFailed()) {
        return;
    }
    Output closing;
    m_engine->shutdown(closing.data, closing.length);
    if (getInnerStream() == nullptr) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Stream already destroyed, not able to sent SSL shutdown";
        return;
    }
    std::int64_t elapsed = 0;
    Call call = startCall(elapsed);
    sendRaw(closing, call);
}

}  // namespace Crypto::SSL
