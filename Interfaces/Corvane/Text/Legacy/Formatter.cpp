#include "Interfaces/Corvane/Text/Legacy/Formatter.hpp"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstring>
#include <optional>
#include <string_view>

#include "Interfaces/Corvane/Text/Legacy/Converter.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/impl/write_integer.hpp"

namespace support::legacy {
namespace {

constexpr std::string_view lowDigits(zemtc::impl::hexCharTableLO(), 16);
constexpr std::string_view upDigits(zemtc::impl::hexCharTableHI(), 16);

/// One directive.
struct t_sp77printfFormat {
    std::uint32_t width = 0;
    std::optional<std::uint32_t> precision;
    char sizeModifier = 0;
    char conversion = 0;
    bool leftJustify = false;
    bool plusSign = false;
    bool spaceSign = false;
    bool alternateForm = false;
    bool zeroPadding = false;
    bool countBytes = false;
    const tsp77encoding* argumentEncoding = nullptr;

    bool takes64Bits() const noexcept { return sizeModifier != 0 && sizeModifier != 'h'; }

    std::string_view sign(bool negative) const noexcept {
        return negative ? "-" : plusSign ? "+" : spaceSign ? " " : "";
    }
};

/// One run of the formatter. Every step returns false when the output has to end with an error.
class Formatter {
public:
    /// `room` leaves out the terminator.
    Formatter(const tsp77encoding& encoding, void* buffer, std::size_t room, const char* format,
              std::va_list arguments) noexcept
        : m_encoding(encoding),
          m_start(static_cast<std::uint8_t*>(buffer)),
          m_position(m_start),
          m_room(room),
          m_format(format) {
        va_copy(m_arguments, arguments);
    }
    Formatter(const Formatter&) = delete;
    Formatter& operator=(const Formatter&) = delete;
    ~Formatter() { va_end(m_arguments); }

    int run() noexcept {
        bool sound = true;
        while (sound && *m_format != '\0') {
            const bool unitFits = m_room >= m_encoding.terminatorSize;
            sound = unitFits && (accept('%') ? putDirective() : putPlainRun());
        }
        sp77charMove(m_position, m_encoding.terminatorSize, m_encoding.characters->terminator);
        return sound ? written() : -1;
    }

private:
    int written() const noexcept { return static_cast<int>(m_position - m_start); }

    template <class T>
    T nextArgument() noexcept {
        return va_arg(m_arguments, T);
    }

    // ---- Reading the format

    bool accept(char c) noexcept {
        if (*m_format != c) {
            return false;
        }
        ++m_format;
        return true;
    }

    bool readFlag(t_sp77printfFormat& directive) noexcept {
        switch (*m_format) {
        case '-': directive.leftJustify = true; break;
        case '+': directive.plusSign = true; break;
        case ' ': directive.spaceSign = true; break;
        case '#': directive.alternateForm = true; break;
        case '0': directive.zeroPadding = true; break;
        case '\'': directive.countBytes = true; break;
        case '=':
            directive.argumentEncoding = get_legacy_encoding(static_cast<UC::char_encoding>(nextArgument<int>()));
            break;
        default: return false;
        }
        ++m_format;
        return true;
    }

    std::uint32_t readCount() noexcept {
        if (accept('*')) {
            return static_cast<std::uint32_t>(nextArgument<int>());
        }
        std::uint32_t count = 0;
        for (; zemtc::ascii::isDigit(*m_format); ++m_format) {
            count = count * 10 + static_cast<std::uint32_t>(*m_format - '0');
        }
        return count;
    }

    t_sp77printfFormat readDirective() noexcept {
        t_sp77printfFormat directive;
        while (readFlag(directive)) {
        }
        directive.width = readCount();
        if (accept('.')) {
            directive.precision = readCount();
        }
        if (std::string_view("hqlL").find(*m_format) != std::string_view::npos) {
            directive.sizeModifier = *m_format++;
        }
        if (*m_format != '\0') {
            directive.conversion = *m_format++;
        }
        if (directive.argumentEncoding == nullptr) {
            directive.argumentEncoding = directive.conversion == 's'   ? sp77encodingUTF8
                                         : directive.conversion == 'S' ? sp77nativeUnicodeEncoding()
                                                                       : sp77encodingAscii;
        }
        if (const std::uint32_t unit = directive.argumentEncoding->fixedCharacterSize;
            directive.countBytes && unit >= 2) {
            directive.countBytes = false;
            directive.width /= unit;
            if (directive.precision) {
                *directive.precision /= unit;
            }
        }
        return directive;
    }

    // ---- Writing

    bool putAscii(std::string_view text) noexcept {
        return !m_encoding.copyAscii(m_position, m_room, text.data(), text.size());
    }

