#include "Crypto/Shared/ASN1/Sequence.hpp"

#include "zemt/raise.hpp"

namespace Crypto::ASN1 {

std::size_t Sequence::getContentLength() const {
    std::size_t length = 0;
    for (const Ptr<Element>& child : m_children) {
        length += child->getEncodedSize();
    }
    return length;
}

void Sequence::appendContentTo(Buffer& out) const {
    if (m_children.empty()) {
        zemtc::raise<zemtc::runtime_error>("Sequence cannot be empty");
    }
    for (const Ptr<Element>& child : m_children) {
        child->appendTo(out);
    }
}

}  // namespace Crypto::ASN1
