#include "Authentication/Client/Manager/MethodSCRAMPBKDF2SHA256.hpp"

#include "Crypto/Shared/Primitive/SCRAM.hpp"
#include "zemt/impl/byte_order.hpp"

namespace Authentication::Client {

using Crypto::Primitive::SCRAMPBKDF2SHA256;

MethodSCRAMPBKDF2SHA256::Initiator::Initiator(const void* logonName, std::size_t length, zemtc::allocator& allocator)
    : MethodSCRAMPBKDF2SHA256(allocator), m_expectedServerProof(allocator) {
    setLogonName(logonName, length);
}

bool MethodSCRAMPBKDF2SHA256::Initiator::answerChallenge(const CodecParameters& challenge, EvalStatus& status) {
    if (!checkEmbeddedCount(challenge, 3, status)) {
        return false;
    }
    const Crypto::Buffer& salt = challenge[0];
    const Crypto::Buffer& serverChallenge = challenge[1];
    if (salt.size_used() < MIN_SALT_LENGTH) {
        return fail(status, "Salt length is too small", salt.size_used());
    }
    if (!readIterations(challenge[2], status)) {
        return false;
    }

    SCRAMPBKDF2SHA256 scram(getProvider(), m_iterations, m_allocator);
    Crypto::DynamicBuffer proof(m_allocator, scram.getLength());
    m_expectedServerProof.resize(scram.getLength());
    const int result =
        scram.generateClient(proof.get_nc(), m_expectedServerProof.get_nc(), clientChallenge().get(),
                             clientChallenge().size_used(), salt.get(), salt.size_used(), serverChallenge.get(),
                             serverChallenge.size_used(), password().get(), password().size_used());
    if (result != SCRAMPBKDF2SHA256::SUCCESS) {
        return fail(status, "Failed to generate the client proof", result);
    }
    proof.size_used(scram.getLength());
    m_expectedServerProof.size_used(scram.getLength());
    return sendAnswer({Crypto::ReferenceBuffer(proof)}, status);
}

bool MethodSCRAMPBKDF2SHA256::Initiator::readIterations(const Crypto::Buffer& count, EvalStatus& status) {
    if (count.size_used() != sizeof(m_iterations)) {
        return fail(status, "Unexpected binary size for the number of iterations", count.size_used());
    }
    m_iterations = zemtc::impl::loadBigEndian<std::uint32_t>(count.get());
    if (m_iterations < MIN_ITERATIONS) {
        return fail(status, "Number of iterations is too small", m_iterations);
    }
    if (m_iterations > MAX_ITERATIONS) {
        return fail(status, "Number of iterations is too large", m_iterations);
    }
    return true;
}

bool MethodSCRAMPBKDF2SHA256::Initiator::checkCompletion(const Crypto::Buffer& completion, EvalStatus& status) {
    CodecParameters embedded(m_allocator);
    if (!readEmbedded(completion, embedded, status)) {
        return false;
    }
    if (!m_expectedServerProof.secureEqualLocal(embedded.front())) {  // the reader accepts no empty collection
        return fail(status, "Client nonce does not match");
    }
    if (embedded.size() > 1) {
        takeCookie(embedded[1]);
    }
    return true;
}

}  // namespace Authentication::Client
