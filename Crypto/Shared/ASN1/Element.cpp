#include "Crypto/Shared/ASN1/Element.hpp"

#include "zemt/raise.hpp"

namespace Crypto::ASN1 {
namespace {

constexpr std::size_t LONGEST_CONTENT = 0xFFFF;
constexpr std::uint8_t LONG_FORM = 0x80;

}  // namespace

std::size_t Element::getLengthForEncodedLength(std::size_t length) {
    if (length > LONGEST_CONTENT) {
        zemtc::raise<zemtc::invalid_argument>("Only length up to 65535 (0xFFFF) are supported; length=$length$",
                                              zemtc::message_argument("length", length));
    }
    if (length < LONG_FORM) {
        return 1;
    }
    return length <= 0xFF ? 2 : 3;
}

void Element::appendEncodedLengthTo(std::size_t length, Buffer& out) {
    if (length > LONGEST_CONTENT) {
        zemtc::raise<zemtc::invalid_argument>("Only lengths up to 65535 (0xFFFF) are supported; length=$length$",
                                              zemtc::message_argument("length", length));
    }
    if (length > 0xFF) {
        appendByte(out, LONG_FORM | 2);
        appendByte(out, static_cast<std::uint8_t>(length >> 8));
    } else if (length >= LONG_FORM) {
        appendByte(out, LONG_FORM | 1);
    }
    appendByte(out, static_cast<std::uint8_t>(length));
}

std::size_t Element::getEncodedSize() const {
    const std::size_t length = getContentLength();
    return 1 + getLengthForEncodedLength(length) + length;
}

void Element::appendTo(Buffer& out) const {
    appendByte(out, getTag());
    appendEncodedLengthTo(getContentLength(), out);
    appendContentTo(out);
}

void Element::writeTo(Buffer& out) const {
    out.resize(getEncodedSize());
    appendTo(out);
}

}  // namespace Crypto::ASN1
