// The engine's credentials, its handshake and the judgement of the peer.
#include <algorithm>
#include <utility>

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/SSL/MSCrypto/Engine.hpp"
#include "Crypto/Shared/X509/MSCrypto/Certificate.hpp"

namespace Crypto::SSL::MSCrypto {
namespace {

using namespace Provider::MSCrypto;

char* packageName() noexcept {
    return const_cast<char*>(UNISP_NAME_A);
}

/// The most that is kept of a handshake message that has not come completely.
constexpr std::size_t LONGEST_MESSAGE = 1 << 20;

struct ProtocolBits {
    ProtocolVersion version;
    DWORD initiator;
    DWORD acceptor;
};

constexpr ProtocolBits PROTOCOLS[] = {
    {ProtocolVersion::TLS10, SP_PROT_TLS1_0_CLIENT, SP_PROT_TLS1_0_SERVER},
    {ProtocolVersion::TLS11, SP_PROT_TLS1_1_CLIENT, SP_PROT_TLS1_1_SERVER},
    {ProtocolVersion::TLS12, SP_PROT_TLS1_2_CLIENT, SP_PROT_TLS1_2_SERVER},
    {ProtocolVersion::TLS13, SP_PROT_TLS1_3_CLIENT, SP_PROT_TLS1_3_SERVER},
};

ULONG largestToken(const Provider::MSCryptoAPI& api) noexcept {
    SecPkgInfoA* package = nullptr;
    if (api.QuerySecurityPackageInfoA(packageName(), &package) != SEC_E_OK) {
        return 0;
    }
    const ULONG size = package->cbMaxToken;
    api.FreeContextBuffer(package);
    return size;
}

/// Returns the error that tells best of a chain's faults.
HRESULT errorOfChain(DWORD faults) noexcept {
    constexpr std::pair<DWORD, HRESULT> ERRORS[] = {
        {CERT_TRUST_IS_NOT_SIGNATURE_VALID, TRUST_E_CERT_SIGNATURE},
        {CERT_TRUST_IS_UNTRUSTED_ROOT, CERT_E_UNTRUSTEDROOT},
        {CERT_TRUST_IS_PARTIAL_CHAIN, CERT_E_CHAINING},
        {CERT_TRUST_IS_NOT_TIME_VALID, CERT_E_EXPIRED},
        {CERT_TRUST_IS_NOT_VALID_FOR_USAGE, CERT_E_WRONG_USAGE},
    };
    for (const auto& [fault, error] : ERRORS) {
        if ((faults & fault) != 0) {
            return error;
        }
    }
    return faults == CERT_TRUST_NO_ERROR ? S_OK : TRUST_E_FAIL;
}

HRESULT lastError() noexcept {
    const DWORD error = ::GetLastError();
    return error != 0 ? static_cast<HRESULT>(error) : TRUST_E_FAIL;
}

/// Returns 0 for a certificate that is trusted for its side, and is that of `name` unless this is null.
HRESULT checkCertificate(PCCERT_CONTEXT certificate, bool isServer, wchar_t* name) noexcept {
    char* usage = const_cast<char*>(isServer ? szOID_PKIX_KP_SERVER_AUTH : szOID_PKIX_KP_CLIENT_AUTH);
    CERT_CHAIN_PARA wanted{sizeof wanted, {USAGE_MATCH_TYPE_AND, {1, &usage}}};
    OwnedChain chain;
    if (!::CertGetCertificateChain(nullptr, certificate, nullptr, certificate->hCertStore, &wanted, 0, nullptr,
                                   chain.place())) {
        return lastError();
    }

    constexpr DWORD IGNORE_NAME = 0x1000;  // SECURITY_FLAG_IGNORE_CERT_CN_INVALID of wininet.h
    SSL_EXTRA_CERT_CHAIN_POLICY_PARA peer{};
    peer.cbSize = sizeof peer;
    peer.dwAuthType = isServer ? AUTHTYPE_SERVER : AUTHTYPE_CLIENT;
    peer.fdwChecks = name == nullptr ? IGNORE_NAME : 0;
    peer.pwszServerName = name;
    CERT_CHAIN_POLICY_PARA policy{sizeof policy, 0, &peer};
    CERT_CHAIN_POLICY_STATUS verdict{};
    verdict.cbSize = sizeof verdict;
    if (!::CertVerifyCertificateChainPolicy(CERT_CHAIN_POLICY_SSL, chain.get(), &policy, &verdict)) {
        return lastError();
    }
    // Not every system's policy looks at all faults of the chain.
    return verdict.dwError != 0 ? static_cast<HRESULT>(verdict.dwError)
                                : errorOfChain(chain->TrustStatus.dwErrorStatus);
}

}  // namespace

bool Engine::acceptsAnyName() const {
    return getConfiguration().getTargetPrincipalName() == "*";
}

const zemtc::string& Engine::getTargetName() const {
    const zemtc::string& principal = getConfiguration().getTargetPrincipalName();
    return principal.empty() || acceptsAnyName() ? getConfiguration().getHostname() : principal;
}

void Engine::acquireCredentials() {
    const X509::CertificateHndl ownCertificate = m_context->getKeyStore()->getOwnCertificate();
    PCCERT_CONTEXT certificate = X509::MSCrypto::handleOf(ownCertificate);
    if (certificate == nullptr) {
        zemtc::raise(Crypto__ErrorSSLCreateEngine(), zemtc::msgarg_text("ErrorText", "No valid certificate specified"));
    }

    DWORD flags = SCH_USE_STRONG_CRYPTO;
    if (isInitiator()) {
        flags |= SCH_CRED_USE_DEFAULT_CREDS | SCH_CRED_SNI_CREDENTIAL;
        flags |= m_context->isVerificationRequired() ? SCH_CRED_AUTO_CRED_VALIDATION : SCH_CRED_MANUAL_CRED_VALIDATION;
        flags |= acceptsAnyName() ? SCH_CRED_NO_SERVERNAME_CHECK : 0;
    } else {
        flags |= SCH_CRED_NO_SYSTEM_MAPPER;
    }

    TLS_PARAMETERS parameters{};
    SCH_CREDENTIALS current{};
    current.dwVersion = SCH_CREDENTIALS_VERSION;
    current.cTlsParameters = 1;
    current.pTlsParameters = &parameters;
    SCHANNEL_CRED legacy{};
    legacy.dwVersion = SCHANNEL_CRED_VERSION;
    current.cCreds = legacy.cCreds = 1;
    current.paCred = legacy.paCred = &certificate;
    current.dwFlags = legacy.dwFlags = flags;

    ProtocolVersion minimum{};
    ProtocolVersion maximum{};
    getConfiguration().getSSLVersions(minimum, maximum);
    minimum = std::min(minimum, ProtocolVersion::TLS13);
    maximum = std::min(maximum, ProtocolVersion::TLS13);
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Set SSL Version to min:" << protocolversion_tostring(minimum)
                                       << " max:" << protocolversion_tostring(maximum);
    for (const ProtocolBits& protocol : PROTOCOLS) {
        const bool isWanted = minimum <= protocol.version && protocol.version <= maximum;
        (isWanted ? legacy.grbitEnabledProtocols : parameters.grbitDisabledProtocols) |=
            isInitiator() ? protocol.initiator : protocol.acceptor;
    }

    const auto acquire = [&](void* description) {
        return m_api.AcquireCredentialsHandleA(nullptr, packageName(),
                                               isInitiator() ? SECPKG_CRED_OUTBOUND : SECPKG_CRED_INBOUND, nullptr,
                                               description, nullptr, nullptr, &m_credentials, nullptr);
    };
    SECURITY_STATUS status = acquire(&current);
    if (status != SEC_E_OK) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning)
            << "AcquireCredentialsHandle failed with " << status
            << ": maybe we are on a pre Win10 system, retry with legacy code (without TLS13 support)";
        status = acquire(&legacy);
    }
    if (status != SEC_E_OK) {
        fail(Crypto__ErrorSSLCreateEngine(), status);
    }
}

