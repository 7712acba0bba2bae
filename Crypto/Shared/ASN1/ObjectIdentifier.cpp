#include "Crypto/Shared/ASN1/ObjectIdentifier.hpp"

#include <algorithm>
#include <charconv>

#include "zemt/impl/never_destroyed.hpp"
#include "zemt/raise.hpp"

namespace Crypto::ASN1 {
namespace {

constexpr std::uint64_t ARCS_PER_ROOT = 40;

template <std::uint8_t... Bytes>
constexpr std::uint8_t BYTES[] = {Bytes...};

template <std::uint8_t... Bytes>
constinit zemtc::impl::never_destroyed<ReferenceBuffer> constant(BYTES<Bytes...>);

std::uint64_t parseArc(const char* oidText, std::size_t position, std::string_view text) {
    const auto refuse = [&](const char* message) {
        zemtc::raise<zemtc::invalid_argument>(message, zemtc::message_argument("pos", position),
                                              zemtc::msgarg_text("oid", oidText));
    };
    if (text.empty()) {
        refuse("oidText contains empty arc at position $pos$ in: $oid$");
    }
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\r"), text.size()));
    text.remove_prefix(text.starts_with('+') ? 1 : 0);
    std::uint64_t arc = UINT64_MAX;  // stays for a number that is too large
    if (std::from_chars(text.data(), text.data() + text.size(), arc).ec == std::errc::invalid_argument) {
        refuse("oidText contains an arc that is not a number at position $pos$ in: $oid$");
    }
    return arc;
}

}  // namespace

using Common = ObjectIdentifier::CommonValues;

// clang-format off
constinit const ReferenceBuffer& Common::rsaEncryption = constant<0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x01, 0x01, 0x01>.value;
constinit const ReferenceBuffer& Common::ecPublicKey   = constant<0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x02, 0x01>.value;
constinit const ReferenceBuffer& Common::secp256r1     = constant<0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x03, 0x01, 0x07>.value;
constinit const ReferenceBuffer& Common::secp384r1     = constant<0x2B, 0x81, 0x04, 0x00, 0x22>.value;
constinit const ReferenceBuffer& Common::secp521r1     = constant<0x2B, 0x81, 0x04, 0x00, 0x23>.value;
constinit const ReferenceBuffer& Common::ed25519       = constant<0x2B, 0x65, 0x70>.value;
constinit const ReferenceBuffer& Common::ed448         = constant<0x2B, 0x65, 0x71>.value;
// clang-format on

void ObjectIdentifier::setValue(std::span<const std::uint64_t> arcs) {
    if (arcs.size() < 2) {
        zemtc::raise<zemtc::invalid_argument>("New value should have at least two arcs");
    }
    m_arcs.clear();
    for (const std::uint64_t arc : arcs) {
        addArc(arc);
    }
    encodeArcs();
}

void ObjectIdentifier::setValue(const char* oidText) {
    if (oidText == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("oidText is nullptr");
    }
    const std::string_view text(oidText);
    if (text.empty()) {
        zemtc::raise<zemtc::invalid_argument>("oidText is empty");
    }
    zemtc::vector<std::uint64_t> arcs(m_content.getAllocator());
    for (std::size_t start = 0; start <= text.size();) {
        const std::string_view arc = text.substr(start, text.find('.', start) - start);
        arcs.push_back(parseArc(oidText, start, arc));
        start += arc.size() + 1;
    }
    setValue(std::span(arcs.data(), arcs.size()));
}

void ObjectIdentifier::setValue(const Buffer& content) {
    m_content = content;
    m_arcs.clear();
}

void ObjectIdentifier::addArc(std::uint64_t arc) {
    const auto refuseIf = [arc](bool isInvalid, const char* message) {
        if (isInvalid) {
            zemtc::raise<zemtc::invalid_argument>(message, zemtc::message_argument("arc", arc));
        }
    };
    if (m_arcs.empty()) {
        refuseIf(arc > 2, "Only 0 (ITU-T), 1 (ISO) or 2 (joint-iso-itu-t) are valid root arcs for an OID; arc=$arc$");
    } else if (m_arcs.size() == 1) {
        refuseIf(m_arcs[0] < 2 && arc >= ARCS_PER_ROOT,
                 "For root arc 0 (ITU-T) or 1 (ISO) the second arc should not be bigger than 39; arc=$arc$");
        refuseIf(arc > UINT64_MAX - m_arcs[0] * ARCS_PER_ROOT, "The second arc is too big to be encoded; arc=$arc$");
    }
    m_arcs.push_back(arc);
}

void ObjectIdentifier::encodeArcs() {
    if (m_arcs.size() < 2) {
        zemtc::raise<zemtc::runtime_error>("Object identifier has not enough arcs");
    }
    m_content.resize(m_arcs.size() * sizeof(std::uint64_t));
    appendBase128EncodedInteger(m_content, m_arcs[0] * ARCS_PER_ROOT + m_arcs[1]);
    for (std::size_t i = 2; i < m_arcs.size(); ++i) {
        appendBase128EncodedInteger(m_content, m_arcs[i]);
    }
}

void ObjectIdentifier::appendBase128EncodedInteger(Buffer& out, std::uint64_t value) {
    for (int shift = 63; shift > 0; shift -= 7) {
        if (value >> shift != 0) {
            appendByte(out, static_cast<std::uint8_t>(value >> shift | 0x80));
        }
    }
    appendByte(out, static_cast<std::uint8_t>(value & 0x7F));
}

void ObjectIdentifier::appendContentTo(Buffer& out) const {
    if (m_content.empty()) {
        zemtc::raise<zemtc::runtime_error>("ObjectIdentifier cannot be empty");
    }
    out.append(m_content);
}

}  // namespace Crypto::ASN1
