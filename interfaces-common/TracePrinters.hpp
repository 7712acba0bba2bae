// Small wrappers that trace statements insert into a stream.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "BasisClient/System/SystemTime.hpp"
#include "include/Corvane.h"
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
    void setTo(std::uint64_t microsecondsSinceEpoch) noexcept;

    /// Returns the printed form of a time that is set, with a terminator.
    std::array<char, 27> text() const noexcept;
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
    constexpr tracebuffer(const void* bytes, std::size_t byteCount, std::size_t blanks = 0) noexcept
        : data(bytes), length(byteCount), indentation(blanks) {}

    const void* data;
    std::size_t length;
    std::size_t indentation;
};

/// Two upper-case hexadecimal digits a byte. Null data prints "*** NULL ***".
struct tracehex {
    constexpr tracehex(const void* bytes, std::size_t byteCount) noexcept : data(bytes), length(byteCount) {}

    const void* data;
    std::size_t length;
};

/// An address in square brackets.
struct tracepointer {
    constexpr explicit tracepointer(const void* address) noexcept : pointer(address) {}

    const void* pointer;
};

/// "name=value", with "***" for the value of a secret property.
struct traceProperty {
    constexpr traceProperty(const char* propertyName, const char* propertyValue) noexcept
        : name(propertyName), value(propertyValue) {}

    const char* name;
    const char* value;
};

/// The pairs of a "key=value;key=value" text, each like a `traceProperty`. Printing stops at a malformed pair, so that
/// nothing is shown unmasked; without memory for its scratch buffers nothing is printed.
struct tracePropertyString {
    constexpr tracePropertyString(const char* pairs, zemtc::allocator& scratch) noexcept
        : text(pairs), allocator(scratch) {}

    const char* text;
    zemtc::allocator& allocator;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const trace_ts& time);
zemtc::ostream& operator<<(zemtc::ostream& stream, const currenttime_print& time);
zemtc::ostream& operator<<(zemtc::ostream& stream, const tracebuffer& buffer);
zemtc::ostream& operator<<(zemtc::ostream& stream, const tracehex& bytes);
zemtc::ostream& operator<<(zemtc::ostream& stream, const tracepointer& pointer);
zemtc::ostream& operator<<(zemtc::ostream& stream, const traceProperty& property);
zemtc::ostream& operator<<(zemtc::ostream& stream, const tracePropertyString& properties);

}  // namespace InterfacesCommon

/// The code's name, or "INVALID(7)" for a number that is no code.
zemtc::ostream& operator<<(zemtc::ostream& stream, Corvane_Retcode code);
