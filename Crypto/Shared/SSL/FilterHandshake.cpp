#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/SSL/Filter.hpp"
#include "zemt/raise.hpp"

namespace Crypto::SSL {
namespace {

constexpr const char* CONNECT = "Filter::Initiator::connect";
constexpr const char* ACCEPT = "Filter::Acceptor::accept";
constexpr const char* INVALID_HEADER = "Received invalid SSL Record Header";
constexpr const char* NO_ENGINE = "Failed to create SSL engine";

[[noreturn]] void fail(const zemtc::error_code& code, const char* text) {
    zemtc::raise(code, zemtc::msgarg_text("ErrorText", text));
}

/// Runs `transfer`. An exception is traced on its way out.
template <class Transfer>
void traceFailureOf(const char* operation, ContextType type, const char* activity, Transfer transfer) {
    try {
        transfer();
    } catch (const zemtc::exception& error) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning)
            << operation << ' ' << type << ": caught exception " << activity << ": " << error;
        throw;
    }
}

/// Moves up to `length` bytes from the front of `input`, and returns their number.
std::size_t take(std::string_view& input, void* buffer, std::size_t length) {
    const std::size_t count = input.copy(static_cast<char*>(buffer), length);
    input.remove_prefix(count);
    return count;
}

struct KeyStoreOf {
    const Context& context;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, KeyStoreOf of) {
    const X509::CertificateStoreHndl store = of.context.getKeyStore();
    return stream << CryptoUtil::maskStoreName(store ? store->getStorePath() : nullptr) << '['
                  << CryptoUtil::maskStoreName(store ? store->getStoreName() : nullptr) << ']';
}

}  // namespace

std::size_t FilterWithStepByStepHandshake::receiveHandshakeBytes(void* buffer, std::size_t length, Call& call) {
    if (receiveRaw(buffer, length, call) == 0) {
        fail(Crypto__ErrorSSLHandshake(), "Channel closed during handshake");
    }
    return length;
}

// ---- The client

void Filter::Initiator::connect(ClientHandshakePhase phase) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "ENTER " << CONNECT << " (SSL " << getContextType()
                                        << ", key store=" << KeyStoreOf{*m_context} << ")";
    requireUsable("connect");
    std::int64_t elapsed = 0;
    Call call = startCall(elapsed);
    m_failed = true;  // stays when anything throws
    if (!m_engine) {
        createEngine();
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << CONNECT << ": checking SSL handshake status";
    shakeHands(phase, call);
    m_failed = false;
}

void Filter::Initiator::createEngine() {
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << CONNECT << ": create SSL engine";
    m_engine = m_context->createEngine(Type::Initiator, m_allocator);
    if (!m_engine) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << CONNECT << ' ' << getContextType() << ": failed to create SSL engine";
        fail(Crypto__ErrorSSLCreateEngine(), NO_ENGINE);
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << CONNECT << ": Successfully created SSL engine";
}

void Filter::Initiator::shakeHands(ClientHandshakePhase phase, Call& call) {
    m_record.clear();
    while (!isHandshakeFinished()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << CONNECT << ' ' << getContextType() << ": SSL handshake: not finished";
        Output request;
        const Engine::Result result =
            m_engine->wrap(m_record.get(), m_record.size_used(), request.data, request.length);
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
            << CONNECT << ": wrap result= " << result << ", serverLength=" << m_record.size_used()
            << ", clientLength=" << request.length;
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << CONNECT << ": sending request [" << request.length << "]";
        traceFailureOf(CONNECT, getContextType(), "sending request", [&] { sendRaw(request, call); });
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << CONNECT << ": sent request, got=" << request.length;

        if (!isHandshakeProgress(result)) {
            zemtc::string description(m_allocator);
            m_engine->getErrorDescription(description);
            DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
                << CONNECT << ' ' << getContextType() << ": failed to create SSL engine: " << description;
            fail(Crypto__ErrorSSLCreateEngine(), description.c_str());
        }
        if (result == Engine::Result::Finished) {
            continue;
        }
        if (phase == ClientHandshakePhase::FirstStep ||
            (phase == ClientHandshakePhase::UntilOutput && request.length != 0)) {
            return;
        }
        if (!isHandshakeFinished()) {
            receiveReply(call);
        }
    }
}

