// How the values of message arguments become text.
#include "zemt/message_argument.hpp"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

#include "zemt/exception.hpp"
#include "zemt/ext/buffer_stream.hpp"
#include "zemt/ext/float_text.hpp"
#include "zemt/impl/system_error.hpp"
#include "zemt/impl/write_integer.hpp"
#include "zemt/import.hpp"
#include "zemt/msgarg_stream.hpp"

namespace zemtc {
namespace {

/// Room for the text of any number and its terminator.
using NumberText = std::array<char, 66>;

template <class Integer>
NumberText integerText(Integer value, bool hexadecimal) noexcept {
    NumberText text{};
    char* digits = hexadecimal ? std::copy_n("0x", 2, text.data()) : text.data();
    std::to_chars(digits, &text.back(), value, hexadecimal ? 16 : 10);
    return text;
}

std::array<char, 256> systemText(int code) noexcept {
    std::array<char, 256> text{};
    impl::writeSystemErrorText(code, text.data(), text.size());
    return text;
}

template <class T>
void define(exception& error, const message_arg_base<T>& argument, const char* text) noexcept {
    error.define_argument(argument.name, text, argument.replace);
}

}  // namespace

void impl::add_argument(exception& error, const message_arg_base<bool>& argument) noexcept {
    if (argument.format) {
        define(error, argument, argument.value ? "1" : "0");
    } else {
        define(error, argument, argument.value ? "true" : "false");
    }
}

void impl::add_argument(exception& error, const message_arg_base<unsigned char>& argument) noexcept {
    const NumberText text =
        argument.format ? integerText(argument.value, true) : NumberText{static_cast<char>(argument.value)};
    define(error, argument, text.data());
}

void impl::add_argument(exception& error, const message_arg_base<long long>& argument) noexcept {
    if (argument.format) {
        define(error, argument, integerText(static_cast<unsigned long long>(argument.value), true).data());
    } else {
        define(error, argument, integerText(argument.value, false).data());
    }
}

void impl::add_argument(exception& error, const message_arg_base<unsigned long long>& argument) noexcept {
    define(error, argument, integerText(argument.value, argument.format).data());
}

void impl::add_argument(exception& error, const message_arg_base<double>& argument) noexcept {
    NumberText buffer{};
    const char* text = dtoa(argument.value, 12, buffer.data(), buffer.size());
    define(error, argument, text != nullptr ? text : "NaN");
}

void impl::add_argument(exception& error, const message_arg_base<const void*>& argument) noexcept {
    char text[] = "0x0000000000000000";
    char* digit = &text[sizeof text - 2];
    for (auto address = reinterpret_cast<std::uintptr_t>(argument.value); address != 0; address >>= 4) {
        *digit-- = hexCharTableLO()[address & 0xF];
    }
    define(error, argument, text);
}

void impl::add_argument(exception& error, const message_arg_base<const char*>& argument) noexcept {
    if (!argument.format || argument.value == nullptr) {
        define(error, argument, argument.value);
        return;
    }
    constexpr std::size_t mostBytes = 341;
    constexpr const char* digits = hexCharTableHI();
    char text[3 * mostBytes] = {};
    char* out = text;
    for (std::size_t i = 0; i < mostBytes && argument.value[i] != '\0'; ++i) {
        const auto byte = static_cast<unsigned char>(argument.value[i]);
        if (i != 0) {
            *out++ = ' ';
        }
        *out++ = digits[byte >> 4];
        *out++ = digits[byte & 0xF];
    }
    define(error, argument, text);
}

void impl::add_argument(exception& error, const message_arg_base<exception>& argument) {
    buffer_stream<2048> text;
    argument.value.print(text.stream());
    define(error, argument, text.c_str());
}

void add_to_exception(exception& error, const msgarg_sysrc& argument) noexcept {
    error << message_argument("sysrc", argument.code) << msgarg_text("sysmsg", systemText(argument.code).data());
}

void add_to_exception(exception& error, const error_message& message) noexcept {
    error.append_message(message.file, message.line, message.number, message.text);
}

void add_to_exception(exception& error, const exception& cause) noexcept {
    error.append_exp(cause);
}

void add_to_exception(exception& error, const msgarg_stream& argument) noexcept {
    const auto written = argument.rdbuf()->view();
    allocator& owner = get_emergency_allocator();
    const auto_ptr<char> text(static_cast<char*>(owner.allocateNoThrow(written.size() + 1)), owner);
    if (text) {
        text[written.copy(text.get(), written.size())] = '\0';
        error.define_argument(argument.name(), text.get());
    }
}

ostream& operator<<(ostream& stream, const msgarg_sysrc& argument) {
    return stream << argument.code << " (" << systemText(argument.code).data() << ")";
}

error_message::error_message(const char* sourceFile, int sourceLine, int errorNumber,
                             const char* messageTemplate) noexcept
    : file(zemtc_extern::import::stdFileName(sourceFile)),
      line(sourceLine),
      number(errorNumber),
      text(messageTemplate) {}

std::size_t faultprot_cstring::len() const noexcept {
    return std::strlen(text_);
}

char* faultprot_cstring::ncpy(char* destination, std::size_t size) const noexcept {
    return std::strncpy(destination, text_, size);
}

void faultprot_cstring::print(ostream& stream) const {
    stream << text_;
}

}  // namespace zemtc
