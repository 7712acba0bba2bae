#pragma once

#include "Crypto/Shared/ASN1/Element.hpp"
#include "zemt/vector.hpp"

namespace Crypto::ASN1 {

/// An element that was read. It points into the buffer that it came from, which must outlive it and its copies: never
/// write it into that buffer. To go deeper, read its content again.
///
/// Input that ends too early throws `zemtc::out_of_range`, an unsupported length field `zemtc::runtime_error`, and
/// empty input `zemtc::invalid_argument`.
class ElementReference final : public Element {
public:
    ElementReference(Type type, const Buffer& content) noexcept : m_type(type), m_content(content) {}

    /// Returns the first element, and ignores what follows it.
    static ElementReference readSingleElement(const Buffer& buffer);
    /// Appends all elements. Expects DER: a length field that is longer than needed shifts the next element.
    static void readMultipleElements(const Buffer& buffer, zemtc::vector<ElementReference>& elements);

    const Buffer& getContent() const noexcept { return m_content; }

    Type getType() const override { return m_type; }
    std::size_t getContentLength() const override { return m_content.size_used(); }
    void appendContentTo(Buffer& out) const override { out.append(m_content); }

private:
    Type m_type;
    ReferenceBuffer m_content;
};

}  // namespace Crypto::ASN1
