// Functions that throw the standard exceptions, for inline code that should not include their classes.
// `file` is kept as a pointer: pass a literal.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zemtc {

/// Throws `null_pointer`.
[[noreturn]] void throwNullPointer(const char* file, int line);

/// Throws `overflow_error`.
[[noreturn]] void throwOverflow(const char* file, int line);

/// Throws `runtime_error` with ERR_ZEMT_INVALID_SORTING.
[[noreturn]] void throwInvalidSorting(const char* file, int line);

/// Throws `runtime_error` with ERR_ZEMT_BAD_DATA.
[[noreturn]] void throwBadData(const char* file, int line, int value);

/// Throws `out_of_range` for an index outside [begin, end).
[[noreturn]] void throwOutOfRange(const char* file, int line, std::int64_t index, std::int64_t begin, std::int64_t end);

namespace impl {

using zemtc::throwOutOfRange;

/// Throws `out_of_range` with `text` as its message template.
[[noreturn]] void throwOutOfRange(const char* file, int line, const char* text);

/// Throws `time_overflow_error`.
[[noreturn]] void timeOverflowError(const char* file, int line, const char* text, std::int64_t value);

/// Throws `bad_alloc` for a number of elements whose size in bytes cannot be expressed.
[[noreturn]] void throwBadAllocation(std::size_t count);

template <bool Narrow>
struct StringRvalueException {
    /// Throws `rvalue_error` for the attempt to change a read-only string, with the first 127 characters of its text
    /// (which may be null). Narrow goes with `char`, its opposite with `wchar_t`, shown as '?' from 256 on.
    template <class Char>
    [[noreturn]] static void doThrow(int line, const Char* text);
};

}  // namespace impl
}  // namespace zemtc

extern "C" {

/// Throws `zemtc::bad_alloc`.
[[noreturn]] void throw_zemt_bad_allocation(const char* file, int line);

/// Throws `zemtc::bad_weak_ptr`.
[[noreturn]] void throw_zemt_bad_weak_ptr(const char* file, int line);
}
