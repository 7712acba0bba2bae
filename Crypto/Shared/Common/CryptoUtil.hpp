// Stateless helpers for PEM text, certificate times, signatures and digests.
//
// A PEM text may hold a private key. The scanners therefore return views into their input and copy nothing, and what
// builds a new text writes into a `Buffer`, which can wipe it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "Crypto/Shared/Common/Buffer.hpp"
#include "Crypto/Shared/Common/SafeMemcmp.hpp"
#include "Crypto/Shared/Provider/Types.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Crypto {

/// The label of a private key's PEM block.
enum class PrivateKeyType : std::int32_t { Rsa = 0, Dsa = 1, Ec = 2, Pkcs8 = 3, Encrypted = 4, Unknown = 5 };

/// Returns "Invalid" for a value that has no name.
const char* toString(PrivateKeyType type) noexcept;

namespace CryptoUtil {

// ---- What may be shown in traces and messages

/// Returns a store's file name, and "***" for a name that is the store's own text, or looks like a key that was meant
/// to be one. Null is the empty name.
const char* maskStoreName(const char* name) noexcept;
/// Returns `text`, or "***" when it holds a private key, or looks like one.
std::string_view maskPrivateKey(std::string_view text) noexcept;

// ---- PEM text

using PEMBlocks = zemtc::vector<std::string_view>;

bool containsPEMCertificate(std::string_view text) noexcept;
inline bool containsPEMCertificate(const Buffer& text) noexcept {
    return containsPEMCertificate(text.view());
}

/// Removes blanks and line breaks in front of the first "-----BEGIN".
void trimCertificatePEM(zemtc::string& text);

/// Returns where a private key begins, or `npos`. Of several the kind decides: RSA, PKCS#8, EC, DSA, encrypted.
std::size_t findPrivateKey(std::string_view text) noexcept;
/// Sets `key` to the text from `start` through `endMarker`, and leaves it alone when there is no such marker.
void extractPrivateKeyFromPEM(std::string_view text, std::size_t start, std::string_view& key,
                              std::string_view endMarker) noexcept;

/// Appends the CERTIFICATE blocks, then the TRUSTED CERTIFICATE blocks. One without its END line swallows the next.
void parseCertificates(std::string_view text, PEMBlocks& certificates);
/// The same for a text that also has a private key. Throws `MissingPrivateKeyException` when it has none.
PrivateKeyType parseOwnCertificatePEM(std::string_view text, PEMBlocks& certificates, std::string_view& key);
PrivateKeyType parseOwnCertificatePEM(std::string_view text, PEMBlocks& certificates);
/// Appends every block that has its own END line, whatever its label.
void extractPEMEntries(std::string_view text, PEMBlocks& entries);

/// Decodes a text that is exactly one certificate. Throws `CertificateDefinitionInvalidException` for any other.
void normalizeCertificateFormat(std::string_view text, Buffer& der);
/// Replaces `pem` by a block whose label is `contentType` in capitals. No line break follows the END line.
void createPEMFromDER(const char* contentType, const Buffer& der, zemtc::string& pem);

/// Appends one block to `out` in lines of 64 characters, however its line breaks have been lost or replaced by blanks.
/// No line break follows the END line. Throws `zemtc::invalid_argument` when it lacks one of its four runs of dashes.
void formatPEMString(std::string_view pem, Buffer& out);
/// The same in place, for a text that is no secret.
void formatPEMString(zemtc::string& pem);
/// Replaces the content of `out` by the formatted blocks of `text`, each followed by a line feed.
void normalizePEM(std::string_view text, Buffer& out);

// ---- Certificate times. A malformed text throws `CertificateDefinitionInvalidException` or the time stamp error.

/// Returns an ASN.1 UTCTime or GeneralizedTime as microseconds since 1970-01-01 UTC. Earlier years are refused.
std::uint64_t convertGeneralizedTime(std::string_view time);
/// Rewrite the start of `in` as "YYYY-MM-DD hh:mm" and as "YYYY-MM-DD hh:mm:ss".
void convertYYMMDDhhmm(std::string_view in, zemtc::string& out);
void convertYYYYMMDDhhmmss(std::string_view in, zemtc::string& out);
/// Returns the time stamp `text` corrected by the offset whose sign is at `position` of `in`.
std::uint64_t calculateDelta(const zemtc::string& text, std::size_t position, std::string_view in);

// ---- DSA and ECDSA signatures. A wrong shape is traced and returns false; malformed DER throws.

/// Writes the SEQUENCE of two INTEGERs for the unsigned numbers `r` and `s`, which have the same length.
bool convertDSASignatureToASN1(const Buffer& r, const Buffer& s, Buffer& der);
/// Both results get the length of the longer number, which may be less than the curve's size: the caller pads.
bool convertDSASignatureFromASN1(const Buffer& der, Buffer& r, Buffer& s);

Provider::HashType getECDSAPreferredHashTypeForKeySize(std::size_t bits) noexcept;

// ---- Digests and secrets

/// Hashes with the provider of the default configuration. Throws `zemtc::runtime_error` when that is not usable.
void computeHash(const Buffer& data, Buffer& digest, Provider::HashType type);
/// Replaces `hex` by the SHA-256 of `text` in lower-case hexadecimal.
void computeHash(std::string_view text, zemtc::string& hex);

/// Compares `count` characters in a time that depends on `count` alone. Returns true only when they are equal, neither
/// text ends within them, and `right` goes on after them.
bool safe_strncmp(const char* left, const char* right, std::size_t count) noexcept;

}  // namespace CryptoUtil
}  // namespace Crypto
