// The engine's records. Handshake.cpp has its credentials, the handshake and the judgement of the peer.
#include "Crypto/Shared/SSL/MSCrypto/Engine.hpp"

#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/X509/MSCrypto/Certificate.hpp"

namespace Crypto::SSL::MSCrypto {
namespace {

using namespace Provider::MSCrypto;

void handOut(const Buffer& bytes, const void*& output, std::size_t& outputLength) noexcept {
    output = bytes.empty() ? nullptr : bytes.get();
    outputLength = bytes.size_used();
}

const char* nameOf(DWORD value, std::initializer_list<std::pair<DWORD, const char*>> names, const char* other) {
    const auto* const found = std::ranges::find(names, value, &std::pair<DWORD, const char*>::first);
    return found != names.end() ? found->second : other;
}

}  // namespace

Engine::Engine(Type type, ContextHndl context, const Provider::MSCryptoAPI& api, zemtc::allocator& allocator)
    : SSL::Engine(allocator),
      m_type(type),
      m_api(api),
      m_context(std::move(context)),
      m_errorText(allocator),
      m_received(allocator),
      m_record(allocator),
      m_plain(allocator) {
    acquireCredentials();
}

Engine::~Engine() {
    if (isSet(m_securityContext)) {
        m_api.DeleteSecurityContext(&m_securityContext);
    }
    m_api.FreeCredentialsHandle(&m_credentials);
}

// ---- Failures

void Engine::setErrorText(SECURITY_STATUS status) const {
    m_errorText.clear();
    Provider::MSCryptoAPI::appendErrorText(static_cast<DWORD>(status), m_errorText);
}

void Engine::fail(const zemtc::error_code& code, SECURITY_STATUS status, zemtc::call_site site) const {
    setErrorText(status);
    zemtc::raise({code, site}, zemtc::msgarg_text("ErrorText", m_errorText.c_str()));
}

void Engine::getErrorDescription(zemtc::string& description) const {
    description = m_errorText;
    m_errorText.clear();
}

// ---- What Schannel tells of the connection

SECURITY_STATUS Engine::query(ULONG attribute, void* result) const {
    return isSet(m_securityContext) ? m_api.QueryContextAttributesA(&m_securityContext, attribute, result)
                                    : SEC_E_INVALID_HANDLE;
}

SecPkgContext_StreamSizes Engine::getStreamSizes() const {
    SecPkgContext_StreamSizes sizes{};
    const SECURITY_STATUS status = query(SECPKG_ATTR_STREAM_SIZES, &sizes);
    if (status != SEC_E_OK || sizes.cbMaximumMessage == 0) {
        fail(Crypto__ErrorSSLHandshake(), status != SEC_E_OK ? status : SEC_E_INTERNAL_ERROR);
    }
    return sizes;
}

X509::CertificateHndl Engine::getPeerCertificate() const {
    PCCERT_CONTEXT certificate = nullptr;
    if (query(SECPKG_ATTR_REMOTE_CERT_CONTEXT, &certificate) != SEC_E_OK) {
        return nullptr;
    }
    return X509::MSCrypto::Certificate::create(OwnedCertificate(certificate), get_allocator());
}

bool Engine::getCipherSuite(zemtc::string& name) const {
    SecPkgContext_ConnectionInfo info{};
    if (query(SECPKG_ATTR_CONNECTION_INFO, &info) != SEC_E_OK) {
        return false;
    }
    name += nameOf(info.dwProtocol,
                   {{SP_PROT_SSL3_SERVER, "SSL"},
                    {SP_PROT_SSL3_CLIENT, "SSL"},
                    {SP_PROT_TLS1_SERVER, "TLS"},
                    {SP_PROT_TLS1_CLIENT, "TLS"}},
                   "(protocol)");
    name += nameOf(info.aiExch, {{CALG_RSA_KEYX, "_RSA"}, {CALG_DH_EPHEM, "_DH"}}, "_(key exchange)");
    name += nameOf(info.aiCipher,
                   {{CALG_DES, "_WITH_DES_CBC"},
                    {CALG_RC2, "_WITH_RC2_CBC"},
                    {CALG_3DES, "_WITH_3DES_CBC"},
                    {CALG_AES_128, "_WITH_AES_128_CBC"},
                    {CALG_AES_256, "_WITH_AES_256_CBC"},
                    {CALG_RC4, "_WITH_RC4_CBC"}},
                   "_WITH_(cipher)");
    name += nameOf(info.aiHash, {{CALG_MD5, "_MD5"}, {CALG_SHA1, "_SHA"}}, "_(hash)");
    return true;
}

// ---- The steps

void Engine::receive(const void* input, std::size_t inputLength) {
    m_received.append(input, input != nullptr ? inputLength : 0);
}

void Engine::keepLastReceived(std::size_t count) {
    if (count < m_received.size_used()) {
        m_received.trimFront(m_received.size_used() - count);
    }
}

SSL::Engine::Result Engine::evaluate(const void* input, std::size_t inputLength, const void*& output,
                                     std::size_t& outputLength) {
    receive(input, inputLength);
    const Result result = shakeHands();
    if (result == Result::Finished) {
        getCipherSuite(m_encryptionInfo.cipherSuite);
    }
    handOut(m_record, output, outputLength);
    return m_status = result;
}

SSL::Engine::Result Engine::encrypt(const void* input, std::size_t inputLength, const void*& output,
                                    std::size_t& outputLength) {
    if (m_isRenegotiating) {  // the peer may be another one by now
        fail(Crypto__ErrorSSLHandshake(), SEC_E_OUT_OF_SEQUENCE);
    }
    const SecPkgContext_StreamSizes sizes = getStreamSizes();
    const std::size_t overhead = std::size_t{sizes.cbHeader} + sizes.cbTrailer;
    m_record.resize(inputLength + (inputLength / sizes.cbMaximumMessage + 1) * overhead);

    // Each record is made where it is handed out. Header and trailer may turn out shorter than their room.
    std::size_t used = 0;
    for (std::size_t done = 0; done < inputLength; done += sizes.cbMaximumMessage) {
        const auto piece = static_cast<ULONG>(std::min<std::size_t>(inputLength - done, sizes.cbMaximumMessage));
        BYTE* const header = m_record.get_nc() + used;
        BYTE* const data = std::fill_n(header, sizes.cbHeader, BYTE{0});
        BYTE* const trailer = std::copy_n(static_cast<const BYTE*>(input) + done, piece, data);
        std::fill_n(trailer, sizes.cbTrailer, BYTE{0});
        SecBuffer buffers[] = {{sizes.cbHeader, SECBUFFER_STREAM_HEADER, header},
                               {piece, SECBUFFER_DATA, data},
                               {sizes.cbTrailer, SECBUFFER_STREAM_TRAILER, trailer},
                               {0, SECBUFFER_EMPTY, nullptr}};
        SecBufferDesc message{SECBUFFER_VERSION, std::size(buffers), buffers};
        if (const SECURITY_STATUS status = m_api.EncryptMessage(&m_securityContext, 0, &message, 0);
            status != SEC_E_OK) {
            fail(Crypto__ErrorSSLHandshake(), status);
        }
        for (const SecBuffer& part : {buffers[0], buffers[1], buffers[2]}) {
            std::memmove(m_record.get_nc() + used, part.pvBuffer, part.cbBuffer);
            used += part.cbBuffer;
        }
    }
    m_record.size_used(used);
    handOut(m_record, output, outputLength);
    return Result::Ok;
}

SECURITY_STATUS Engine::decryptRecord(std::size_t recordLimit) {
    const std::size_t piece = std::min(m_received.size_used(), recordLimit);
    SecBuffer buffers[4] = {{toLength(piece), SECBUFFER_DATA, m_received.get_nc()}};
    SecBufferDesc message{SECBUFFER_VERSION, std::size(buffers), buffers};
    const SECURITY_STATUS status = m_api.DecryptMessage(&m_securityContext, &message, 0, nullptr);
    if (status != SEC_E_OK && status != SEC_I_RENEGOTIATE && status != SEC_I_CONTEXT_EXPIRED) {
        fail(Crypto__ErrorSSLHandshake(), status);
    }
    // While the first buffer has its old type, it shows the input and no data.
    const SecBuffer* const data = std::ranges::find(buffers, ULONG{SECBUFFER_DATA}, &SecBuffer::BufferType);
    if (data != std::end(buffers) && data != buffers && status != SEC_I_CONTEXT_EXPIRED) {
        m_plain.append(data->pvBuffer, data->cbBuffer);
    }
    const std::size_t extra = sizeOfType(buffers, SECBUFFER_EXTRA);
    if (status == SEC_E_OK && extra >= piece) {  // it would never end
        fail(Crypto__ErrorSSLHandshake(), SEC_E_INTERNAL_ERROR);
    }
    keepLastReceived(m_received.size_used() - piece + extra);
    return status;
}

SSL::Engine::Result Engine::decrypt(const void* input, std::size_t inputLength, const void*& output,
                                    std::size_t& outputLength) {
    receive(input, inputLength);
    m_plain.resize(m_received.size_used());
    handOut(m_plain, output, outputLength);
    for (;;) {
        // Data and a token can't both be handed out: after data, the handshake waits for the next call.
        if (m_isRenegotiating && m_plain.empty()) {
            const Result result = shakeHands();
            if (result == Result::NotHandshaking) {
                zemtc::raise(Crypto__ErrorSSLHandshake(), zemtc::msgarg_text("ErrorText", m_errorText.c_str()));
            }
            m_isRenegotiating = result != Result::Finished;
            if (!m_record.empty()) {
                handOut(m_record, output, outputLength);
                return Result::NeedWrap;
            }
        }
        if (m_isRenegotiating || m_received.empty()) {
            handOut(m_plain, output, outputLength);
            return m_plain.empty() ? Result::NeedUnwrap : Result::Ok;
        }
        const SecPkgContext_StreamSizes sizes = getStreamSizes();
        const SECURITY_STATUS status =
            decryptRecord(std::size_t{sizes.cbHeader} + sizes.cbMaximumMessage + sizes.cbTrailer);
        if (status == SEC_I_CONTEXT_EXPIRED) {
            handOut(m_plain, output, outputLength);
            return Result::Closed;
        }
        m_isRenegotiating = status == SEC_I_RENEGOTIATE;
    }
}

}  // namespace Crypto::SSL::MSCrypto
