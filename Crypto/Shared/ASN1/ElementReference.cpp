#include "Crypto/Shared/ASN1/ElementReference.hpp"

#include "zemt/raise.hpp"

namespace Crypto::ASN1 {
namespace {

void requireBytes(const Buffer& buffer) {
    if (buffer.get() == nullptr || buffer.empty()) {
        zemtc::raise<zemtc::invalid_argument>("buffer is empty");
    }
}

}  // namespace

ElementReference ElementReference::readSingleElement(const Buffer& buffer) {
    requireBytes(buffer);
    const Type type{buffer.at(0)};
    const std::uint8_t first = buffer.at(1);
    std::size_t offset = 2;
    std::size_t length = first;
    if (first == 0x80) {
        zemtc::raise<zemtc::runtime_error>("invalid ASN.1 length definition");
    }
    if (first > 0x82) {
        zemtc::raise<zemtc::runtime_error>("Only lengths up to 2 bytes are supported; bytes=$bytes$",
                                           zemtc::message_argument("bytes", first & 0x0F));
    }
    if (first > 0x80) {
        length = 0;
        for (int count = first - 0x80; count > 0; --count) {
            length = length << 8 | buffer.at(offset++);
        }
    }
    return {type, length != 0 ? buffer.sub(offset, length) : ReferenceBuffer()};
}

void ElementReference::readMultipleElements(const Buffer& buffer, zemtc::vector<ElementReference>& elements) {
    requireBytes(buffer);
    for (std::size_t offset = 0; offset < buffer.size_used(); offset += elements.back().getEncodedSize()) {
        elements.push_back(readSingleElement(buffer.sub(offset)));
    }
}

}  // namespace Crypto::ASN1
