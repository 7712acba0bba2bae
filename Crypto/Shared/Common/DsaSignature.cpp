#include <algorithm>

#include "Crypto/Shared/ASN1/ElementReference.hpp"
#include "Crypto/Shared/ASN1/Sequence.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/Trace.hpp"

namespace Crypto::CryptoUtil {
namespace {

using ASN1::Element;
using ASN1::ElementReference;

/// That of the curve P-521.
constexpr std::size_t LARGEST_COORDINATE = 66;

/// DER wants the shortest form, in which the number 0 keeps one byte.
ReferenceBuffer shortestForm(const Buffer& number) {
    return number.sub(std::min(number.view().find_first_not_of('\0'), number.size_used() - 1));
}

/// Throws the buffer's range error for the number 0, which is no part of a valid signature.
ReferenceBuffer withoutLeadingZeros(const Buffer& number) {
    return number.sub(std::min(number.view().find_first_not_of('\0'), number.size_used()));
}

void assignPadded(Buffer& out, const Buffer& number, std::size_t length) {
    out.resize(length);
    std::fill_n(out.getWritable(), length, 0);
    out.size_used(length - number.size_used());
    out.append(number);
}

bool isInteger(const ElementReference& element, const char* ordinal) {
    if (element.getType() != Element::Type::Integer) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << "asn1Signature sequence " << ordinal << " element is not an INTEGER (0x02) but: 0x" << hex
            << unsigned{element.getTag()};
        return false;
    }
    return true;
}

}  // namespace

bool convertDSASignatureToASN1(const Buffer& r, const Buffer& s, Buffer& der) {
    if (r.size_used() != s.size_used()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning)
            << "wrong ECDSA signature: len(r) != len(s) [" << r.size_used() << "!=" << s.size_used() << "]";
        return false;
    }
    if (r.empty()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "wrong ECDSA signature: len(r) = 0";
        return false;
    }
    if (r.size_used() > LARGEST_COORDINATE) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "wrong ECDSA signature: len(r) > 66 [" << r.size_used() << "]";
        return false;
    }
    ASN1::Sequence sequence(getAllocator());
    sequence.addInteger(shortestForm(r), true);
    sequence.addInteger(shortestForm(s), true);
    sequence.writeTo(der);
    return true;
}

bool convertDSASignatureFromASN1(const Buffer& der, Buffer& r, Buffer& s) {
    if (der.empty()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "asn1Signature is empty";
        return false;
    }
    const ElementReference sequence = ElementReference::readSingleElement(der);
    if (sequence.getType() != Element::Type::Sequence) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << "asn1Signature is not a SEQUENCE (0x30) but: 0x" << hex << unsigned{sequence.getTag()};
        return false;
    }
    zemtc::vector<ElementReference> numbers(getAllocator());
    ElementReference::readMultipleElements(sequence.getContent(), numbers);
    if (numbers.size() != 2) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << "asn1Signature sequence does not have 2 elements but: " << numbers.size();
        return false;
    }
    if (!isInteger(numbers[0], "first") || !isInteger(numbers[1], "second")) {
        return false;
    }
    // Copies, since a result may be the buffer that is being read.
    const DynamicBuffer first(withoutLeadingZeros(numbers[0].getContent()));
    const DynamicBuffer second(withoutLeadingZeros(numbers[1].getContent()));
    const std::size_t length = std::max(first.size_used(), second.size_used());
    assignPadded(r, first, length);
    assignPadded(s, second, length);
    return true;
}

}  // namespace Crypto::CryptoUtil
