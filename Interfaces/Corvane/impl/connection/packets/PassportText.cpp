#include "Interfaces/Corvane/impl/connection/packets/PassportText.hpp"

#include <charconv>
#include <cstring>
#include <string_view>

#include "zemt/ext/ascii.hpp"
#include "zemt/impl/write_integer.hpp"

namespace Corvane::Passport {
namespace {

constexpr std::string_view EYE_CATCHER = "*TH*";
constexpr std::string_view HEX_EYE_CATCHER = "2A54482A";
constexpr std::size_t VERSION_AT = 4;
constexpr std::size_t LENGTH_AT = 5;
constexpr std::uint8_t FIRST_VERSION = 3;
constexpr std::uint16_t LEAST_LENGTH = 230;

/// Returns the first `length` characters of a terminated text, or as many as it has.
std::string_view prefixOf(const char* text, std::size_t length) noexcept {
    return {text, strnlen(text, length)};
}

/// Reads the field at byte `offset`. Returns false when the text has no digits there; all before it must be text.
template <class Number>
bool readField(const char* text, bool isHex, std::size_t offset, Number& number) noexcept {
    if (isHex) {
        const std::string_view digits = prefixOf(text + 2 * offset, 2 * sizeof number);
        const char* const end = std::from_chars(digits.data(), digits.data() + digits.size(), number, 16).ptr;
        return end == digits.data() + 2 * sizeof number;
    }
    number = 0;
    for (const char byte : std::string_view(text + offset, sizeof number)) {
        number = static_cast<Number>(number << 8 | static_cast<unsigned char>(byte));
    }
    return true;
}

bool endsWithEyeCatcher(const char* text, bool isHex, std::size_t length) noexcept {
    const std::size_t offset = length - EYE_CATCHER.size();
    if (isHex) {
        return prefixOf(text, 2 * length).size() == 2 * length && isHexEyeCatcher(text + 2 * offset);
    }
    return std::string_view(text + offset, EYE_CATCHER.size()) == EYE_CATCHER;
}

}  // namespace

bool isHexEyeCatcher(const char* text) noexcept {
    return text != nullptr && zemtc::ascii::equalIgnoringCase(prefixOf(text, HEX_EYE_CATCHER.size()), HEX_EYE_CATCHER);
}

const char* sanityCheck(const char* text, bool& isHex, std::uint8_t& version, std::uint16_t& length) noexcept {
    isHex = isHexEyeCatcher(text);
    if (text == nullptr || (!isHex && prefixOf(text, EYE_CATCHER.size()) != EYE_CATCHER)) {
        return "Invalid encoding found at beginning of the passport";
    }
    if (!readField(text, isHex, VERSION_AT, version)) {
        return "Invalid encoding of the version";
    }
    if (version < FIRST_VERSION) {
        return "Legacy passport version not supported";
    }
    if (!readField(text, isHex, LENGTH_AT, length)) {
        return "Invalid encoding of the length";
    }
    if (length < LEAST_LENGTH) {
        return "Encoded length is too short";
    }
    return endsWithEyeCatcher(text, isHex, length) ? nullptr : "Invalid encoding found near the end of the passport";
}

void writeHex(char* target, std::uint64_t value, std::size_t digits) noexcept {
    for (; digits > 0; value >>= 4) {
        target[--digits] = zemtc::impl::hexCharTableHI()[value & 0xF];
    }
}

}  // namespace Corvane::Passport