    bool putPlainRun() noexcept {
        const std::string_view run(m_format, std::strcspn(m_format, "%"));
        m_format += run.size();
        return putAscii(run);
    }

    /// Keeps what fits, also when it fails.
    bool putConverted(const tsp77encoding* encoding, const void* text, std::size_t bytes) noexcept {
        std::size_t length = 0;
        std::size_t consumed = 0;
        const ConversionResult result =
            sp78convertString(&m_encoding, m_position, m_room, &length, false, encoding, text, bytes, &consumed);
        m_position += length;
        m_room -= length;
        return result == ConversionResult::Ok;
    }

    bool putConverted(std::string_view text) noexcept {
        return putConverted(sp77encodingAscii, text.data(), text.size());
    }

    /// Pads what `putText` writes, which counts `length`, to the directive's width.
    template <class PutText>
    bool putPadded(const t_sp77printfFormat& directive, std::size_t length, PutText putText) noexcept {
        const std::size_t padding = directive.width > length ? directive.width - length : 0;
        const char pad = directive.zeroPadding ? '0' : ' ';
        m_encoding.fill(m_position, m_room, directive.leftJustify ? 0 : padding, pad);
        if (!putText()) {
            return false;
        }
        m_encoding.fill(m_position, m_room, directive.leftJustify ? padding : 0, pad);
        return true;
    }

    /// A text of at most `limit` characters or bytes.
    bool putText(const t_sp77printfFormat& directive, const tsp77encoding* encoding, const void* text,
                 std::size_t limit, bool limitInBytes) noexcept {
        UC::StringInfo info;
        encoding->stringInfo(text, limit, limitInBytes, info);
        if (info.corrupted) {
            return true;
        }
        return putPadded(directive, directive.countBytes ? info.bytes : info.characters,
                         [&] { return putConverted(encoding, text, info.bytes); });
    }

    /// A sign or "0x", `zeros` zeros and the digits. Padding zeros on the left go behind the prefix.
    bool putNumber(const t_sp77printfFormat& directive, std::string_view prefix, std::size_t zeros,
                   std::string_view digits) noexcept {
        const bool prefixFirst = directive.zeroPadding && !directive.leftJustify;
        if (prefixFirst && !putConverted(prefix)) {
            return false;
        }
        return putPadded(directive, prefix.size() + zeros + digits.size(), [&] {
            if (!prefixFirst && !putConverted(prefix)) {
                return false;
            }
            m_encoding.fill(m_position, m_room, zeros, '0');
            return putConverted(digits);
        });
    }

    // ---- The conversions

    bool putDirective() noexcept {
        const t_sp77printfFormat directive = readDirective();
        switch (directive.conversion) {
        case '%': return putAscii("%");
        case 'n': return storeCount(directive);
        case 'c': return putCharacter(directive);
        case 's':
        case 'S': return putString(directive);
        case 'd':
        case 'i': return putSigned(directive);
        case 'u': return putInteger(directive, "", nextUnsigned(directive), 10, lowDigits);
        case 'o': return putInteger(directive, "", nextUnsigned(directive), 8, lowDigits);
        case 'x': return putHex(directive, nextUnsigned(directive), false);
        case 'X': return putHex(directive, nextUnsigned(directive), true);
        case 'p': return putHex(directive, nextPointer(), false);
        case 'P': return putHex(directive, nextPointer(), true);
        case 'f':
        case 'F': return putFloat(directive);
        default: return false;
        }
    }

    std::uint64_t nextUnsigned(const t_sp77printfFormat& directive) noexcept {
        return directive.takes64Bits() ? nextArgument<unsigned long long>() : nextArgument<unsigned>();
    }

    std::uint64_t nextPointer() noexcept { return reinterpret_cast<std::uintptr_t>(nextArgument<void*>()); }

    bool storeCount(const t_sp77printfFormat& directive) noexcept {
        switch (directive.sizeModifier) {
        case 0: *nextArgument<int*>() = written(); return true;
        case 'l':
        case 'q': {
            const std::int64_t count = written();
            std::memcpy(nextArgument<void*>(), &count, sizeof(count));
            return true;
        }
        default: return false;
        }
    }

    bool putCharacter(const t_sp77printfFormat& directive) noexcept {
        const auto byte = static_cast<unsigned char>(nextArgument<int>());
        return putText(directive, directive.argumentEncoding, &byte, 1, true);
    }

    bool putString(const t_sp77printfFormat& directive) noexcept {
        const void* const text = nextArgument<const void*>();
        const std::size_t limit = directive.precision ? *directive.precision : UC::ZERO_TERMINATED;
        return text != nullptr ? putText(directive, directive.argumentEncoding, text, limit, directive.countBytes)
                               : putText(directive, sp77encodingAscii, "(null)", limit, true);
    }