void Filter::Initiator::receiveReply(Call& call) {
    Header header;
    traceFailureOf(CONNECT, getContextType(), "receiving request",
                   [&] { receiveHandshakeBytes(&header, sizeof header, call); });
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << CONNECT << ": received reply, got=" << sizeof header;
    if (!header.isAcceptable()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << CONNECT << ' ' << getContextType()
                                            << ": failed to create SSL engine: " << INVALID_HEADER << ": " << header;
        fail(Crypto__ErrorSSLCreateEngine(), INVALID_HEADER);
    }
    receiveHandshakeBytes(startRecord(header), header.getLength(), call);
}

// ---- The server

void Filter::Acceptor::accept(const void* data, std::size_t length, ServerHandshakePhase phase) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "ENTER " << ACCEPT << " (SSL " << getContextType()
                                        << ", key store=" << KeyStoreOf{*m_context} << ", inputLength=" << length
                                        << ")";
    requireUsable("accept");
    std::int64_t elapsed = 0;
    Call call = startCall(elapsed);
    m_failed = true;  // stays when anything throws
    if (!m_engine) {
        m_engine = m_context->createEngine(Type::Acceptor, m_allocator);
    }
    if (!m_engine) {
        fail(Crypto__ErrorSSLCreateEngine(), NO_ENGINE);
    }
    m_engine->cleanErrorStack();
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << ACCEPT << ": checking SSL handshake status";

    std::string_view input(static_cast<const char*>(data), length);
    while (!isHandshakeFinished()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug)
            << ACCEPT << ' ' << getContextType() << ": SSL handshake: not finished, length = " << input.size();
        receiveRequest(input, call);
        answerRequest(call);
        if (phase == ServerHandshakePhase::FirstReply) {
            break;
        }
    }
    m_failed = false;
}

void Filter::Acceptor::receiveRequest(std::string_view& input, Call& call) {
    Header header;
    if (!input.empty()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << ACCEPT << ": writing header";
    }
    if (const std::size_t taken = take(input, &header, sizeof header); taken < sizeof header) {
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << ACCEPT << ": receive (I)";
        const std::size_t missing = sizeof header - taken;
        traceFailureOf(ACCEPT, getContextType(), "in receive I",
                       [&] { receiveHandshakeBytes(reinterpret_cast<char*>(&header) + taken, missing, call); });
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
            << ACCEPT << ": receive (I) got=" << missing << ", header.getLength()=" << header.getLength()
            << ", sizeof(header)=" << sizeof header;
    }
    if (!header.isAcceptable()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << ACCEPT << ' ' << getContextType() << ": " << INVALID_HEADER << ": " << header;
        fail(Crypto__ErrorSSLCreateEngine(), INVALID_HEADER);
    }

    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << ACCEPT << ": headerLength=" << header.getLength() << ", sizeof(header)=" << sizeof header;
    std::uint8_t* const body = startRecord(header);
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << ACCEPT << ": creating client data, clientLength=" << m_record.size_used();
    if (const std::size_t taken = take(input, body, header.getLength()); taken < header.getLength()) {
        const std::size_t missing = header.getLength() - taken;
        traceFailureOf(ACCEPT, getContextType(), "in receive II",
                       [&] { receiveHandshakeBytes(body + taken, missing, call); });
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << ACCEPT << ": received request (II), got=" << missing;
    }
}

void Filter::Acceptor::answerRequest(Call& call) {
    Output reply;
    const Engine::Result result = m_engine->unwrap(m_record.get(), m_record.size_used(), reply.data, reply.length);
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << ACCEPT << ", wrap result= " << result << ", serverLength=" << reply.length
        << ", clientLength=" << m_record.size_used();
    if (!isHandshakeProgress(result)) {
        zemtc::string description(m_allocator);
        m_engine->getErrorDescription(description);
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << ACCEPT << ' ' << getContextType() << ": error during SSL handshake: " << description;
        fail(Crypto__ErrorSSLHandshake(), description.c_str());
    }
    sendRaw(reply, call);
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << ACCEPT << ": sent reply, got=" << reply.length;
}

}  // namespace Crypto::SSL
