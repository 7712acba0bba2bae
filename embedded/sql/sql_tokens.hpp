#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "embedded/sql/ascii.hpp"

namespace embedded {

/// A piece of an SQL text. It points into that text.
struct Token {
    enum class Kind { End, Word, QuotedName, Literal, Parameter, Operator, Punctuation };

    Kind kind = Kind::End;
    std::string_view text;
    int depth = 0;  ///< The parentheses around it; a parenthesis doesn't count itself.

    /// Whether it is this keyword or sign.
    bool is(std::string_view spelling) const { return equalsIgnoringCase(text, spelling); }

    template <class... Spellings>
    bool isOneOf(Spellings... spellings) const {
        return (is(spellings) || ...);
    }

    bool isName() const { return kind == Kind::Word || kind == Kind::QuotedName; }

    /// The text without its quotes.
    std::string name() const;
};

/// Returns the text as SQL writes a name.
std::string inQuotes(std::string_view text);

/// An SQL text without its white space and comments, and without semicolons in front, split by SQLite's rules for
/// quotes. It may be malformed.
class Tokens {
public:
    explicit Tokens(std::string_view sql);

    int size() const { return static_cast<int>(tokens_.size()); }

    /// Before the first and after the last there are tokens of the kind `End`, so a rule may look around freely.
    const Token& operator[](int index) const { return index >= 0 && index < size() ? tokens_[index] : end_; }

    /// Whether the text makes one result of several queries. Of its columns SQLite tells only what one query declares.
    bool isCompound() const;

    auto begin() const { return tokens_.begin(); }
    auto end() const { return tokens_.end(); }

private:
    std::vector<Token> tokens_;
    Token end_;
};

}  // namespace embedded
