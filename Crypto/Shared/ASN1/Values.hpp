// The elements that hold one value.
#pragma once

#include "Crypto/Shared/ASN1/Element.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "zemt/shared_ptr.hpp"

namespace Crypto::ASN1 {

class Sequence;

class Null final : public Element {
public:
    Type getType() const override { return Type::Null; }
    std::size_t getContentLength() const override { return 0; }
    void appendContentTo(Buffer& /*out*/) const override {}
};

class Boolean final : public Element {
public:
    explicit Boolean(bool value = false) noexcept : m_value(value) {}

    Type getType() const override { return Type::Boolean; }
    std::size_t getContentLength() const override { return 1; }
    void appendContentTo(Buffer& out) const override { appendByte(out, m_value ? 0xFF : 0x00); }

private:
    bool m_value;
};

class Integer final : public Element {
public:
    /// The number 0.
    explicit Integer(zemtc::allocator& allocator) : m_value(allocator, "", 1) {}
    Integer(zemtc::allocator& allocator, const Buffer& value, bool isUnsigned) : m_value(allocator) {
        setValue(value, isUnsigned);
    }

    /// Takes big-endian bytes, and removes none of them. An unsigned value whose top bit is set gets a zero in front.
    void setValue(const Buffer& value, bool isUnsigned);

    Type getType() const override { return Type::Integer; }
    std::size_t getContentLength() const override { return m_value.size_used(); }
    void appendContentTo(Buffer& out) const override { out.append(m_value); }

private:
    DynamicBuffer m_value;
};

/// What bit strings and octet strings share: their value is bytes, or the encoding of an inner sequence.
class StringElement : public Element {
public:
    /// Makes a new, empty sequence the value, and returns it.
    zemtc::shared_ptr<Sequence> setSequenceAsValue();

    std::size_t getContentLength() const override;
    void appendContentTo(Buffer& out) const override;

protected:
    explicit StringElement(zemtc::allocator& allocator) noexcept : m_value(allocator) {}

    DynamicBuffer m_value;
    zemtc::shared_ptr<Element> m_sequence;  ///< When set, written in place of `m_value`.
};

class OctetString final : public StringElement {
public:
    explicit OctetString(zemtc::allocator& allocator) noexcept : StringElement(allocator) {}
    OctetString(zemtc::allocator& allocator, const Buffer& value) : StringElement(allocator) { setValue(value); }

    void setValue(const Buffer& value);

    Type getType() const override { return Type::OctetString; }
};

class BitString final : public StringElement {
public:
    explicit BitString(zemtc::allocator& allocator) noexcept : StringElement(allocator) {}
    BitString(zemtc::allocator& allocator, const Buffer& value, std::uint8_t unused) : StringElement(allocator) {
        setValue(value, unused);
    }

    /// The lowest `unused` bits of the last byte, at most 7, don't belong to the value and are cleared.
    void setValue(const Buffer& value, std::uint8_t unused);

    Type getType() const override { return Type::BitString; }
    std::size_t getContentLength() const override { return 1 + StringElement::getContentLength(); }
    void appendContentTo(Buffer& out) const override;

private:
    std::uint8_t m_unusedBits = 0;
};

/// An explicit tag around one element.
class ContextSpecificTag final : public Element {
public:
    /// `number` is at most 15.
    explicit ContextSpecificTag(std::uint8_t number);

    void setElement(zemtc::shared_ptr<Element> element) noexcept { m_element = std::move(element); }

    Type getType() const override { return Type::ContextSpecificTag; }
    std::uint8_t getTag() const override { return Element::getTag() | m_number; }
    std::size_t getContentLength() const override { return m_element ? m_element->getEncodedSize() : 0; }
    void appendContentTo(Buffer& out) const override;

private:
    std::uint8_t m_number;
    zemtc::shared_ptr<Element> m_element;
};

}  // namespace Crypto::ASN1
