#include "Crypto/Shared/ASN1/Values.hpp"

#include "Crypto/Shared/ASN1/Sequence.hpp"
#include "zemt/raise.hpp"

namespace Crypto::ASN1 {

void Integer::setValue(const Buffer& value, bool isUnsigned) {
    if (value.empty()) {
        zemtc::raise<zemtc::invalid_argument>("Integer value cannot be empty");
    }
    m_value.resize(value.size_used() + 1);
    if (isUnsigned && value.at(0) >= 0x80) {
        appendByte(m_value, 0);
    }
    m_value.append(value);
}

zemtc::shared_ptr<Sequence> StringElement::setSequenceAsValue() {
    zemtc::allocator& allocator = m_value.getAllocator();
    auto sequence = zemtc::make_shared<Sequence>(allocator, allocator);
    m_sequence = Sequence::share(sequence, allocator);
    return sequence;
}

std::size_t StringElement::getContentLength() const {
    return m_sequence ? m_sequence->getEncodedSize() : m_value.size_used();
}

void StringElement::appendContentTo(Buffer& out) const {
    if (m_sequence) {
        m_sequence->appendTo(out);
    } else {
        out.append(m_value);
    }
}

void OctetString::setValue(const Buffer& value) {
    m_value = value;
    m_sequence.reset();
}

void BitString::setValue(const Buffer& value, std::uint8_t unused) {
    const zemtc::message_argument argument("unused", unsigned{unused});
    if (unused > 7) {
        zemtc::raise<zemtc::invalid_argument>("Only up to seven bits can be set as unused; unused=$unused$", argument);
    }
    m_value = value;
    if (unused != 0) {
        if (m_value.empty()) {
            zemtc::raise<zemtc::invalid_argument>("Unused bits for an empty value must always be zero; unused=$unused$",
                                                  argument);
        }
        m_value[m_value.size_used() - 1] &= static_cast<std::uint8_t>(0xFF << unused);
    }
    m_unusedBits = unused;
    m_sequence.reset();
}

void BitString::appendContentTo(Buffer& out) const {
    appendByte(out, m_unusedBits);
    StringElement::appendContentTo(out);
}

ContextSpecificTag::ContextSpecificTag(std::uint8_t number) : m_number(number) {
    if (number > 15) {
        zemtc::raise<zemtc::invalid_argument>("Tag number value cannot be bigger than 15");
    }
}

void ContextSpecificTag::appendContentTo(Buffer& out) const {
    if (!m_element) {
        zemtc::raise<zemtc::runtime_error>("ContextSpecificTag cannot be empty");
    }
    m_element->appendTo(out);
}

}  // namespace Crypto::ASN1
