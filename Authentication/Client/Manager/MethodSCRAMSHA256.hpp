#pragma once

#include "Authentication/Client/Manager/PasswordMethod.hpp"

namespace Authentication::Client {

/// SCRAM-SHA-256. The server sends { salt, server challenge } and the client answers { client proof }. The server
/// proves nothing: only TLS tells the client whom it has reached.
class MethodSCRAMSHA256 : public PasswordMethod {
public:
    class Initiator;

protected:
    explicit MethodSCRAMSHA256(zemtc::allocator& allocator) noexcept
        : PasswordMethod(allocator, MethodType::Password, METHOD_NAME_SCRAMSHA256, "PWD") {}
};

class MethodSCRAMSHA256::Initiator final : public MethodSCRAMSHA256 {
public:
    Initiator(const void* logonName, std::size_t length, zemtc::allocator& allocator);

private:
    bool answerChallenge(const CodecParameters& challenge, EvalStatus& status) override;
};

}  // namespace Authentication::Client
