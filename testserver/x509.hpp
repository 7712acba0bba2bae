// The server's half of the logon and the user switch by certificate.
#pragma once

#include <cstdint>

#include "testserver/bytes.hpp"

namespace testserver {

inline constexpr char kX509[] = "X509";

/// The DER of the first certificate of a PEM text; empty when it has none.
Bytes firstCertificateOf(ByteView pem);

/// Whether the key of this certificate, in DER, has signed the data: RSA over SHA-256, ECDSA over the hash that fits
/// the curve and with the signature in DER, or EdDSA.
bool isSignedBy(ByteView certificate, ByteView data, ByteView signature);

/// Whether `proof` is a JSON web token that the certificate's key has signed for the session with this connection id.
bool isProofOf(ByteView certificate, ByteView proof, std::int32_t connectionId);

}  // namespace testserver
