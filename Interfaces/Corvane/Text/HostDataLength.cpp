#include "Interfaces/Corvane/Text/HostDataLength.hpp"

#include <cstring>

#include "zemt/impl/code_unit.hpp"

namespace Corvane::Conversion {
namespace {

using namespace zemtc::UC::impl;

constexpr long long ZERO_TERMINATED_INDICATOR = -3;
constexpr long long LARGEST_LENGTH = 0x7FFFFFFF;

template <class Unit>
long long terminatedLength(const unsigned char* data, long long bufferLength) noexcept {
    constexpr long long UNIT_SIZE = Unit::size;
    if (data == nullptr) {
        return 0;
    }
    if constexpr (UNIT_SIZE == 1) {
        const char* const text = reinterpret_cast<const char*>(data);
        return static_cast<long long>(bufferLength < 1 ? std::strlen(text)
                                                       : ::strnlen(text, static_cast<std::size_t>(bufferLength)));
    }
    const long long limit = bufferLength < 1 ? LARGEST_LENGTH : bufferLength;
    for (long long offset = 0; limit - offset >= UNIT_SIZE; offset += UNIT_SIZE) {
        if (Unit::load(data + offset) == 0) {
            return offset;
        }
    }
    return limit;
}

template <class Unit>
long long padLength(const unsigned char* data, long long length, unsigned char pad) noexcept {
    constexpr long long UNIT_SIZE = Unit::size;
    if (data == nullptr || length <= 0) {
        return 0;
    }
    length -= length % UNIT_SIZE;
    while (length > 0 && Unit::load(data + length - UNIT_SIZE) == pad) {
        length -= UNIT_SIZE;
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
    } else if (*indicator == ZERO_TERMINATED_INDICATOR) {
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
    return littleEndian ? hostLength<Little16>(data, indicator, bufferLength, dataLength, zeroTerminated, chopBlanks)
                        : hostLength<Big16>(data, indicator, bufferLength, dataLength, zeroTerminated, chopBlanks);
}

bool ucs4_datalength(const unsigned char* data, const long long* indicator, long long bufferLength,
                     long long& dataLength, bool zeroTerminated, bool chopBlanks, bool littleEndian) noexcept {
    return littleEndian ? hostLength<Little32>(data, indicator, bufferLength, dataLength, zeroTerminated, chopBlanks)
                        : hostLength<Big32>(data, indicator, bufferLength, dataLength, zeroTerminated, chopBlanks);
}

bool ascii_datalength(const unsigned char* data, const long long* indicator, long long bufferLength,
                      long long& dataLength, bool zeroTerminated, bool chopBlanks) noexcept {
    return hostLength<Byte>(data, indicator, bufferLength, dataLength, zeroTerminated, chopBlanks);
}

long long ascii_padlength(const unsigned char* data, long long length, unsigned char pad) noexcept {
    return padLength<Byte>(data, length, pad);
}

long long ucs2_padlength(const unsigned char* data, long long length, unsigned char pad, bool littleEndian) noexcept {
    return littleEndian ? padLength<Little16>(data, length, pad) : padLength<Big16>(data, length, pad);
}

long long ucs4_padlength(const unsigned char* data, long long length, unsigned char pad, bool littleEndian) noexcept {
    return littleEndian ? padLength<Little32>(data, length, pad) : padLength<Big32>(data, length, pad);
}

}  // namespace Corvane::Conversion
