#pragma once

#include "Crypto/Shared/ASN1/ObjectIdentifier.hpp"
#include "Crypto/Shared/ASN1/Values.hpp"

namespace Crypto::ASN1 {

/// A SEQUENCE, which must have a child when it is written. Every `add...` appends a new element and returns it; a value
/// that is refused leaves the sequence as it was.
class Sequence final : public Element {
public:
    template <class T>
    using Ptr = zemtc::shared_ptr<T>;

    explicit Sequence(zemtc::allocator& allocator) noexcept : m_children(allocator), m_allocator(allocator) {}

    Ptr<Null> addNull() { return add<Null>(); }
    Ptr<Boolean> addBoolean(bool value) { return add<Boolean>(value); }
    Ptr<Integer> addInteger(const Buffer& value, bool isUnsigned) {
        return add<Integer>(m_allocator, value, isUnsigned);
    }
    Ptr<BitString> addBitString(const Buffer& value, std::uint8_t unused) {
        return add<BitString>(m_allocator, value, unused);
    }
    Ptr<OctetString> addOctetString(const Buffer& value) { return add<OctetString>(m_allocator, value); }
    Ptr<ContextSpecificTag> addContextSpecificTag(std::uint8_t number) { return add<ContextSpecificTag>(number); }
    Ptr<Sequence> addSequence() { return add<Sequence>(m_allocator); }

    /// These two return the inner sequence.
    Ptr<Sequence> addBitStringWithSequence() { return add<BitString>(m_allocator)->setSequenceAsValue(); }
    Ptr<Sequence> addOctetStringWithSequence() { return add<OctetString>(m_allocator)->setSequenceAsValue(); }

    /// Takes what `ObjectIdentifier::setValue` takes: arcs, dotted text or content bytes.
    template <class Value>
    Ptr<ObjectIdentifier> addObjectIdentifier(const Value& value) {
        Ptr<ObjectIdentifier> identifier = createObjectIdentifier();
        identifier->setValue(value);
        addElement(share(identifier, m_allocator));
        return identifier;
    }
    /// Returns an empty identifier, and doesn't append it.
    Ptr<ObjectIdentifier> createObjectIdentifier() const {
        return zemtc::make_shared<ObjectIdentifier>(m_allocator, m_allocator);
    }

    void addElement(Ptr<Element> element) { m_children.push_back(std::move(element)); }

    /// Returns an `Element` that stands for `element` and keeps it alive: shared pointers don't convert to a base.
    template <class T>
    static Ptr<Element> share(const Ptr<T>& element, zemtc::allocator& allocator) {
        return zemtc::make_shared<Element, Shared<T>>(allocator, element);
    }

    Type getType() const override { return Type::Sequence; }
    std::size_t getContentLength() const override;
    void appendContentTo(Buffer& out) const override;

private:
    template <class T>
    class Shared final : public Element {
    public:
        explicit Shared(Ptr<T> element) noexcept : m_element(std::move(element)) {}

        Type getType() const override { return m_element->getType(); }
        std::uint8_t getTag() const override { return m_element->getTag(); }
        std::size_t getContentLength() const override { return m_element->getContentLength(); }
        void appendContentTo(Buffer& out) const override { m_element->appendContentTo(out); }

    private:
        Ptr<T> m_element;
    };

    template <class T, class... Arguments>
    Ptr<T> add(Arguments&&... arguments) {
        Ptr<T> element = zemtc::make_shared<T>(m_allocator, std::forward<Arguments>(arguments)...);
        addElement(share(element, m_allocator));
        return element;
    }

    zemtc::vector<Ptr<Element>> m_children;
    zemtc::allocator& m_allocator;
};

}  // namespace Crypto::ASN1
