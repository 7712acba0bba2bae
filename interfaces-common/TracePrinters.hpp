// Small wrappers that trace statements insert into a stream.
#pragma once

#include <cstddef>
#include <cstdint>

#include "BasisClient/System/SystemTime.hpp"
#include "interfaces-common/CorvaneTypes.hpp"
#include "zemt/iosfwd.hpp"

namespace zemtc {
class allocator;
}

namespace InterfacesCommon {

/// A captured local time. Prints as "2024-03-05 07:08:09.001234", or as nothing until it is set.
struct trace_ts {
    bool valid = false;
    std::int64_t seconds = 0;  ///< Since the epoch.
    std::uint32_t microseconds = 0;
    SystemClient::DateTime localTime{};

    void setToNow() noexcept;
};

/// Prints the time of printing like a `trace_ts`, or nothing when it is not enabled.
struct currenttime_print {
    bool enabled;
};

inline constexpr currenttime_print currenttime{true};
/// Stands in for `currenttime` where the writer stamps the lines itself.
inline constexpr currenttime_print currenttime_dont_trace{false};

/// A dump with 16 bytes a line: offset, hexadecimal bytes, characters. Null data prints the line "*** NULL ***".
struct tracebuffer {
    constexpr tracebuffer(void const* bytes, std::size_t byteCount, std::size_t blanks = 0) noexcept
        : data(bytes), length(byteCount), indentation(blanks) {}

    void const* data;
    std::size_t length;
    std::size_t indentation;
};

/// Two upper-case hexadecimal digits a byte. Null data prints "*** NULL ***".
struct tracehex {
    constexpr tracehex(void const* bytes, std::size_t byteCount) noexcept : data(bytes), length(byteCount) {}

    void const* data;
    std::size_t length;
};

/// An address in square brackets.
struct tracepointer {
    constexpr explicit tracepointer(void const* address) noexcept : pointer(address) {}

    void const* pointer;
};

/// "name=value", with "***" for the value of a secret property.
struct traceProperty {
    constexpr traceProperty(char const* propertyName, char const* propertyValue) noexcept
        : name(propertyName), value(propertyValue) {}

    char const* name;
    char const* value;
};

/// The pairs of a "key=value;key=value" text, each like a `traceProperty`. Printing stops at a malformed pair, so that
/// nothing is shown unmasked; without memory for its scratch buffers nothing is printed.
struct tracePropertyString {
    constexpr tracePropertyString(char const* pairs, zemtc::allocator& scratch) noexcept
        : text(pairs), allocator(scratch) {}

    char const* text;
    zemtc::allocator& allocator;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, trace_ts const& time);
zemtc::ostream& operator<<(zemtc::ostream& stream, currenttime_print const& time);
zemtc::ostream& operator<<(zemtc::ostream& stream, tracebuffer const& buffer);
zemtc::ostream& operator<<(zemtc::ostream& stream, tracehex const& bytes);
zemtc::ostream& operator<<(zemtc::ostream& stream, tracepointer const& pointer);
zemtc::ostream& operator<<(zemtc::ostream& stream, traceProperty const& property);
zemtc::ostream& operator<<(zemtc::ostream& stream, tracePropertyString const& properties);

}  // namespace InterfacesCommon

/// The code's name, or "INVALID(7)" for a number that is no code.
zemtc::ostream& operator<<(zemtc::ostream& stream, Corvane_Retcode code);
