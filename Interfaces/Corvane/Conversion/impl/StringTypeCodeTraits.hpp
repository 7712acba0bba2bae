// Values of variable length: their header, and the two kinds of host that a character value can go to.
#pragma once

#include <optional>
#include <span>

#include "Interfaces/Corvane/Conversion/GenericOutputConverter.hpp"
#include "protocol/Part.hpp"

namespace Corvane::Conversion {

using ByteSpan = std::span<const unsigned char>;

/// In a word of text, the bits that no ASCII character has.
inline constexpr std::uint64_t TOP_BITS = 0x8080808080808080;

/// Returns the bytes after the header, and nothing for NULL. Fails when the header claims more than there is.
inline std::optional<ByteSpan> readVariableValue(const GenericOutputConverter& out, const DatabaseValue& value) {
    using Communication::Protocol::LengthIndicator;
    if (!out.options().hasWireHeader) {
        return ByteSpan(value.data, value.size);
    }
    std::uint32_t length = out.read<std::uint8_t>(value);
    std::uint32_t start = 1;
    if (length > LengthIndicator::MAX_SHORT) {
        switch (length) {
        case LengthIndicator::NULL_VALUE: return std::nullopt;
        case LengthIndicator::TWO_BYTES:
            length = out.read<std::uint16_t>(value, 1);
            start = 3;
            break;
        case LengthIndicator::FOUR_BYTES:
            length = out.read<std::uint32_t>(value, 1);
            start = 5;
            break;
        default: out.fail(ErrorCode::ConversionFailed);
        }
    }
    return ByteSpan(out.bytesOf(value, start, length), length);
}

/// Returns the bytes without the blanks at their end.
inline ByteSpan withoutTrailingBlanks(ByteSpan bytes) noexcept {
    while (!bytes.empty() && bytes.back() == ' ') {
        bytes = bytes.first(bytes.size() - 1);
    }
    return bytes;
}

/// Copies as many bytes as fit, without a terminator, and returns their number.
inline std::size_t copyRaw(const GenericOutputConverter& out, ByteSpan bytes) {
    const auto count = std::min<long long>(out.bufferLength(), std::ssize(bytes));
    std::copy_n(bytes.data(), count, out.buffer(count));
    out.indicator() = std::ssize(bytes);
    return static_cast<std::size_t>(count);
}

/// Returns CESU-8 text from a position on, counted from 1; the empty text when that lies after its end. From the second
/// position of a form of four bytes, which can't be split, `position` moves on to the next character. Fails when what
/// it skips is malformed.
ByteSpan advanceStringValueToPosition(const GenericOutputConverter& out, ByteSpan text, long long& position);

/// Delivers CESU-8 text to a text host or to BINARY.
Corvane_Retcode writeCharacters(const GenericOutputConverter& out, ByteSpan text);

/// Reads a text as the number, date or time that the host takes.
Corvane_Retcode writeParsed(const GenericOutputConverter& out, std::string_view text);

}  // namespace Corvane::Conversion
