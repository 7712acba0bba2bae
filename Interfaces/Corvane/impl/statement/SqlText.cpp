#include "Interfaces/Corvane/impl/statement/SqlText.hpp"

#include <optional>

#include "Interfaces/Corvane/Text/CharacterErrors.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "zemt/impl/checksum/md5.hpp"

namespace Corvane {
namespace {

using Encoding = SqlText::Encoding;

/// Returns the bytes before the first zero character; nothing for a malformed text or an unknown encoding.
std::optional<std::size_t> measure(const char* text, long long length, Encoding encoding) {
    const std::size_t limit = length == CORVANE_NTS ? support::UC::ZERO_TERMINATED : static_cast<std::size_t>(length);
    try {
        const support::UC::StringInfo info = support::UC::stringInfo(encoding, text, limit, /*lengthInBytes=*/true);
        const bool endsInCharacter = info.exhausted && (encoding == Encoding::UTF8 || encoding == Encoding::CESU8);
        return info.corrupted || endsInCharacter ? std::nullopt : std::optional(info.bytes);
    } catch (const support::UC::invalid_character_encoding&) {
        return std::nullopt;
    }
}

}  // namespace

bool SqlText::set(const char* text, long long length, Encoding encoding, const char* masked, ConnectionItem& item) {
    clear();
    if (text != nullptr && length < 0 && length != CORVANE_NTS) {
        item.error().setRuntimeError(item, ErrorCode::NegativeBufferLength, 1, length);
        return false;
    }
    const std::optional<std::size_t> bytes = text != nullptr ? measure(text, length, encoding) : 0;
    if (bytes == 0U) {
        item.error().setRuntimeError(item, ErrorCode::EmptySqlCommand);
        return false;
    }
    EncodedString& target = masked != nullptr ? m_secret : m_shown;
    if (!bytes || !target.append(text, encoding, static_cast<long long>(*bytes))) {
        item.error().setRuntimeError(item, ErrorCode::CharacterConversionFailed);
        return false;
    }
    if (masked != nullptr) {
        m_shown.append(masked, Encoding::UTF8, CORVANE_NTS);
    }
    return true;
}

void SqlText::clear() noexcept {
    m_shown.clear();
    m_secret.clear();
    m_hash.clear();
}

void SqlText::calculateHash() {
    zemtc::MD5::checkSumHex(bytes().data(), bytes().size(), m_hash);
}

}  // namespace Corvane
