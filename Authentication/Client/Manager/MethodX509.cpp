#include "Authentication/Client/Manager/MethodX509.hpp"

#include "Authentication/Client/Manager/MethodX509ConnectHelper.hpp"
#include "Authentication/Client/Manager/SigningScheme.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"

namespace Authentication::Client {

using Crypto::X509::CertificateHndl;

void MethodX509::setKeyStore(const char* store, std::size_t storeLength, const char* password,
                             std::size_t passwordLength) {
    if (store == nullptr) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Empty pointer for key store";
    }
    m_keyStore.assign(std::string_view(store, store != nullptr ? storeLength : 0));
    m_keyStorePassword.assign(std::string_view(password, password != nullptr ? passwordLength : 0));
}

bool MethodX509::step(const CodecParameters& parameters, EvalStatus& status) {
    bool succeeded = false;
    switch (state()) {
    case State::Initialized: succeeded = processAuthRequest(status); break;
    case State::AuthenticationRequestSent: succeeded = processAuthReply(parameters, status); break;
    case State::Completed: succeeded = processConnectReply(parameters, status); break;
    default: return setErrorStatus(status, "Invalid state");
    }
    traceState("status after evaluate=");
    return succeeded;
}

bool MethodX509::processAuthRequest(EvalStatus& status) {
    return initializeCertificateStore(status) &&
           encodeRequest(Crypto::ReferenceBuffer(), INITIAL_REQUEST_FAILED, status) &&
           advance(State::AuthenticationRequestSent, EvalStatus::Continue, status);
}

bool MethodX509::initializeCertificateStore(EvalStatus& status) {
    MethodX509ConnectHelper helper(m_allocator);
    helper.setProvider(getProvider());
    if (!helper.setKeyStore(m_keyStore.c_str(), m_keyStorePassword.empty() ? nullptr : m_keyStorePassword.c_str())) {
        return setErrorStatus(status, helper.getErrorText());
    }
    m_store = helper.getCertificateStore();
    return true;
}

bool MethodX509::processAuthReply(const CodecParameters& parameters, EvalStatus& status) {
    if (!checkReply(parameters, status)) {
        return false;
    }
    const Crypto::Buffer& nonce = parameters[1];
    if (nonce.size_used() < MIN_NONCE_LENGTH) {
        return fail(status, "server nonce too short", nonce.size_used());
    }
    const CertificateHndl own = m_store->getOwnCertificate();
    if (!own) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Info) << "No own certificate found";
        return setErrorStatus(status, "No own certificate found");
    }
    zemtc::string refusal(m_allocator);
    const std::optional<SigningScheme> scheme = SigningScheme::of(*own, *getProvider(), refusal);
    if (!scheme) {
        return setErrorStatus(status, refusal.c_str());
    }
    return sendSignedCertificate(own, nonce, scheme->signType, scheme->hashType, status);
}

bool MethodX509::sendSignedCertificate(const CertificateHndl& own, const Crypto::Buffer& nonce,
                                       Crypto::Provider::SignType signType, Crypto::Provider::HashType hashType,
                                       EvalStatus& status) {
    Crypto::X509::CertificateList chain(m_allocator);
    m_store->getCertificateChain(own, chain);

    Crypto::DynamicBuffer signedData(m_allocator);
    own->getASN1Encoded(signedData);
    const std::size_t ownLength = signedData.size_used();
    zemtc::vector<std::size_t> issuerLengths(m_allocator);
    for (const CertificateHndl& issuer : chain) {
        Crypto::DynamicBuffer der(m_allocator);
        issuer->getASN1Encoded(der);
        signedData.append(der);
        issuerLengths.push_back(der.size_used());
    }
    signedData.append(nonce);

    // The certificates of the request are views into the signed data, which is complete now.
    CodecParameterCollection request(m_allocator);
    request.addParameter(getName());
    const auto proof = request.addParameterCollection();
    proof->addParameter(signedData.get(), ownLength);
    if (chain.empty()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Info) << "no chain certificates";
        proof->addEmptyParameter();
    } else {
        const auto issuers = proof->addParameterCollection();
        const std::uint8_t* next = signedData.get() + ownLength;
        for (const std::size_t length : issuerLengths) {
            issuers->addParameter(next, length);
            next += length;
        }
    }

    Crypto::DynamicBuffer signature(m_allocator);
    if (!m_store->signData(signedData.get(), signedData.size_used(), signature, hashType, signType)) {
        return fail(status, "Signing with the own certificate failed");
    }
    proof->addParameter(signature);
    return encodeRequest(request, CONNECT_REQUEST_FAILED, status) &&
           advance(State::Completed, EvalStatus::Final, status);
}

bool MethodX509::processConnectReply(const CodecParameters& parameters, EvalStatus& status) {
    CodecParameters embedded(m_allocator);
    if (!checkReply(parameters, status) || !readEmbedded(parameters[1], embedded, status)) {
        return false;
    }
    // A name that the application has given stays. Under that the cookie of another user would be refused.
    const bool isNamedRight = setLogonName(embedded[0].get(), embedded[0].size_used());
    if (isNamedRight && embedded.size() > 1) {
        takeCookie(embedded[1]);
    }
    return advance(State::Authenticated, EvalStatus::Complete, status);
}

}  // namespace Authentication::Client
