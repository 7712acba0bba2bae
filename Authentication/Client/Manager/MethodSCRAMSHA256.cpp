#include "Authentication/Client/Manager/MethodSCRAMSHA256.hpp"

#include "Crypto/Shared/Primitive/SCRAM.hpp"

namespace Authentication::Client {

using Crypto::Primitive::SCRAM;

MethodSCRAMSHA256::Initiator::Initiator(const void* logonName, std::size_t length, zemtc::allocator& allocator)
    : MethodSCRAMSHA256(allocator) {
    setLogonName(logonName, length);
}

bool MethodSCRAMSHA256::Initiator::answerChallenge(const CodecParameters& challenge, EvalStatus& status) {
    if (!checkEmbeddedCount(challenge, 2, status)) {
        return false;
    }
    const Crypto::Buffer& salt = challenge[0];
    const Crypto::Buffer& serverChallenge = challenge[1];

    SCRAM scram(SCRAM::HashType::SHA256, m_allocator);
    Crypto::DynamicBuffer proof(m_allocator, scram.getLength());
    const int result = scram.generateClient(
        proof.get_nc(), nullptr, clientChallenge().get(), clientChallenge().size_used(), salt.get(), salt.size_used(),
        serverChallenge.get(), serverChallenge.size_used(), password().get(), password().size_used());
    if (result != SCRAM::SUCCESS) {
        return fail(status, "Failed to generate the client proof", result);
    }
    proof.size_used(scram.getLength());
    return sendAnswer({Crypto::ReferenceBuffer(proof)}, status);
}

}  // namespace Authentication::Client