SECURITY_STATUS Engine::callHandshake(SecBufferDesc& input, SecBufferDesc& output) {
    const bool verifies = m_context->isVerificationRequired();
    CtxtHandle* const soFar = isSet(m_securityContext) ? &m_securityContext : nullptr;
    ULONG attributes = 0;
    if (!isInitiator()) {
        const ULONG flags =
            ASC_REQ_STREAM | ASC_REQ_CONFIDENTIALITY | ASC_REQ_REPLAY_DETECT | (verifies ? ASC_REQ_MUTUAL_AUTH : 0);
        return m_api.AcceptSecurityContext(&m_credentials, soFar, &input, flags, 0, &m_securityContext, &output,
                                           &attributes, nullptr);
    }
    if (verifies && !acceptsAnyName() && getTargetName().empty()) {
        zemtc::raise(Crypto__ErrorSSLCertificateValidation(), zemtc::msgarg_text("ErrorText", "No hostname provided"));
    }
    const ULONG flags = ISC_REQ_STREAM | ISC_REQ_CONFIDENTIALITY | ISC_REQ_REPLAY_DETECT |
                        (verifies ? ISC_REQ_MUTUAL_AUTH : ISC_REQ_MANUAL_CRED_VALIDATION) |
                        (m_isCertificateDeclined ? ISC_REQ_USE_SUPPLIED_CREDS : 0);
    // Only the first step goes without an input; one that the peer asks for later has an empty one.
    return m_api.InitializeSecurityContextA(&m_credentials, soFar, const_cast<char*>(getTargetName().c_str()), flags, 0,
                                            0, soFar == nullptr && m_received.empty() ? nullptr : &input, 0,
                                            &m_securityContext, &output, &attributes, nullptr);
}

