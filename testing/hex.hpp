// Bytes as a test writes and reads them: "C3 A9".
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace testing {

/// The bytes of pairs of hexadecimal digits, with or without blanks between them. The block is exactly as long as
/// its bytes, so that the address sanitizer sees a read after them.
inline std::vector<std::uint8_t> fromHex(std::string_view text) {
    std::vector<std::uint8_t> bytes;
    for (std::size_t at = 0; (at = text.find_first_not_of(' ', at)) != std::string_view::npos; at += 2) {
        bytes.push_back(static_cast<std::uint8_t>(std::stoul(std::string(text.substr(at, 2)), nullptr, 16)));
    }
    bytes.shrink_to_fit();
    return bytes;
}

/// Upper-case pairs of digits with a blank between them.
inline std::string toHex(const void* bytes, std::size_t size) {
    std::string text;
    for (std::size_t i = 0; i < size; ++i) {
        const std::uint8_t byte = static_cast<const std::uint8_t*>(bytes)[i];
        text += i != 0 ? " " : "";
        text += "0123456789ABCDEF"[byte >> 4];
        text += "0123456789ABCDEF"[byte & 0x0F];
    }
    return text;
}

}  // namespace testing
