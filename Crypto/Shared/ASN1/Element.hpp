#pragma once

#include <cstddef>
#include <cstdint>

#include "Crypto/Shared/Common/Buffer.hpp"

namespace Crypto::ASN1 {

/// A value in the Distinguished Encoding Rules (X.690), with a tag of one byte and at most 65535 bytes of content.
/// A value that is refused throws `zemtc::invalid_argument`; writing an incomplete one throws `zemtc::runtime_error`.
class Element {
public:
    /// The tag bytes. An element that was read may have any other.
    enum class Type : std::uint8_t {
        Boolean = 1,
        Integer = 2,
        BitString = 3,
        OctetString = 4,
        Null = 5,
        ObjectIdentifier = 6,
        Sequence = 0x30,
        ContextSpecificTag = 0xA0,
    };

    virtual ~Element() = default;

    virtual Type getType() const = 0;
    virtual std::uint8_t getTag() const { return static_cast<std::uint8_t>(getType()); }
    virtual std::size_t getContentLength() const = 0;
    virtual void appendContentTo(Buffer& out) const = 0;

    /// Returns the size of the length field in front of `length` bytes of content.
    static std::size_t getLengthForEncodedLength(std::size_t length);
    static void appendEncodedLengthTo(std::size_t length, Buffer& out);

    /// Returns the size of tag, length field and content together.
    std::size_t getEncodedSize() const;
    void appendTo(Buffer& out) const;
    /// Replaces the content of `out`.
    void writeTo(Buffer& out) const;

protected:
    Element() = default;
    Element(const Element&) = default;
    Element& operator=(const Element&) = default;

    static void appendByte(Buffer& out, std::uint8_t byte) { out.append(&byte, 1); }
};

}  // namespace Crypto::ASN1
