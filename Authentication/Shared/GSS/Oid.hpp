#pragma once

#include "Crypto/Shared/Common/Buffer.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Authentication::GSS {

inline constexpr const char* KERBEROS_5 = "1.2.840.113554.1.2.2";

/// The object identifier of a mechanism or of a type of names. A dotted text that is none throws
/// `zemtc::invalid_argument`.
class Oid {
public:
    Oid(const char* dottedText, zemtc::allocator& allocator);
    /// Takes encoded bytes as they are.
    Oid(const Crypto::Buffer& bytes, zemtc::allocator& allocator) : m_bytes(bytes.view(), allocator) {}

    /// Returns the content of the DER element, without tag and length.
    Crypto::ReferenceBuffer getBytes() const noexcept { return Crypto::ReferenceBuffer(m_bytes); }

    bool operator==(const Oid& other) const noexcept { return m_bytes.view() == other.m_bytes.view(); }
    bool equals(const char* dottedText) const;
    bool containedIn(const zemtc::vector<Oid>& list) const noexcept;

private:
    zemtc::string m_bytes;
};

/// Writes the dotted text.
zemtc::ostream& operator<<(zemtc::ostream& stream, const Oid& oid);

}  // namespace Authentication::GSS
