#include "Interfaces/Corvane/Text/UnicodeText.hpp"

#include <cstring>

#include "Interfaces/Corvane/Text/Cesu8Iterator.hpp"
#include "Interfaces/Corvane/Text/CharacterErrors.hpp"
#include "Interfaces/Corvane/Text/Legacy/Converter.hpp"
#include "Interfaces/Corvane/Text/Legacy/Formatter.hpp"

namespace support::UC {
namespace {

constexpr const char* SOURCE_FILE = "Interfaces/Corvane/impl/support/stringinfo";

conversion_result fromLegacy(legacy::ConversionResult result) noexcept {
    switch (result) {
    case legacy::ConversionResult::Ok: return success;
    case legacy::ConversionResult::SourceExhausted: return source_exhausted;
    case legacy::ConversionResult::TargetExhausted:
    case legacy::ConversionResult::NoRoomForTerminator: return target_exhausted;
    default: return source_corrupted;
    }
}

void report(std::size_t* out, std::size_t value) noexcept {
    if (out != nullptr) {
        *out = value;
    }
}

/// The sum of `lengthOf` over the characters of a text.
template <class Length>
std::size_t sumLengths(char_encoding encoding, const void* text, std::size_t byteLength, Length lengthOf) {
    if (encoding == UCS4 || encoding == UCS4Swapped) {
        throwInvalidCharacterEncoding(SOURCE_FILE, __LINE__);
    }
    return visitCharacters(encoding, text, byteLength, [&](auto at) {
        std::size_t sum = 0;
        for (; !at.atEnd(); ++at) {
            sum += lengthOf(*at);
        }
        return sum;
    });
}

}  // namespace

void throwInvalidCharacterEncoding(const char* file, int line) {
    zemtc::tThrow(invalid_character_encoding(file, line));
}

conversion_result convertString(char_encoding targetEncoding, void* target, std::size_t targetSize,
                                std::size_t* targetLength, bool terminate, char_encoding sourceEncoding,
                                const void* source, std::size_t sourceLength, std::size_t* sourceConsumed) noexcept {
    const std::size_t terminator = terminate ? terminatorSize(targetEncoding) : 0;
    if (target == nullptr || targetSize < terminator) {
        report(targetLength, 0);
        report(sourceConsumed, 0);
        return source_corrupted;
    }
    if (terminate && targetSize == terminator) {
        terminateString(targetEncoding, target);
        if (sourceLength != 0) {
            return target_exhausted;
        }
        report(targetLength, terminator);
        report(sourceConsumed, 0);
        return success;
    }
    std::size_t written = 0;
    std::size_t consumed = 0;
    const legacy::ConversionResult result = legacy::sp78convertString(
        legacy::get_legacy_encoding(targetEncoding), target, targetSize - terminator, &written, false,
        legacy::get_legacy_encoding(sourceEncoding), source, sourceLength, &consumed);
    if (terminate) {
        terminateString(targetEncoding, static_cast<char*>(target) + written);
    }
    report(targetLength, written + terminator);
    report(sourceConsumed, consumed);
    return fromLegacy(result);
}

void terminateString(char_encoding encoding, void* buffer) noexcept {
    std::memset(buffer, 0, terminatorSize(encoding));
}

StringInfo stringInfo(char_encoding encoding, const void* text, std::size_t length, bool lengthInBytes) {
    const legacy::tsp77encoding* descriptor = legacy::get_legacy_encoding(encoding);
    if (descriptor == nullptr) {
        throwInvalidCharacterEncoding(SOURCE_FILE, __LINE__);
    }
    StringInfo info;
    descriptor->stringInfo(text, length, lengthInBytes, info);
    return info;
}

std::size_t utf8ByteLength(char_encoding encoding, const void* text, std::size_t byteLength) {
    return encoding == UTF8 ? byteLength : sumLengths(encoding, text, byteLength, [](std::uint32_t codePoint) {
        return zemtc::UC::impl::utf8Length(codePoint);
    });
}

std::size_t cesu8ByteLength(char_encoding encoding, const void* text, std::size_t byteLength) {
    return encoding == CESU8 ? byteLength : sumLengths(encoding, text, byteLength, [](std::uint32_t codePoint) {
        return cesu8_character_length(codePoint);
    });
}

std::size_t startOfCharacter(std::string_view text, std::size_t offset) noexcept {
    using namespace zemtc::UC::impl;
    constexpr unsigned SURROGATE_LENGTH = 3;
    if (offset >= text.size()) {
        return text.size();
    }
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    while (offset != 0 && isContinuation(bytes[offset])) {
        --offset;
    }
    const bool splitsPair = offset >= SURROGATE_LENGTH && text.size() - offset >= SURROGATE_LENGTH &&
                            isLowSurrogate(decodeUtf8(bytes + offset, SURROGATE_LENGTH)) &&
                            isHighSurrogate(decodeUtf8(bytes + offset - SURROGATE_LENGTH, SURROGATE_LENGTH));
    return splitsPair ? offset - SURROGATE_LENGTH : offset;
}

template <int N>
std::size_t string_charlen(const char* text) noexcept {
    return countCharacters<N>(text, std::strlen(text));
}

template std::size_t string_charlen<UTF8>(const char* text) noexcept;
template std::size_t string_charlen<CESU8>(const char* text) noexcept;

int snprintf_unicode(char_encoding encoding, void* buffer, std::size_t size, const char* format, ...) noexcept {
    std::va_list arguments;
    va_start(arguments, format);
    const int result = vsnprintf_unicode(encoding, buffer, size, format, arguments);
    va_end(arguments);
    return result;
}

int vsnprintf_unicode(char_encoding encoding, void* buffer, std::size_t size, const char* format,
                      std::va_list arguments) noexcept {
    return legacy::sp77vsprintfUnicode(legacy::get_legacy_encoding(encoding), buffer, size, format, arguments);
}

}  // namespace support::UC
