#pragma once

#include <span>

#include "Crypto/Shared/ASN1/Element.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "zemt/vector.hpp"

namespace Crypto::ASN1 {

class ObjectIdentifier final : public Element {
public:
    /// The content bytes, without tag and length, of the identifiers that public keys need. Never destroyed.
    struct CommonValues {
        static const ReferenceBuffer& rsaEncryption;  ///< 1.2.840.113549.1.1.1
        static const ReferenceBuffer& ecPublicKey;    ///< 1.2.840.10045.2.1
        static const ReferenceBuffer& secp256r1;      ///< 1.2.840.10045.3.1.7
        static const ReferenceBuffer& secp384r1;      ///< 1.3.132.0.34
        static const ReferenceBuffer& secp521r1;      ///< 1.3.132.0.35
        static const ReferenceBuffer& ed25519;        ///< 1.3.101.112
        static const ReferenceBuffer& ed448;          ///< 1.3.101.113
    };

    explicit ObjectIdentifier(zemtc::allocator& allocator) noexcept : m_arcs(allocator), m_content(allocator) {}

    /// Takes at least two arcs. The first is 0, 1 or 2; under 0 and 1 the second is at most 39.
    void setValue(std::span<const std::uint64_t> arcs);
    /// Takes the arcs as dotted text. Blanks and "+" may precede a number, and anything may follow it.
    void setValue(const char* oidText);
    /// Takes content bytes as they are, and has no arcs afterwards.
    void setValue(const Buffer& content);

    /// Build a value arc by arc: the content changes only with `encodeArcs`.
    void addArc(std::uint64_t arc);
    void encodeArcs();

    /// Appends groups of seven bits, the highest first, all but the last with the top bit set.
    static void appendBase128EncodedInteger(Buffer& out, std::uint64_t value);

    const Buffer& getContent() const noexcept { return m_content; }

    Type getType() const override { return Type::ObjectIdentifier; }
    std::size_t getContentLength() const override { return m_content.size_used(); }
    void appendContentTo(Buffer& out) const override;

private:
    zemtc::vector<std::uint64_t> m_arcs;
    DynamicBuffer m_content;
};

}  // namespace Crypto::ASN1
