#pragma once

#include <string_view>

#include "Interfaces/Corvane/impl/CSE/keys/UUID.hpp"
#include "zemt/string.hpp"

namespace Corvane::ClientEncryption {

/// Builds the text of a statement in CESU-8. All that is not known when it is compiled goes in quoted or encoded, so
/// nothing from outside can change what the statement does.
///
/// A name or a literal with a zero byte or a malformed character throws `ERR_CORVANE_INVALID_REPLYPACKET`.
class SqlBuilder {
public:
    /// A piece of SQL in the source code.
    struct Words {
        consteval Words(const char* words) noexcept : text(words) {}
        const char* text;
    };

    explicit SqlBuilder(zemtc::allocator& allocator) noexcept : m_text(allocator) {}

    SqlBuilder& words(Words words) { return append(words.text); }
    SqlBuilder& identifier(std::string_view name) { return quoted(name, '"'); }
    SqlBuilder& identifier(std::string_view schema, std::string_view name) {
        return identifier(schema).words(".").identifier(name);
    }
    /// A plain name stands without quotes and in capitals; any other is quoted as it is.
    SqlBuilder& userName(std::string_view name);
    SqlBuilder& number(std::uint32_t value);
    /// The 32 digits, without quotes.
    SqlBuilder& digits(const UUID& id) { return append(id.getHexString().data()); }
    SqlBuilder& part(const SqlBuilder& other) { return append(other.view()); }

    /// Calls `add(item)` for each of the items, and puts `separator` between them.
    template <class Items, class Add>
    SqlBuilder& join(const Items& items, Words separator, const Add& add) {
        for (const auto& item : items) {
            append(&item != &*items.begin() ? separator.text : "");
            add(item);
        }
        return *this;
    }

    // These stand in single quotes.
    SqlBuilder& literal(std::string_view text) { return quoted(text, '\''); }
    SqlBuilder& id(const UUID& id) { return words("'").digits(id).words("'"); }
    /// `bytes` must not be empty.
    SqlBuilder& base64(std::string_view bytes);

    std::string_view view() const noexcept { return m_text; }

private:
    SqlBuilder& append(std::string_view text) {
        m_text.append(text.data(), text.size());
        return *this;
    }
    SqlBuilder& quoted(std::string_view text, char quote);

    zemtc::string m_text;
};

}  // namespace Corvane::ClientEncryption
