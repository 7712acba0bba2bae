#pragma once

#include <string_view>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "zemt/string.hpp"

namespace Corvane {

class ConnectionItem;

/// The text of a statement as it is sent, in CESU-8, with its hash and with what traces show in its place.
class SqlText {
public:
    using Encoding = Corvane_StringEncodingType::Encoding;

    explicit SqlText(zemtc::allocator& allocator) noexcept
        : m_shown(Encoding::CESU8, allocator),
          m_secret(Encoding::CESU8, allocator, /*secure=*/true),
          m_hash(allocator) {}

    /// Takes all of `text` or nothing: a text that is cut where it stops making sense may be another valid statement.
    /// Returns false, with the error on `item`, for one that is empty or malformed, and is empty then. `masked` is
    /// terminated and may be null. Throws `zemtc::bad_alloc`.
    bool set(const char* text, long long length, Encoding encoding, const char* masked, ConnectionItem& item);
    void clear() noexcept;

    /// Replaces the hash by the MD5 of the bytes. Throws `zemtc::bad_alloc`.
    void calculateHash();

    bool isEmpty() const noexcept { return sent().isEmpty(); }
    /// A terminator follows the bytes.
    std::string_view bytes() const noexcept { return {sent().buffer(), sent().byteLength()}; }
    bool isMasked() const noexcept { return !m_secret.isEmpty(); }
    /// The masked text if there is one.
    const EncodedString& forTrace() const noexcept { return m_shown; }
    /// Empty until `calculateHash`.
    const zemtc::string& hash() const noexcept { return m_hash; }

private:
    const EncodedString& sent() const noexcept { return isMasked() ? m_secret : m_shown; }

    EncodedString m_shown;   ///< The text, or its masked form.
    EncodedString m_secret;  ///< The text, if it is masked.
    zemtc::string m_hash;
};

}  // namespace Corvane
