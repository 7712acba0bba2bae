// The text of a client error, made from a format of the error table and the arguments of the code that detected it.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <type_traits>

namespace Corvane {

/// An integer or enumeration of any width, or a terminated text in UTF-8 or CESU-8, which is not copied.
class MessageArgument {
public:
    template <class Number>
    requires std::is_integral_v<Number> || std::is_enum_v<Number> MessageArgument(Number number)
    noexcept : m_number(static_cast<std::int64_t>(number)) {}
    MessageArgument(const char* text) noexcept : m_text(text != nullptr ? text : "(null)") {}

    /// Null for a number.
    const char* text() const noexcept { return m_text; }
    std::int64_t number() const noexcept { return m_number; }

private:
    const char* m_text = nullptr;
    std::int64_t m_number = 0;
};

template <class T>
concept IsMessageArgument = std::convertible_to<const T&, MessageArgument>;

using MessageArguments = std::initializer_list<MessageArgument>;

/// A formatted message in UTF-8. Needs no memory but its own.
///
/// The placeholders are "%s", "%.*s" (a number of characters, then the text), "%d" and "%u" (the low 32 bits), "%qd"
/// and "%qu". No compiler can hold the arguments against a format that is looked up, so a mismatch is harmless: a text
/// is shown as a text and a number as a number, whatever the placeholder. The message ends before any other
/// placeholder, before one without an argument, and after the last whole character that fits.
class ErrorMessage {
public:
    /// With the terminator.
    static constexpr std::size_t BUFFER_SIZE = 2048;

    ErrorMessage(const char* format, MessageArguments arguments) noexcept;

    std::string_view view() const noexcept { return {m_text, m_length}; }

private:
    /// Each returns false when the message has to end.
    bool format(std::string_view rest, MessageArguments arguments) noexcept;
    bool appendArgument(std::string_view placeholder, const MessageArgument& argument, int characterLimit) noexcept;
    template <class... Values>
    bool append(const char* directive, Values... values) noexcept;

    void joinSurrogatePairs(bool wasCut) noexcept;

    char m_text[BUFFER_SIZE];
    std::size_t m_length = 0;
};

}  // namespace Corvane
