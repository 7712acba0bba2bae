#include "Interfaces/Corvane/impl/connection/QuotedName.hpp"

#include <algorithm>

#include "zemt/ext/ascii.hpp"

namespace Corvane {
namespace {

bool isLetter(char c) noexcept {
    return zemtc::ascii::isLetter(c) || c == '_' || static_cast<unsigned char>(c) > 0x7F;
}

bool isQuotedName(std::string_view name) noexcept {
    if (name.size() < 3 || name.front() != '"' || name.back() != '"') {
        return false;
    }
    const std::string_view inner = name.substr(1, name.size() - 2);
    for (auto quote = inner.find('"'); quote != std::string_view::npos; quote = inner.find('"', quote + 2)) {
        if (quote + 1 == inner.size() || inner[quote + 1] != '"') {
            return false;
        }
    }
    return true;
}

/// Returns the text before its first zero or malformed character. An `EncodedString` would cut it there, and a broken
/// sequence could take a quote along.
std::string_view wellFormed(std::string_view text) noexcept {
    const auto byteAt = [&](std::size_t index) { return index < text.size() ? text[index] & 0xFF : 0; };
    std::size_t end = 0;
    for (int lead = byteAt(0); lead != 0 && (lead < 0x80 || (lead >= 0xC2 && lead < 0xF0)); lead = byteAt(end)) {
        const std::size_t next = end + (lead < 0x80 ? 1 : lead < 0xE0 ? 2 : 3);
        for (std::size_t index = end + 1; index < next; ++index) {
            if ((byteAt(index) & 0xC0) != 0x80) {
                return text.substr(0, end);
            }
        }
        end = next;
    }
    return text.substr(0, end);
}

void append(EncodedString& sql, std::string_view text) {
    if (!text.empty()) {
        sql.append(text.data(), EncodedString::Encoding::CESU8, static_cast<long long>(text.size()));
    }
}

}  // namespace

bool isPlainName(std::string_view name) noexcept {
    const auto mayFollow = [](char c) { return isLetter(c) || zemtc::ascii::isDigit(c) || c == '#' || c == '$'; };
    return !name.empty() && isLetter(name.front()) && std::all_of(name.begin(), name.end(), mayFollow);
}

void appendQuoted(EncodedString& sql, std::string_view text, char quote) {
    text = wellFormed(text);
    append(sql, {&quote, 1});
    for (auto found = text.find(quote); found != std::string_view::npos; found = text.find(quote)) {
        append(sql, text.substr(0, found));
        append(sql, {&quote, 1});
        append(sql, {&quote, 1});
        text.remove_prefix(found + 1);
    }
    append(sql, text);
    append(sql, {&quote, 1});
}

void appendName(EncodedString& sql, std::string_view name) {
    name = wellFormed(name);
    if (isPlainName(name) || isQuotedName(name)) {
        append(sql, name);
    } else {
        appendQuoted(sql, name);
    }
}

}  // namespace Corvane
