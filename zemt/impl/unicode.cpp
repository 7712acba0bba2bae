#include "zemt/unicode.hpp"

#include "zemt/impl/transcoder.hpp"

namespace zemtc::UC {
namespace {

using namespace impl;

constexpr std::uint32_t top_bit = 0x80000000;

/// Runs a converter, which works on bytes, over ranges of the caller's unit types.
template <class In, class Out, class Converter>
conversion_result convert(const In* source, const In* sourceEnd, const In*& sourceAt, Out* dest, Out* destEnd,
                          Out*& destAt, Converter converter) noexcept {
    Transcoder transcoder{reinterpret_cast<const std::uint8_t*>(source),
                          reinterpret_cast<const std::uint8_t*>(sourceEnd), reinterpret_cast<std::uint8_t*>(dest),
                          reinterpret_cast<std::uint8_t*>(destEnd)};
    const conversion_result result = converter(transcoder);
    sourceAt = sourceEnd - transcoder.available() / sizeof(In);
    destAt = destEnd - transcoder.room() / sizeof(Out);
    return result;
}

conversion_result ucs4ToUtf8(Transcoder& transcoder) noexcept {
    return transcoder.run<Native32, Byte>([](Transcoder& at) {
        static constexpr std::uint8_t noCharacter[] = {0xFF, 0xBD};
        const std::uint32_t value = Native32::load(at.source);
        return value < top_bit ? at.putUtf8(value, 4) : at.putBytes(noCharacter, sizeof(noCharacter), 4);
    });
}

conversion_result utf8ToUcs4(Transcoder& transcoder) noexcept {
    return transcoder.run<Byte, Native32>([](Transcoder& at) {
        return at.readUtf8([&](std::uint32_t value, unsigned length) {
            return at.putUnit<Native32>(value < top_bit ? value : replacement_character, length);
        });
    });
}

conversion_result putLatin1(Transcoder& at, char replacement, std::size_t& replaced) noexcept {
    if (at.room() == 0) {
        return target_exhausted;
    }
    const std::uint8_t lead = *at.source;
    const unsigned length = UTF8_element_size[lead];
    if (length == 0 || length > at.available() || lead == 0xC0) {
        return source_corrupted;
    }
    if (lead <= 0xC3) {
        if (!isContinuation(at.source[1])) {
            ++at.source;  // the second byte is the one at fault
            return source_corrupted;
        }
        return at.putUnit<Byte>(decodeUtf8(at.source, 2), 2);
    }
    if (replacement == '\0') {
        return source_corrupted;
    }
    ++replaced;
    return at.putUnit<Byte>(static_cast<unsigned char>(replacement), length);
}

}  // namespace

conversion_result convertFromUTF16(const unsigned short* source, const unsigned short* sourceEnd,
                                   const unsigned short*& sourceAt, unsigned char* dest, unsigned char* destEnd,
                                   unsigned char*& destAt) noexcept {
    return convert(source, sourceEnd, sourceAt, dest, destEnd, destAt,
                   utf16ToUtf8<Native16, LoneHighSurrogate::encode>);
}

conversion_result kernelConvertFromUTF16(const usc2_bytes* source, const usc2_bytes* sourceEnd,
                                         const usc2_bytes*& sourceAt, bool littleEndian, unsigned char* dest,
                                         unsigned char* destEnd, unsigned char*& destAt) noexcept {
    return convert(source, sourceEnd, sourceAt, dest, destEnd, destAt,
                   littleEndian ? &utf16ToUtf8<Little16, LoneHighSurrogate::encode>
                                : &utf16ToUtf8<Big16, LoneHighSurrogate::encode>);
}

conversion_result convertToUTF16(const unsigned char* source, const unsigned char* sourceEnd,
                                 const unsigned char*& sourceAt, unsigned short* dest, unsigned short* destEnd,
                                 unsigned short*& destAt) noexcept {
    return convert(source, sourceEnd, sourceAt, dest, destEnd, destAt, utf8ToUtf16<Native16>);
}

conversion_result kernelConvertToUTF16(const unsigned char* source, const unsigned char* sourceEnd,
                                       const unsigned char*& sourceAt, usc2_bytes* dest, usc2_bytes* destEnd,
                                       usc2_bytes*& destAt, bool littleEndian) noexcept {
    return convert(source, sourceEnd, sourceAt, dest, destEnd, destAt,
                   littleEndian ? &utf8ToUtf16<Little16> : &utf8ToUtf16<Big16>);
}

conversion_result convertFromUCS4(const unsigned int* source, const unsigned int* sourceEnd,
                                  const unsigned int*& sourceAt, unsigned char* dest, unsigned char* destEnd,
                                  unsigned char*& destAt) noexcept {
    return convert(source, sourceEnd, sourceAt, dest, destEnd, destAt, ucs4ToUtf8);
}

conversion_result convertToUCS4(const unsigned char* source, const unsigned char* sourceEnd,
                                const unsigned char*& sourceAt, unsigned int* dest, unsigned int* destEnd,
                                unsigned int*& destAt) noexcept {
    return convert(source, sourceEnd, sourceAt, dest, destEnd, destAt, utf8ToUcs4);
}

conversion_result bytelen(const unsigned char* source, const unsigned char* sourceEnd, const unsigned char*& sourceAt,
                          std::size_t& characters, std::size_t& bytes) noexcept {
    conversion_result result = success;
    const unsigned char* at = source;
    std::size_t count = 0;
    for (; at < sourceEnd && *at != 0; ++count) {
        const std::ptrdiff_t length = UTF8_element_size[*at];
        if (length == 0 || length > sourceEnd - at) {
            result = length == 0 ? source_corrupted : source_exhausted;
            break;
        }
        at += length;
    }
    characters = count;
    bytes = static_cast<std::size_t>(at - source);
    sourceAt = at;
    return result;
}

conversion_result convertFromASCII(const signed char* source, const signed char* sourceEnd,
                                   const signed char*& sourceAt, unsigned char* dest, unsigned char* destEnd,
                                   unsigned char*& destAt) noexcept {
    return convert(source, sourceEnd, sourceAt, dest, destEnd, destAt, unitsToUtf8<Byte>);
}

conversion_result convertToASCII(const unsigned char* source, const unsigned char* sourceEnd,
                                 const unsigned char*& sourceAt, signed char* dest, signed char* destEnd,
                                 signed char*& destAt, char replacement, std::size_t& replaced) noexcept {
    replaced = 0;
    return convert(source, sourceEnd, sourceAt, dest, destEnd, destAt, [&](Transcoder& transcoder) {
        return transcoder.run<Byte, Byte>([&](Transcoder& at) { return putLatin1(at, replacement, replaced); });
    });
}

}  // namespace zemtc::UC
