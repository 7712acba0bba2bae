#include "Interfaces/Corvane/impl/CSE/store/Wildcard.hpp"

#include <optional>

namespace Corvane {
namespace {

using namespace std::string_view_literals;

struct CharacterClass {
    std::string_view name;
    std::string_view ranges;  ///< Pairs of a first and a last character.
};

constexpr CharacterClass CLASSES[] = {
    {"[:alnum:]", "09AZaz"},   {"[:alpha:]", "AZaz"},   {"[:blank:]", "\t\t  "}, {"[:cntrl:]", "\0\x1F\x7F\x7F"sv},
    {"[:digit:]", "09"},       {"[:graph:]", "!~"},     {"[:lower:]", "az"},     {"[:print:]", " ~"},
    {"[:punct:]", "!/:@[`{~"}, {"[:space:]", "\t\r  "}, {"[:upper:]", "AZ"},     {"[:xdigit:]", "09AFaf"},
};

bool isInRange(char c, char first, char last) noexcept {
    return (c & 0xFF) >= (first & 0xFF) && (c & 0xFF) <= (last & 0xFF);
}

bool skip(std::string_view& pattern, std::string_view start) noexcept {
    const bool isThere = pattern.starts_with(start);
    pattern.remove_prefix(isThere ? start.size() : 0);
    return isThere;
}

/// Takes a character that may be escaped. There is none at the end of the pattern.
std::optional<char> takeCharacter(std::string_view& pattern) noexcept {
    skip(pattern, "\\");
    if (pattern.empty()) {
        return std::nullopt;
    }
    const char c = pattern.front();
    pattern.remove_prefix(1);
    return c;
}

/// Takes a class, a range or a character of a bracket expression, and returns whether `c` is in it.
bool takeMember(std::string_view& pattern, char c) noexcept {
    for (const CharacterClass& named : CLASSES) {
        if (skip(pattern, named.name)) {
            bool isMember = false;
            for (std::size_t pair = 0; pair < named.ranges.size(); pair += 2) {
                isMember = isMember || isInRange(c, named.ranges[pair], named.ranges[pair + 1]);
            }
            return isMember;
        }
    }
    const std::optional<char> first = takeCharacter(pattern);
    const std::optional<char> last = !pattern.starts_with("-]") && skip(pattern, "-") ? takeCharacter(pattern) : first;
    return first && last && isInRange(c, *first, *last);
}

/// Takes what stands for one character, and returns whether `c` fits it. A bracket that isn't closed is itself.
bool takeElement(std::string_view& pattern, char c) noexcept {
    if (std::string_view rest = pattern; skip(rest, "[")) {
        const bool isNegated = skip(rest, "!") || skip(rest, "^");
        for (bool isMember = false; !rest.empty();) {
            isMember = takeMember(rest, c) || isMember;
            if (skip(rest, "]")) {
                pattern = rest;
                return isMember != isNegated;
            }
        }
    }
    return skip(pattern, "?") || takeCharacter(pattern) == c;
}

}  // namespace

// Only the last star ever has to take more.
bool matchesWildcard(std::string_view pattern, std::string_view text) noexcept {
    bool hasStar = false;
    std::string_view behindStar;
    std::string_view textBehindStar;
    while (!text.empty()) {
        if (skip(pattern, "*")) {
            hasStar = true;
            behindStar = pattern;
            textBehindStar = text;
        } else if (takeElement(pattern, text.front())) {
            text.remove_prefix(1);
        } else if (hasStar) {
            textBehindStar.remove_prefix(1);
            pattern = behindStar;
            text = textBehindStar;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*') == std::string_view::npos;
}

}  // namespace Corvane