    bool putSigned(const t_sp77printfFormat& directive) noexcept {
        const long long value = directive.takes64Bits() ? nextArgument<long long>() : nextArgument<int>();
        const auto bits = static_cast<std::uint64_t>(value);
        return putInteger(directive, directive.sign(value < 0), value < 0 ? 0 - bits : bits, 10, lowDigits);
    }

    bool putHex(const t_sp77printfFormat& directive, std::uint64_t value, bool upperCase) noexcept {
        const std::string_view prefix = !directive.alternateForm ? "" : upperCase ? "0X" : "0x";
        return putInteger(directive, prefix, value, 16, upperCase ? upDigits : lowDigits);
    }

    bool putInteger(const t_sp77printfFormat& directive, std::string_view prefix, std::uint64_t value, unsigned base,
                    std::string_view digitSet) noexcept {
        char text[23];  // 64 bits in octal, and a zero
        char* const end = std::end(text);
        char* first = end;
        for (; value != 0; value /= base) {
            *--first = digitSet[value % base];
        }
        const std::size_t leastDigits = directive.precision.value_or(1);
        if (leastDigits > static_cast<std::size_t>(end - first) || (base == 8 && directive.alternateForm)) {
            *--first = '0';
        }
        const std::string_view digits(first, end);
        return putNumber(directive, prefix, leastDigits - std::min(leastDigits, digits.size()), digits);
    }

    bool putFloat(const t_sp77printfFormat& directive) noexcept {
        constexpr std::size_t LONGEST_TEXT = 249;
        const auto value = nextArgument<double>();
        switch (std::fpclassify(value)) {
        case FP_NAN: return putNumber(directive, "", 0, "NaNQ");
        case FP_INFINITE: return putNumber(directive, "", 0, "+Inf");
        case FP_SUBNORMAL: return putNumber(directive, "", 0, "+Den");
        default: break;
        }
        const std::size_t precision = directive.precision.value_or(6);
        if (precision > LONGEST_TEXT) {
            return true;
        }
        double scaled = std::fabs(value);
        for (std::size_t i = 0; i < precision; ++i) {
            scaled *= 10;
        }
        char text[LONGEST_TEXT];
        const auto [end, error] =
            std::to_chars(text, std::end(text), std::floor(scaled + 0.5), std::chars_format::fixed, 0);
        const auto significant = static_cast<std::size_t>(end - text);
        const std::size_t digits = std::max(significant, precision + 1);
        const std::size_t length = digits + (precision != 0 || directive.alternateForm ? 1 : 0);
        if (std::isinf(scaled) || error != std::errc{} || length > LONGEST_TEXT) {
            return true;
        }
        std::fill(text, std::copy_backward(text, end, text + digits), '0');
        if (length > digits) {
            char* const point = text + digits - precision;
            std::copy_backward(point, text + digits, text + length);
            *point = '.';
        }
        return putNumber(directive, directive.sign(value < 0), 0, {text, length});
    }

    const tsp77encoding& m_encoding;
    std::uint8_t* const m_start;
    std::uint8_t* m_position;
    std::size_t m_room;
    const char* m_format;
    std::va_list m_arguments;
};

}  // namespace

int sp77vsprintfUnicode(const tsp77encoding* encoding, void* buffer, std::size_t size, const char* format,
                        std::va_list arguments) noexcept {
    if (size == 0) {
        return 0;
    }
    if (encoding == nullptr || encoding->encodingClass != &sp77EncodingClass || size < encoding->terminatorSize) {
        return -1;
    }
    const std::size_t room = std::min<std::size_t>(size - encoding->terminatorSize, INT_MAX);
    return Formatter(*encoding, buffer, room, format, arguments).run();
}

int sp77sprintfUnicode(const tsp77encoding* encoding, void* buffer, std::size_t size, const char* format,
                       ...) noexcept {
    std::va_list arguments;
    va_start(arguments, format);
    const int result = sp77vsprintfUnicode(encoding, buffer, size, format, arguments);
    va_end(arguments);
    return result;
}

int sp77vsprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments) noexcept {
    return sp77vsprintfUnicode(sp77encodingAscii, buffer, size, format, arguments);
}

int sp77sprintf(char* buffer, std::size_t size, const char* format, ...) noexcept {
    std::va_list arguments;
    va_start(arguments, format);
    const int result = sp77vsprintf(buffer, size, format, arguments);
    va_end(arguments);
    return result;
}

}  // namespace support::legacy
