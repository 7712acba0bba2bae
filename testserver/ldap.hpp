// The server's half of the logon by LDAP, in which the password travels encrypted under a key that the client makes.
#pragma once

#include <optional>

#include "testserver/bytes.hpp"

namespace testserver {

inline constexpr char kLdap[] = "LDAP";

/// The two halves of one RSA key of 2048 bits, as PEM text. It is made on first use and serves the whole process.
std::string ldapPublicKey();
std::string ldapPrivateKey();

/// Returns the password, or nothing unless both blocks can be decrypted and end with the server's nonce.
///
///     key block        RSA-OAEP with SHA-1 of: an AES key of 32 bytes, the nonce
///     password block   AES-256-CBC, padded, from the nonce's first 16 bytes on, of: the password, 00, the nonce
std::optional<Bytes> decryptLdapPassword(ByteView keyBlock, ByteView passwordBlock, ByteView serverNonce);

}  // namespace testserver
