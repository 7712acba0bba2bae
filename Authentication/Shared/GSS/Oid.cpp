#include "Authentication/Shared/GSS/Oid.hpp"

#include <algorithm>

#include "Authentication/Shared/Manager/Allocator.hpp"
#include "Crypto/Shared/ASN1/ObjectIdentifier.hpp"
#include "zemt/ostream.hpp"

namespace Authentication::GSS {

Oid::Oid(const char* dottedText, zemtc::allocator& allocator) : m_bytes(allocator) {
    Crypto::ASN1::ObjectIdentifier identifier(allocator);
    identifier.setValue(dottedText);
    m_bytes.assign(identifier.getContent().view());
}

bool Oid::equals(const char* dottedText) const {
    return *this == Oid(dottedText, getAllocator());
}

bool Oid::containedIn(const zemtc::vector<Oid>& list) const noexcept {
    return std::find(list.begin(), list.end(), *this) != list.end();
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Oid& oid) {
    constexpr std::uint64_t ARCS_PER_ROOT = 40;
    const Crypto::ReferenceBuffer bytes = oid.getBytes();
    bool isFirst = true;
    std::uint64_t arc = 0;
    for (std::size_t index = 0; index < bytes.size_used(); ++index) {
        arc = arc << 7 | (bytes[index] & 0x7F);
        if ((bytes[index] & 0x80) != 0) {
            continue;
        }
        if (isFirst) {  // it holds two arcs
            const std::uint64_t root = std::min<std::uint64_t>(arc / ARCS_PER_ROOT, 2);
            stream << root;
            arc -= root * ARCS_PER_ROOT;
            isFirst = false;
        }
        stream << '.' << arc;
        arc = 0;
    }
    return stream;
}

}  // namespace Authentication::GSS
