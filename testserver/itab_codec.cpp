#include "testserver/itab_codec.hpp"

#include <algorithm>

namespace testserver {
namespace {

constexpr std::size_t kWord = 4;
constexpr std::size_t kUnit = 2;
constexpr std::size_t kLargestGroup = 254;
constexpr std::uint8_t kGroupGoesOn = 255;
constexpr std::size_t kLongestFill = 255;
constexpr std::size_t kLongestRun = 253;

/// By their codes.
constexpr ByteView kFillWords[] = {{"\0\0\0\0", kWord}, {" \0\0\0", kWord}, {"\0\0 \0", kWord}, {" \0 \0", kWord}};

/// Appends elements of `size` bytes as they are, after their count.
void appendGroup(Bytes& stream, ByteView raw, std::size_t size) {
    for (; raw.size() > kLargestGroup * size; raw.remove_prefix(kLargestGroup * size)) {
        append<std::uint8_t>(stream, kGroupGoesOn);
        stream += raw.substr(0, kLargestGroup * size);
    }
    append<std::uint8_t>(stream, raw.size() / size);
    stream += raw;
}

/// Moves such a group from the stream to the bytes. Returns false when it isn't all there.
bool takeGroup(ByteView& stream, Bytes& bytes, std::size_t size) {
    for (std::uint8_t count = kGroupGoesOn; count == kGroupGoesOn;) {
        count = stream.empty() ? 0 : load<std::uint8_t>(stream, 0);
        const std::size_t length = std::min<std::size_t>(count, kLargestGroup) * size;
        if (stream.size() < 1 + length) {
            return false;
        }
        bytes += stream.substr(1, length);
        stream.remove_prefix(1 + length);
    }
    return true;
}

}  // namespace

Bytes compressFill(ByteView bytes) {
    const ByteView tail = bytes.substr(bytes.size() / kWord * kWord);
    bytes.remove_suffix(tail.size());
    Bytes stream(1, static_cast<char>(tail.size()));
    std::size_t start = 0;  // of the words that are not yet written
    for (std::size_t position = 0; position < bytes.size();) {
        const auto* const fill = std::ranges::find(kFillWords, bytes.substr(position, kWord));
        if (fill == std::end(kFillWords)) {
            position += kWord;
            continue;
        }
        appendGroup(stream, bytes.substr(start, position - start), kWord);
        std::size_t count = 0;
        for (; count < kLongestFill && bytes.substr(position, kWord) == *fill; ++count) {
            position += kWord;
        }
        append<std::uint8_t>(stream, count);
        append<std::uint8_t>(stream, fill - kFillWords);
        start = position;
    }
    if (start < bytes.size()) {
        appendGroup(stream, bytes.substr(start), kWord);
    }
    return stream.append(tail);
}

Bytes compressUcs2(ByteView bytes) {
    const std::size_t units = bytes.size() / kUnit;
    const auto isAscii = [bytes](std::size_t unit) { return load<std::uint16_t>(bytes, unit * kUnit) < 0x80; };
    Bytes stream;
    std::size_t start = 0;  // of the units that are not yet written
    std::size_t unit = 0;
    while (unit + 1 < units) {
        if (!isAscii(unit) || !isAscii(unit + 1)) {
            ++unit;
            continue;
        }
        appendGroup(stream, bytes.substr(start * kUnit, (unit - start) * kUnit), kUnit);
        // Only the opening pair of a run may take the last unit.
        std::size_t length = 2;
        while (length < kLongestRun && unit + length + 1 < units && isAscii(unit + length)) {
            ++length;
        }
        append<std::uint8_t>(stream, length);
        for (start = unit + length; unit < start; ++unit) {
            stream += bytes[unit * kUnit];
        }
    }
    if (start < unit) {
        appendGroup(stream, bytes.substr(start * kUnit, (unit - start) * kUnit), kUnit);
    }
    return stream.append(bytes.substr(unit * kUnit, (units - unit) * kUnit));
}

std::optional<Bytes> expandFill(ByteView stream) {
    const std::size_t tailSize = stream.empty() ? kWord : load<std::uint8_t>(stream, 0);
    if (tailSize >= kWord || stream.size() < 1 + tailSize) {
        return std::nullopt;
    }
    const ByteView tail = stream.substr(stream.size() - tailSize);
    stream = stream.substr(1, stream.size() - 1 - tailSize);
    Bytes bytes;
    while (!stream.empty()) {
        if (!takeGroup(stream, bytes, kWord)) {
            return std::nullopt;
        }
        if (stream.empty()) {
            break;
        }
        if (stream.size() < 2 || stream[0] == 0 || load<std::uint8_t>(stream, 1) >= std::size(kFillWords)) {
            return std::nullopt;
        }
        for (int count = load<std::uint8_t>(stream, 0); count > 0; --count) {
            bytes += kFillWords[load<std::uint8_t>(stream, 1)];
        }
        stream.remove_prefix(2);
    }
    return bytes.append(tail);
}

std::optional<Bytes> expandUcs2(ByteView stream) {
    Bytes bytes;
    while (stream.size() > kUnit) {
        if (!takeGroup(stream, bytes, kUnit)) {
            return std::nullopt;
        }
        if (stream.size() <= kUnit) {
            break;
        }
        const std::size_t length = load<std::uint8_t>(stream, 0);
        if (length < 2 || stream.size() < 1 + length) {
            return std::nullopt;
        }
        for (const char low : stream.substr(1, length)) {
            (bytes += low) += '\0';
        }
        stream.remove_prefix(1 + length);
    }
    return stream.size() != 1 ? std::optional(bytes.append(stream)) : std::nullopt;
}

}  // namespace testserver
