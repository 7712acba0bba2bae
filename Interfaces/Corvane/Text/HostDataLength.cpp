#include "Interfaces/Corvane/Text/HostDataLength.hpp"

#include "zemt/impl/code_unit.hpp"

namespace Corvane::Conversion {
namespace {

using namespace zemtc::UC::impl;

constexpr long long zeroTerminatedIndicator = -3;
constexpr long long largestLength = 0x7FFFFFFF;

template <class Unit>
long long terminatedLength(const unsigned char* data, long long bufferLength) noexcept {
    constexpr long long unitSize = Unit::size;
    if (data == nullptr) {
        return 0;
    }
    const long long limit = bufferLength < 1 ? largestLength : bufferLength;
    for (long long offset = 0; limit - offset >= unitSize; offset += unitSize) {
        if (Unit::load(data + offset) == 0) {
            return offset;
        }
    }
    return limit;
}

template <class Unit>
long long padLength(const unsigned char* data, long long length, unsigned char pad) noexcept {
    constexpr long long unitSize = Unit::size;
    if (data == nullptr || length <= 0) {
        return 0;
    }
    length -= length % unitSize;
    while (length > 0 && Unit::load(data + length - unitSize) == pad) {
        length -= unitSize;
    }
    return length;
}

template <class Unit>
bool hostLength(const unsigned char* data, const long long* indicator, long long bufferLength, long long& dataLength,
                bool zeroTerminated, bool chopBlanks) noexcept {
    if (indicator == nullptr) {
        dataLength = zeroTerminated ? terminatedLength<Unit>(data, bufferLength) : bufferLength;
    } else if (*indicator >= 0) {
        dataLength = *indicator;
    } else if (*indicator == zeroTerminatedIndicator) {
        dataLength = terminatedLength<Unit>(data, bufferLength);
    } else {
        return false;
    }
    if (chopBlanks) {
        dataLength = padLength<Unit>(data, dataLength, ' ');
    }
    return true;
}

}  // namespace

bool ucs2_datalength(const unsigned char* data, const long long* indicator, long long bufferLength,
                     long long& dataLength, bool zeroTerminated, bool chopBlanks, bool littleEndian) noexcept {
    const auto measure = littleEndian ? &hostLength<Little16> : &hostLength<Big16>;
    return measure(data, indicator, bufferLength, dataLength, zeroTerminated, chopBlanks);
}

bool ucs4_datalength(const unsigned char* data, const long long* indicator, long long bufferLength,
                     long long& dataLength, bool zeroTerminated, bool chopBlanks, bool littleEndian) noexcept {
    const auto measure = littleEndian ? &hostLength<Little32> : &hostLength<Big32>;
    return measure(data, indicator, bufferLength, dataLength, zeroTerminated, chopBlanks);
}

long long ucs2_padlength(const unsigned char* data, long long length, unsigned char pad, bool littleEndian) noexcept {
    return littleEndian ? padLength<Little16>(data, length, pad) : padLength<Big16>(data, length, pad);
}

long long ucs4_padlength(const unsigned char* data, long long length, unsigned char pad, bool littleEndian) noexcept {
    return littleEndian ? padLength<Little32>(data, length, pad) : padLength<Big32>(data, length, pad);
}

}  // namespace Corvane::Conversion
