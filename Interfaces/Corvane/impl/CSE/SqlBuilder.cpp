#include "Interfaces/Corvane/impl/CSE/SqlBuilder.hpp"

#include <algorithm>
#include <charconv>

#include "Crypto/Shared/Primitive/Base64.hpp"
#include "Interfaces/Corvane/Conversion/Input/StringTranslator.hpp"
#include "Interfaces/Corvane/impl/connection/QuotedName.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/raise.hpp"

namespace Corvane::ClientEncryption {
namespace {

/// A lenient reader would take such a form of a quote for the quote itself.
bool hasOverlongForm(std::string_view text) noexcept {
    const auto isOverlong = [](unsigned char lead, unsigned char next) {
        return lead == 0xC0 || lead == 0xC1 || (lead == 0xE0 && next < 0xA0) || (lead == 0xF0 && next < 0x90);
    };
    return std::adjacent_find(text.begin(), text.end(), isOverlong) != text.end();
}

void requireWellFormed(std::string_view text) {
    const auto* const bytes = reinterpret_cast<const unsigned char*>(text.data());
    if (text.find('\0') != std::string_view::npos || hasOverlongForm(text) ||
        !Conversion::StringTranslator::binaryIsValid(bytes, text.size())) {
        zemtc::raise(CORVANE__ERR_CORVANE_INVALID_REPLYPACKET());
    }
}

}  // namespace

SqlBuilder& SqlBuilder::quoted(std::string_view text, char quote) {
    requireWellFormed(text);
    m_text.push_back(quote);
    for (const char c : text) {
        m_text.append(c == quote ? 2 : 1, c);
    }
    m_text.push_back(quote);
    return *this;
}

SqlBuilder& SqlBuilder::userName(std::string_view name) {
    if (!isPlainName(name)) {
        return identifier(name);
    }
    requireWellFormed(name);
    for (const char c : name) {
        m_text.push_back(zemtc::ascii::toUpper(c));
    }
    return *this;
}

SqlBuilder& SqlBuilder::number(std::uint32_t value) {
    char digits[10];
    return append({digits, std::to_chars(std::begin(digits), std::end(digits), value).ptr});
}

SqlBuilder& SqlBuilder::base64(std::string_view bytes) {
    zemtc::string text(m_text.get_allocator());
    Crypto::Primitive::Base64::encodeInternal(bytes.data(), bytes.size(), text, /*urlSafe=*/false);
    return literal(text);
}

}  // namespace Corvane::ClientEncryption