SSL::Engine::Result Engine::shakeHands() {
    const ULONG room = largestToken(m_api);
    m_record.resize(room);
    SecBuffer token{room, SECBUFFER_TOKEN, m_record.get_nc()};
    SecBuffer received[2] = {{toLength(m_received.size_used()), SECBUFFER_TOKEN, m_received.get_nc()}};
    SecBufferDesc output{SECBUFFER_VERSION, 1, &token};
    SecBufferDesc input{SECBUFFER_VERSION, std::size(received), received};

    const SECURITY_STATUS status = callHandshake(input, output);
    switch (status) {
    case SEC_E_OK:
    case SEC_I_CONTINUE_NEEDED:
        if (status == SEC_E_OK && m_context->isVerificationRequired()) {
            judgePeer();
        }
        keepLastReceived(sizeOfType(received, SECBUFFER_EXTRA));
        m_record.size_used(token.cbBuffer);
        return status == SEC_E_OK ? Result::Finished : Result::NeedWrap;
    case SEC_E_INCOMPLETE_MESSAGE:
        if (m_received.size_used() <= LONGEST_MESSAGE) {
            return Result::NeedWrap;
        }
        break;
    case SEC_I_INCOMPLETE_CREDENTIALS:
        // The server wants a certificate, and ours is of none of the issuers that it names. It may do without.
        if (!std::exchange(m_isCertificateDeclined, true)) {
            return shakeHands();
        }
        break;
    case SEC_E_WRONG_PRINCIPAL:
    case SEC_E_UNTRUSTED_ROOT:
    case SEC_E_CERT_UNKNOWN:
    case SEC_E_CERT_EXPIRED: fail(Crypto__ErrorSSLCertificateValidation(), status);
    default: break;
    }
    setErrorText(status);
    return Result::NotHandshaking;
}

void Engine::judgePeer() const {
    const X509::CertificateHndl certificate = getPeerCertificate();
    if (!certificate) {
        fail(Crypto__ErrorSSLCertificateValidation(), SEC_E_CERT_UNKNOWN);
    }
    zemtc::vector<wchar_t> name(get_allocator());
    if (isInitiator() && !acceptsAnyName()) {
        name.resize(getTargetName().size() + 1);
        const auto size = static_cast<int>(name.size());
        if (::MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, getTargetName().c_str(), size, name.data(), size) <=
            1) {
            fail(Crypto__ErrorSSLCertificateValidation(), SEC_E_WRONG_PRINCIPAL);
        }
    }
    if (const HRESULT error = checkCertificate(X509::MSCrypto::handleOf(certificate), isInitiator(),
                                               name.empty() ? nullptr : name.data())) {
        fail(Crypto__ErrorSSLCertificateValidation(), error);
    }
}

}  // namespace Crypto::SSL::MSCrypto
