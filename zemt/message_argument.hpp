// What can be streamed into an exception with `<<`. Names are kept as pointers (pass literals); values are copied.
// For a text that is built with a stream, see zemt/msgarg_stream.hpp.
#pragma once

#include <cstddef>
#include <type_traits>

#include "zemt/iosfwd.hpp"

namespace zemtc {

class exception;

/// A named value: bool, a character, an integer, an enumeration, a floating-point number, a text, a pointer or an
/// exception (which is referred to, and shown as it prints).
template <class T>
struct message_arg_base {
    using value_type = std::conditional_t<std::is_class_v<T>, const T&, T>;

    const char* name;
    value_type value;
    bool format;  ///< Hexadecimal for characters, integers and texts; "1" or "0" for bool.
    bool replace;
};

/// Fills the placeholder `$name$`.
template <class T>
struct message_argument : message_arg_base<T> {
    message_argument(const char* argumentName, typename message_arg_base<T>::value_type argumentValue,
                     bool alternateFormat = false) noexcept
        : message_arg_base<T>{argumentName, argumentValue, alternateFormat, false} {}
};

/// Fills the placeholder `$name$` in place of an earlier `message_argument` of that name.
template <class T>
struct message_replace : message_arg_base<T> {
    message_replace(const char* argumentName, typename message_arg_base<T>::value_type argumentValue,
                    bool alternateFormat = false) noexcept
        : message_arg_base<T>{argumentName, argumentValue, alternateFormat, true} {}
};

template <class T>
message_argument(const char*, T, bool = false) -> message_argument<T>;
template <class T>
message_replace(const char*, T, bool = false) -> message_replace<T>;

/// A null text adds nothing.
using msgarg_text = message_argument<const char*>;
using msgrpl_text = message_replace<const char*>;
using msgarg_ptr = message_argument<const void*>;
using msgrpl_ptr = message_replace<const void*>;

/// An error number of the operating system. Fills `$sysrc$` with the number and `$sysmsg$` with its text.
struct msgarg_sysrc {
    explicit msgarg_sysrc(int systemCode) noexcept : code(systemCode) {}
    int code;
};

/// Writes the number and, in parentheses, its text.
ostream& operator<<(ostream& stream, const msgarg_sysrc& argument);

/// A further message of an exception; the arguments that follow belong to it.
struct error_message {
    error_message(const char* sourceFile, int sourceLine, int errorNumber, const char* messageTemplate) noexcept;

    const char* file;
    int line;
    int number;
    const char* text;
};

/// A text that comes from outside. No environment offers protected access here, so it is read like any other.
class faultprot_cstring {
public:
    explicit faultprot_cstring(const char* text) noexcept : text_(text) {}

    std::size_t len() const noexcept;
    /// As `strncpy`.
    char* ncpy(char* destination, std::size_t size) const noexcept;
    /// A null text sets badbit.
    void print(ostream& stream) const;

private:
    const char* text_;
};

namespace impl {

void add_argument(exception& error, const message_arg_base<bool>& argument) noexcept;
void add_argument(exception& error, const message_arg_base<unsigned char>& argument) noexcept;
void add_argument(exception& error, const message_arg_base<long long>& argument) noexcept;
void add_argument(exception& error, const message_arg_base<unsigned long long>& argument) noexcept;
void add_argument(exception& error, const message_arg_base<double>& argument) noexcept;
void add_argument(exception& error, const message_arg_base<const char*>& argument) noexcept;
void add_argument(exception& error, const message_arg_base<const void*>& argument) noexcept;
void add_argument(exception& error, const message_arg_base<exception>& argument);

template <class Wide, class T>
void add_argument_as(exception& error, const message_arg_base<T>& argument) {
    add_argument(error, message_arg_base<Wide>{argument.name,
                                               static_cast<typename message_arg_base<Wide>::value_type>(argument.value),
                                               argument.format, argument.replace});
}

}  // namespace impl

// `exception << x` calls `add_to_exception(exception, x)`; a new kind of argument is an overload in its namespace.

template <class T>
void add_to_exception(exception& error, const message_arg_base<T>& argument) {
    if constexpr (std::is_same_v<T, bool>) {
        impl::add_argument(error, argument);
    } else if constexpr (std::is_same_v<T, char> || std::is_same_v<T, unsigned char>) {
        impl::add_argument_as<unsigned char>(error, argument);
    } else if constexpr (std::is_integral_v<T>) {
        if (std::is_signed_v<T> && !argument.format) {
            impl::add_argument_as<long long>(error, argument);
        } else {  // in hexadecimal a negative number shows the bits of its own type
            const auto bits = static_cast<std::make_unsigned_t<T>>(argument.value);
            impl::add_argument(
                error, message_arg_base<unsigned long long>{argument.name, bits, argument.format, argument.replace});
        }
    } else if constexpr (std::is_enum_v<T>) {
        impl::add_argument_as<long long>(error, argument);
    } else if constexpr (std::is_floating_point_v<T>) {
        impl::add_argument_as<double>(error, argument);
    } else if constexpr (std::is_same_v<T, const char*> || std::is_same_v<T, char*>) {
        impl::add_argument_as<const char*>(error, argument);
    } else if constexpr (std::is_pointer_v<T>) {
        impl::add_argument_as<const void*>(error, argument);
    } else {
        impl::add_argument_as<exception>(error, argument);
    }
}

void add_to_exception(exception& error, const msgarg_sysrc& argument) noexcept;
void add_to_exception(exception& error, const error_message& message) noexcept;
/// Appends `cause` to the chain of `error`.
void add_to_exception(exception& error, const exception& cause) noexcept;

}  // namespace zemtc
