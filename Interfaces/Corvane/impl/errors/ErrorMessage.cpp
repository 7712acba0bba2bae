#include "Interfaces/Corvane/impl/errors/ErrorMessage.hpp"

#include <algorithm>
#include <climits>
#include <cstring>

#include "Interfaces/Corvane/Text/UnicodeText.hpp"

namespace Corvane {
namespace {

namespace unicode = zemtc::UC::impl;

constexpr std::string_view LIMITED_TEXT = "%.*s";
constexpr std::string_view PLACEHOLDERS[] = {"%s", LIMITED_TEXT, "%d", "%u", "%qd", "%qu"};

constexpr unsigned SURROGATE_LENGTH = 3;
constexpr unsigned SUPPLEMENTARY_LENGTH = 4;

/// The surrogate that CESU-8 has put at `at`, or 0.
std::uint32_t surrogateAt(const std::uint8_t* at, const std::uint8_t* end) noexcept {
    if (end - at < SURROGATE_LENGTH || *at != 0xED) {
        return 0;
    }
    const std::uint32_t value = unicode::decodeUtf8(at, SURROGATE_LENGTH);
    return unicode::isSurrogate(value) ? value : 0;
}

}  // namespace

ErrorMessage::ErrorMessage(const char* format, MessageArguments arguments) noexcept {
    joinSurrogatePairs(!this->format(format, arguments));
}

template <class... Values>
bool ErrorMessage::append(const char* directive, Values... values) noexcept {
    char* const end = m_text + m_length;
    const int result =
        support::UC::snprintf_unicode(support::UC::UTF8, end, BUFFER_SIZE - m_length, directive, values...);
    m_length += std::strlen(end);
    return result >= 0;
}

bool ErrorMessage::format(std::string_view rest, MessageArguments arguments) noexcept {
    const MessageArgument* next = arguments.begin();
    for (;;) {
        const std::string_view plain = rest.substr(0, rest.find('%'));
        rest.remove_prefix(plain.size());
        if (!plain.empty() && !append("%.*s", static_cast<int>(plain.size()), plain.data())) {
            return false;
        }
        if (rest.empty()) {
            return true;
        }
        const auto* const placeholder =
            std::ranges::find_if(PLACEHOLDERS, [&](std::string_view known) { return rest.starts_with(known); });
        if (placeholder == std::end(PLACEHOLDERS)) {
            return false;
        }
        rest.remove_prefix(placeholder->size());
        int characterLimit = INT_MAX;
        if (*placeholder == LIMITED_TEXT && next != arguments.end()) {
            characterLimit = static_cast<int>((next++)->number());
        }
        if (next == arguments.end() || !appendArgument(*placeholder, *next++, characterLimit)) {
            return false;
        }
    }
}

bool ErrorMessage::appendArgument(std::string_view placeholder, const MessageArgument& argument,
                                  int characterLimit) noexcept {
    if (argument.text() != nullptr) {
        return append("%.*s", characterLimit, argument.text());
    }
    if (placeholder == "%d") {
        return append("%d", static_cast<int>(argument.number()));
    }
    if (placeholder == "%u") {
        return append("%u", static_cast<unsigned>(argument.number()));
    }
    if (placeholder == "%qu") {
        return append("%qu", static_cast<unsigned long long>(argument.number()));
    }
    return append("%qd", static_cast<long long>(argument.number()));
}

// Values are rendered in CESU-8, which the formatter copies as it is.
void ErrorMessage::joinSurrogatePairs(bool wasCut) noexcept {
    auto* const first = reinterpret_cast<std::uint8_t*>(m_text);
    const std::uint8_t* end = first + m_length;
    if (wasCut && m_length >= SURROGATE_LENGTH && unicode::isHighSurrogate(surrogateAt(end - SURROGATE_LENGTH, end))) {
        end -= SURROGATE_LENGTH;
    }
    std::uint8_t* out = first;
    for (const std::uint8_t* in = first; in != end;) {
        const std::uint32_t high = surrogateAt(in, end);
        const std::uint32_t low = unicode::isHighSurrogate(high) ? surrogateAt(in + SURROGATE_LENGTH, end) : 0;
        if (unicode::isLowSurrogate(low)) {
            unicode::encodeUtf8(unicode::joinSurrogates(high, low), SUPPLEMENTARY_LENGTH, out);
            in += 2 * SURROGATE_LENGTH;
            out += SUPPLEMENTARY_LENGTH;
        } else {
            *out++ = *in++;
        }
    }
    m_length = static_cast<std::size_t>(out - first);
}

}  // namespace Corvane
