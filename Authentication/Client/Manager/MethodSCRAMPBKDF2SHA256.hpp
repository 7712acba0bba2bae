#pragma once

#include "Authentication/Client/Manager/PasswordMethod.hpp"

namespace Authentication::Client {

/// SCRAM-PBKDF2-SHA-256. The server sends { salt, server challenge, iteration count }, the client answers
/// { client proof }, and the server proves with { server proof, session cookie, ... } that it knows the password too.
class MethodSCRAMPBKDF2SHA256 : public PasswordMethod {
public:
    class Initiator;

    static constexpr std::size_t MIN_SALT_LENGTH = 16;
    /// With fewer, a recorded logon would make guessing the password cheap.
    static constexpr std::uint32_t MIN_ITERATIONS = 15'000;
    /// Seconds of work. With more, a peer could keep the thread computing past every time-out.
    static constexpr std::uint32_t MAX_ITERATIONS = 10'000'000;

    bool needsCryptoProvider() const override { return true; }

protected:
    explicit MethodSCRAMPBKDF2SHA256(zemtc::allocator& allocator) noexcept
        : PasswordMethod(allocator, MethodType::PBKDF2, METHOD_NAME_SCRAMPBKDF2SHA256, "PBKDF2") {}

    std::uint32_t m_iterations = 0;
};

class MethodSCRAMPBKDF2SHA256::Initiator final : public MethodSCRAMPBKDF2SHA256 {
public:
    Initiator(const void* logonName, std::size_t length, zemtc::allocator& allocator);

private:
    /// A salt of more than 16 bytes raises the `zemtc::runtime_error` of the key derivation.
    bool answerChallenge(const CodecParameters& challenge, EvalStatus& status) override;
    bool checkCompletion(const Crypto::Buffer& completion, EvalStatus& status) override;
    bool readIterations(const Crypto::Buffer& count, EvalStatus& status);

    Crypto::DynamicBuffer m_expectedServerProof;
};

}  // namespace Authentication::Client
