#include "Crypto/Shared/X509/MSCrypto/Principal.hpp"

#include <algorithm>
#include <string_view>

#include "zemt/ext/ascii.hpp"

namespace Crypto::X509::MSCrypto {

using namespace Provider::MSCrypto;

namespace {

/// Windows hands out the two Unicode types in UTF-16, and all others as they are encoded.
void assignValue(const CERT_RDN_ATTR& attribute, zemtc::string& text) {
    const CERT_RDN_VALUE_BLOB& value = attribute.Value;
    if (attribute.dwValueType != CERT_RDN_UTF8_STRING && attribute.dwValueType != CERT_RDN_BMP_STRING) {
        text.assign(ReferenceBuffer(value.pbData, value.cbData).view());
        return;
    }
    DynamicBuffer utf8;
    fetch(utf8, [&](BYTE* bytes, DWORD& size) {
        size = static_cast<DWORD>(::WideCharToMultiByte(CP_UTF8, 0, reinterpret_cast<const wchar_t*>(value.pbData),
                                                        static_cast<int>(value.cbData / sizeof(wchar_t)),
                                                        reinterpret_cast<char*>(bytes), static_cast<int>(size), nullptr,
                                                        nullptr));
    });
    text.assign(utf8.view());
}

}  // namespace

Principal::Principal(const CERT_NAME_BLOB& name, zemtc::allocator& allocator)
    : X509::Principal(allocator), m_der(allocator, name.pbData, name.cbData), m_blob{name.cbData, bytesOf(m_der)} {}

void Principal::getName(zemtc::string& name) const {
    DynamicBuffer text(get_allocator());
    fetch(text, [&](BYTE* bytes, DWORD& size) {
        size = ::CertNameToStrA(ANY_ENCODING, &m_blob, CERT_X500_NAME_STR | CERT_NAME_STR_REVERSE_FLAG,
                                reinterpret_cast<char*>(bytes), size);
    });
    name.assign(text.view().substr(0, text.empty() ? 0 : text.size_used() - 1));
}

zemtc::string Principal::getCommonName(zemtc::allocator& allocator) const {
    DynamicBuffer decoded(allocator);
    fetch(decoded, [&](BYTE* bytes, DWORD& size) {
        if (!::CryptDecodeObject(ANY_ENCODING, X509_NAME, m_blob.pbData, m_blob.cbData, CRYPT_DECODE_NOCOPY_FLAG, bytes,
                                 &size)) {
            size = 0;
        }
    });
    zemtc::string commonName(allocator);
    const auto* const name = reinterpret_cast<const CERT_NAME_INFO*>(decoded.get());
    for (DWORD position = decoded.empty() ? 0 : name->cRDN; position-- != 0;) {
        const CERT_RDN& component = name->rgRDN[position];
        if (component.cRDNAttr != 0 && std::string_view(component.rgRDNAttr->pszObjId) == szOID_COMMON_NAME) {
            assignValue(*component.rgRDNAttr, commonName);
            std::transform(commonName.begin(), commonName.end(), commonName.begin(), zemtc::ascii::toLower);
            break;
        }
    }
    return commonName;
}

bool Principal::operator==(const X509::Principal& other) const {
    return other.getType() == getType() &&
           ::CertCompareCertificateName(ANY_ENCODING, &m_blob, static_cast<CERT_NAME_BLOB*>(other.getHandle()));
}

}  // namespace Crypto::X509::MSCrypto
