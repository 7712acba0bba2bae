#include "embedded/sql/sql_tokens.hpp"

#include <algorithm>

namespace embedded {
namespace {

using Kind = Token::Kind;

bool isWordCharacter(char c) {
    const char upper = toUpper(c);
    return (upper >= 'A' && upper <= 'Z') || isDigit(c) || c == '_' || c == '$' || static_cast<unsigned char>(c) > 127;
}

/// The length up to the first character after the first one that fails `belongs`.
std::size_t lengthWhile(std::string_view text, bool (*belongs)(char)) {
    return std::find_if_not(text.begin() + 1, text.end(), belongs) - text.begin();
}

/// The length up to and including `closing`, searched from `start`; all of the text when it never comes.
std::size_t lengthThrough(std::string_view text, std::string_view closing, std::size_t start) {
    const std::size_t position = text.find(closing, start);
    return position == std::string_view::npos ? text.size() : position + closing.size();
}

/// A doubled quote stands for itself.
std::size_t quotedLength(std::string_view text) {
    std::size_t length = 0;
    do {
        length = lengthThrough(text, text.substr(0, 1), length + 1);
    } while (length < text.size() && text[length] == text.front());
    return length;
}

/// SQLite lets a name go on after "::" and end in parentheses, inside which quotes and comments mean nothing.
std::size_t namedParameterLength(std::string_view text) {
    std::size_t length = lengthWhile(text, isWordCharacter);
    while (text.substr(length).starts_with("::")) {
        length += 1 + lengthWhile(text.substr(length + 1), isWordCharacter);
    }
    return text.substr(length).starts_with('(') ? lengthThrough(text, ")", length) : length;
}

/// The length of the white space or comment at the start; 0 when there is none.
std::size_t gapLength(std::string_view text) {
    if (text.starts_with("--")) {
        return lengthThrough(text, "\n", 2);
    }
    if (text.starts_with("/*")) {
        return lengthThrough(text, "*/", 2);
    }
    if (text.starts_with("\xEF\xBB\xBF")) {  // A byte order mark.
        return 3;
    }
    return text.front() == ' ' || (text.front() >= '\t' && text.front() <= '\r') ? 1 : 0;
}

Token firstToken(std::string_view text) {
    const auto token = [text](Kind kind, std::size_t length) { return Token{kind, text.substr(0, length)}; };
    switch (text.front()) {
    case '\'': return token(Kind::Literal, quotedLength(text));
    case '"':
    case '`': return token(Kind::QuotedName, quotedLength(text));
    case '[': return token(Kind::QuotedName, lengthThrough(text, "]", 1));
    case '?': return token(Kind::Parameter, lengthWhile(text, isDigit));
    case ':':
    case '@':
    case '#':
    case '$': return token(Kind::Parameter, namedParameterLength(text));
    case '<':
    case '>':
    case '=':
    case '!':
    case '|': return token(Kind::Operator, lengthWhile(text, [](char c) { return c == '=' || c == '>' || c == '|'; }));
    case '+':
    case '-':
    case '*':
    case '/':
    case '%':
    case '&': return token(Kind::Operator, 1);
    default:
        if (!isWordCharacter(text.front())) {
            return token(Kind::Punctuation, 1);
        }
        return token(isDigit(text.front()) ? Kind::Literal : Kind::Word, lengthWhile(text, isWordCharacter));
    }
}

}  // namespace

std::string Token::name() const {
    if (kind != Kind::QuotedName) {
        return std::string(text);
    }
    std::string name;
    for (std::size_t i = 1; i + 1 < text.size(); ++i) {
        name += text[i];
        if (text[i] == text.back()) {
            ++i;
        }
    }
    return name;
}

std::string inQuotes(std::string_view text) {
    constexpr char quote = '"';
    std::string result(1, quote);
    for (const char c : text) {
        result.append(c == quote ? 2 : 1, c);
    }
    return result + quote;
}

Tokens::Tokens(std::string_view sql) {
    constexpr std::size_t UsualCount = 24;
    tokens_.reserve(UsualCount);
    int depth = 0;
    while (!sql.empty()) {
        if (const std::size_t gap = gapLength(sql); gap > 0) {
            sql.remove_prefix(gap);
            continue;
        }
        Token& token = tokens_.emplace_back(firstToken(sql));
        depth -= token.text == ")" ? 1 : 0;
        token.depth = depth;
        depth += token.text == "(" ? 1 : 0;
        sql.remove_prefix(token.text.size());
        if (tokens_.front().is(";")) {
            tokens_.clear();
        }
    }
}

bool Tokens::isCompound() const {
    return (*this)[0].is("VALUES") || std::ranges::any_of(tokens_, [](const Token& token) {
               return token.isOneOf("UNION", "EXCEPT", "INTERSECT");
           });
}

}  // namespace embedded
