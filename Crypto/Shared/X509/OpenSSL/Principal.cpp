#include "Crypto/Shared/X509/OpenSSL/Principal.hpp"

#include <algorithm>

#include "zemt/ext/ascii.hpp"

namespace Crypto::X509::OpenSSL {

Principal::Principal(std::string_view text, const Provider::OpenSSL& api, zemtc::allocator& allocator)
    : Principal(Provider::own(api.X509_NAME_new(), api.X509_NAME_free), api, allocator) {
    for (bool isLast = false; m_name && !isLast;) {
        const std::size_t comma = text.rfind(',');
        isLast = comma == std::string_view::npos;
        if (!addComponent(isLast ? text : text.substr(comma + 1))) {
            m_api.ERR_clear_error();
            m_name.reset();
        }
        text = text.substr(0, comma);
    }
}

bool Principal::addComponent(std::string_view component) {
    const std::size_t equals = component.find('=');
    const std::size_t start = component.find_first_not_of("= ", equals);
    if (start == std::string_view::npos) {
        return false;
    }
    const zemtc::string type(zemtc::ascii::removeLeadingBlanks(component.substr(0, equals)), get_allocator());
    const zemtc::string value(component.substr(start, component.find('=', start) - start), get_allocator());
    return !type.empty() &&
           m_api.X509_NAME_add_entry_by_txt(m_name.get(), type.c_str(), MBSTRING_ASC,
                                            reinterpret_cast<const unsigned char*>(value.c_str()), -1, -1, 0) == 1;
}

void Principal::getName(zemtc::string& name) const {
    constexpr unsigned long FORMAT = ASN1_STRFLGS_ESC_2253 | ASN1_STRFLGS_ESC_CTRL | ASN1_STRFLGS_ESC_QUOTE |
                                     ASN1_STRFLGS_UTF8_CONVERT | ASN1_STRFLGS_DUMP_UNKNOWN | ASN1_STRFLGS_DUMP_DER |
                                     XN_FLAG_SEP_CPLUS_SPC | XN_FLAG_DN_REV;
    name.clear();
    if (m_name) {
        const Provider::OpenSSL::BIOWrapper bio = m_api.createWriteBIO();
        if (m_api.X509_NAME_print_ex(bio.get(), m_name.get(), 0, FORMAT) < 0) {
            m_api.ERR_clear_error();
            zemtc::tThrow(zemtc::bad_alloc(__FILE__, __LINE__));
        }
        bio.readPending(name);
    }
}

zemtc::string Principal::getCommonName(zemtc::allocator& allocator) const {
    zemtc::string name(allocator);
    const int index = m_name ? m_api.X509_NAME_get_index_by_NID(m_name.get(), NID_commonName, -1) : -1;
    if (index < 0) {
        return name;
    }
    // Read byte by byte, wide characters would spell a name that neither the authority nor the library has seen.
    const ASN1_STRING* const text = m_api.X509_NAME_ENTRY_get_data(m_api.X509_NAME_get_entry(m_name.get(), index));
    if (text->type != V_ASN1_BMPSTRING && text->type != V_ASN1_UNIVERSALSTRING && text->length > 0) {
        name.assign(reinterpret_cast<const char*>(text->data), static_cast<std::size_t>(text->length));
        std::transform(name.begin(), name.end(), name.begin(), zemtc::ascii::toLower);
    }
    return name;
}

bool Principal::operator==(const X509::Principal& other) const {
    return m_name && other.getType() == getType() && other.getHandle() != nullptr &&
           m_api.X509_NAME_cmp(m_name.get(), static_cast<const X509_NAME*>(other.getHandle())) == 0;
}

}  // namespace Crypto::X509::OpenSSL
