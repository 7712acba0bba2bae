// The server's half of the two password methods.
#pragma once

#include <cstdint>
#include <optional>

#include "testserver/bytes.hpp"

namespace testserver {

inline constexpr char kScramPbkdf2Sha256[] = "SCRAMPBKDF2SHA256";
inline constexpr char kScramSha256[] = "SCRAMSHA256";

/// What both sides have seen before the proofs, and both proofs sign.
struct Challenges {
    Bytes salt;
    Bytes server;
    Bytes client;
};

/// What a server keeps of a password.
class Verifier {
public:
    /// With an iteration count the salted password comes from PBKDF2, without one from a single HMAC.
    Verifier(ByteView password, ByteView salt, std::optional<std::uint32_t> iterations);

    bool accepts(ByteView clientProof, const Challenges& challenges) const;
    Bytes serverProof(const Challenges& challenges) const;

private:
    Bytes m_storedKey;
    Bytes m_serverKey;
};

}  // namespace testserver
