// The library's standard exception classes. Each has a default error code, named in its comment.
// The default constructor of each gives the empty exception. Trailing caller addresses are ignored.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <new>
#include <type_traits>
#include <typeinfo>

#include "zemt/exception.hpp"
#include "zemt/ios_base.hpp"
#include "zemt/throw.hpp"

/// The usual constructors: empty; the number of the default code with another template; any number and template; any
/// code.
#define ZEMT_EXCEPTION_CONSTRUCTORS(Class, Base, defaultCode)                                                 \
    Class() noexcept : Base(static_cast<::zemtc::exception_data*>(nullptr)) {}                                \
    explicit Class(::zemtc::exception_data* data) noexcept : Base(data) {}                                    \
    Class(const char* file, int line, const char* text, const void* caller = nullptr) noexcept                \
        : Base(file, line, defaultCode().value(), text, caller) {}                                            \
    Class(const char* file, int line, int number, const char* text, const void* caller = nullptr) noexcept    \
        : Base(file, line, number, text, caller) {}                                                           \
    Class(const char* file, int line, const ::zemtc::error_code& code, const void* caller = nullptr) noexcept \
        : Base(file, line, code, caller) {}                                                                   \
    static_assert(true)

namespace zemtc {

// ---- Logic errors

/// ERR_ZEMT_LOGIC.
class logic_error : public exception {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(logic_error, exception, zemt__ERR_ZEMT_LOGIC);
    ZEMT_DECLARE_EXCEPTION(logic_error);
};

/// ERR_ZEMT_DOMAIN.
class domain_error : public logic_error {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(domain_error, logic_error, zemt__ERR_ZEMT_DOMAIN);
    ZEMT_DECLARE_EXCEPTION(domain_error);
};

/// ERR_ZEMT_BAD_ARGUMENT.
class invalid_argument : public logic_error {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(invalid_argument, logic_error, zemt__ERR_ZEMT_BAD_ARGUMENT);
    invalid_argument(const char* file, int line, const void* caller = nullptr) noexcept
        : logic_error(file, line, zemt__ERR_ZEMT_BAD_ARGUMENT(), caller) {}
    ZEMT_DECLARE_EXCEPTION(invalid_argument);
};

/// ERR_ZEMT_LENGTH.
class length_error : public logic_error {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(length_error, logic_error, zemt__ERR_ZEMT_LENGTH);
    ZEMT_DECLARE_EXCEPTION(length_error);
};

/// ERR_ZEMT_OUTOFRANGE.
class out_of_range : public logic_error {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(out_of_range, logic_error, zemt__ERR_ZEMT_OUTOFRANGE);
    out_of_range(const char* file, int line, std::true_type /*tag*/) noexcept
        : logic_error(file, line, zemt__ERR_ZEMT_OUTOFRANGE()) {}
    out_of_range(const char* file, int line, const char* text, std::true_type /*tag*/) noexcept
        : out_of_range(file, line, text) {}

    /// A template, so that a literal 0 is never taken for a null text.
    template <std::integral Index, std::integral Begin, std::integral End>
    out_of_range(const char* file, int line, Index index, Begin first, End last,
                 const void* /*caller*/ = nullptr) noexcept
        : out_of_range(file, line, std::true_type()) {
        init_(static_cast<std::int64_t>(index), static_cast<std::int64_t>(first), static_cast<std::int64_t>(last));
    }

    /// Adds the arguments IDX, BEG and END.
    void init_(std::int64_t index, std::int64_t first, std::int64_t last) noexcept;

    ZEMT_DECLARE_EXCEPTION(out_of_range);
};

/// ERR_ZEMT_INVALID_TYPE.
class wrong_enum_type : public logic_error {
public:
    wrong_enum_type() noexcept = default;
    wrong_enum_type(const char* file, int line, int value, const char* description) noexcept;
    ZEMT_DECLARE_EXCEPTION(wrong_enum_type);
};

// ---- Run-time errors

/// ERR_ZEMT_RUNTIME.
class runtime_error : public exception {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(runtime_error, exception, zemt__ERR_ZEMT_RUNTIME);
    ZEMT_DECLARE_EXCEPTION(runtime_error);
};

/// ERR_ZEMT_RANGE.
class range_error : public runtime_error {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(range_error, runtime_error, zemt__ERR_ZEMT_RANGE);
    range_error(const char* file, int line, const void* caller = nullptr) noexcept
        : runtime_error(file, line, zemt__ERR_ZEMT_RANGE(), caller) {}
    ZEMT_DECLARE_EXCEPTION(range_error);
};

/// ERR_ZEMT_INT_OVERFLOW.
class overflow_error : public runtime_error {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(overflow_error, runtime_error, zemt__ERR_ZEMT_INT_OVERFLOW);
    overflow_error(const char* file, int line, const void* caller = nullptr) noexcept
        : runtime_error(file, line, zemt__ERR_ZEMT_INT_OVERFLOW(), caller) {}
    ZEMT_DECLARE_EXCEPTION(overflow_error);
};

/// ERR_ZEMT_UNDERFLOW.
class underflow_error : public runtime_error {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(underflow_error, runtime_error, zemt__ERR_ZEMT_UNDERFLOW);
    ZEMT_DECLARE_EXCEPTION(underflow_error);
};

/// ERR_ZEMT_NULL_POINTER.
class null_pointer : public runtime_error {
public:
    ZEMT_EXCEPTION_CONSTRUCTORS(null_pointer, runtime_error, zemt__ERR_ZEMT_NULL_POINTER);
    null_pointer(const char* file, int line, const void* caller = nullptr) noexcept
        : runtime_error(file, line, zemt__ERR_ZEMT_NULL_POINTER(), caller) {}
    ZEMT_DECLARE_EXCEPTION(null_pointer);
};

/// ERR_ZEMT_TIME_OVERFLOW.
class time_overflow_error : public overflow_error {
public:
    time_overflow_error() noexcept = default;
    time_overflow_error(const char* file, int line, const char* text, std::int64_t value) noexcept;
    ZEMT_DECLARE_EXCEPTION(time_overflow_error);
};

/// ERR_ZEMT_TIME_CONVERSION.
class time_conversion_error : public runtime_error {
public:
    time_conversion_error() noexcept = default;
    time_conversion_error(const char* file, int line, const char* text, std::int64_t value) noexcept;
    time_conversion_error(const char* file, int line, unsigned int second, unsigned int minute, unsigned int hour,
                          unsigned int day, unsigned int month, unsigned int year) noexcept;
    ZEMT_DECLARE_EXCEPTION(time_conversion_error);
};

/// ERR_ZEMT_INVALID_SYMBOL.
class invalid_unicode_symbol : public runtime_error {
public:
    invalid_unicode_symbol() noexcept = default;
    invalid_unicode_symbol(const char* file, int line) noexcept;
    ZEMT_DECLARE_EXCEPTION(invalid_unicode_symbol);
};

/// The number of ERR_ZEMT_INVALID_SYMBOL, for a character that cannot stand in the text of a GUID.
class invalid_guid_symbol : public runtime_error {
public:
    invalid_guid_symbol() noexcept = default;
    invalid_guid_symbol(int line, char symbol) noexcept;
    ZEMT_DECLARE_EXCEPTION(invalid_guid_symbol);
};

namespace regex_constants {

enum error_type : std::int32_t {
    error_collate,
    error_ctype,
    error_escape,
    error_backref,
    error_brack,
    error_paren,
    error_brace,
    error_badbrace,
    error_range,
    error_space,
    error_badrepeat,
    error_complexity,
    error_stack,
    error_parse,
    error_syntax,
};

}  // namespace regex_constants

/// ERR_ZEMT_REGEXP.
class regex_error : public runtime_error {
public:
    regex_error() noexcept = default;
    /// A null text stands for the standard text of the type.
    regex_error(const char* file, int line, regex_constants::error_type type, const char* text) noexcept;
    ZEMT_DECLARE_EXCEPTION(regex_error);

    regex_constants::error_type code() const noexcept { return type_; }

    [[noreturn]] static void doThrow(const char* file, int line, regex_constants::error_type type, const char* text);
    /// Throws a plain `exception` with ERR_ZEMT_ABORT_FLAG_SET.
    [[noreturn]] static void doThrowUserInterrupt(const char* file, int line);

private:
    regex_constants::error_type type_ = regex_constants::error_syntax;
};

// ---- Streams, and misuse of pointers, strings and iterators

/// ERR_ZEMT_STREAM_FAILURE.
class ios_base::failure : public exception {
public:
    failure() noexcept : exception(nullptr) {}
    failure(const char* file, int line) noexcept;
    failure(const char* file, int line, const char* text) noexcept;
    ZEMT_DECLARE_EXCEPTION(failure);
};

/// ERR_ZEMT_BAD_WEAK_PTR.
class bad_weak_ptr : public exception {
public:
    bad_weak_ptr() noexcept : exception(nullptr) {}
    bad_weak_ptr(const char* file, int line) noexcept;
    ZEMT_DECLARE_EXCEPTION(bad_weak_ptr);
};

/// ERR_ZEMT_RVALUE_CAST: the attempt to change the read-only string `text`.
class rvalue_error : public exception {
public:
    rvalue_error() noexcept : exception(nullptr) {}
    rvalue_error(const char* file, int line, const char* text) noexcept;
    ZEMT_DECLARE_EXCEPTION(rvalue_error);
};

/// ERR_ZEMT_ITER_INVALID.
class invalid_iterator_error : public exception {
public:
    invalid_iterator_error() noexcept : exception(nullptr) {}
    invalid_iterator_error(const char* file, int line) noexcept;
    ZEMT_DECLARE_EXCEPTION(invalid_iterator_error);
};

/// ERR_ZEMT_ITER_MISMATCH.
class incomparable_iterators : public exception {
public:
    incomparable_iterators() noexcept : exception(nullptr) {}
    incomparable_iterators(const char* file, int line, const char* containerClass) noexcept;
    ZEMT_DECLARE_EXCEPTION(incomparable_iterators);
};

// ---- Errors that a handler for the standard class of the same name catches too

namespace impl {

/// An exception that is also the run time's class `Standard`, with one `what` for both.
template <class Standard>
class twin_exception : public zemtc::exception, public Standard {
public:
    twin_exception() noexcept : zemtc::exception(nullptr) {}
    /// Shares the messages of `error`.
    twin_exception(const zemtc::exception& error, const Standard& /*original*/) noexcept : zemtc::exception(error) {}

    using zemtc::exception::what;
    const char* what() const noexcept override { return zemtc::exception::what(); }

protected:
    twin_exception(allocator& owner, const char* file, int line, const error_code& code, const char* reason) noexcept
        : zemtc::exception(owner, file, line, code) {
        define_argument("REASON", reason);
    }
};

}  // namespace impl

/// ERR_ZEMT_NOMEMORY. The messages never come from the allocator that failed. Unless `quiet`, a new error is reported
/// to the out-of-memory hook.
class bad_alloc : public impl::twin_exception<std::bad_alloc> {
public:
    using twin_exception::twin_exception;
    bad_alloc() noexcept = default;
    bad_alloc(const char* file, int line, const char* reason, bool quiet);
    bad_alloc(const char* file, int line, bool quiet = false) : bad_alloc(file, line, "", quiet) {}
    bad_alloc(const char* file, int line, const void* /*caller*/) : bad_alloc(file, line, "", false) {}
    /// A reason needs `quiet` beside it; alone it would be taken for a caller address and lost.
    template <std::size_t N>
    bad_alloc(const char* file, int line, const char (&reason)[N]) = delete;
    bad_alloc(const char* file, int line, const std::bad_alloc& original)
        : bad_alloc(file, line, original.what(), false) {}
    ZEMT_DECLARE_EXCEPTION(bad_alloc);
};

class bad_numa_alloc : public bad_alloc {
public:
    ZEMT_DECLARE_EXCEPTION(bad_numa_alloc);
};

/// ERR_ZEMT_BAD_CAST.
class bad_cast : public impl::twin_exception<std::bad_cast> {
public:
    using twin_exception::twin_exception;
    bad_cast() noexcept = default;
    bad_cast(const char* file, int line, const void* caller = nullptr) noexcept;
    bad_cast(const char* file, int line, const std::bad_cast& original) noexcept;
    ZEMT_DECLARE_EXCEPTION(bad_cast);
};

/// ERR_ZEMT_BAD_TYPEID.
class bad_typeid : public impl::twin_exception<std::bad_typeid> {
public:
    using twin_exception::twin_exception;
    bad_typeid() noexcept = default;
    bad_typeid(const char* file, int line, const void* caller = nullptr) noexcept;
    bad_typeid(const char* file, int line, const std::bad_typeid& original) noexcept;
    ZEMT_DECLARE_EXCEPTION(bad_typeid);
};

/// ERR_ZEMT_BAD_EXCEPTION.
class bad_exception : public impl::twin_exception<std::bad_exception> {
public:
    using twin_exception::twin_exception;
    bad_exception() noexcept = default;
    bad_exception(const char* file, int line, const void* caller = nullptr) noexcept;
    bad_exception(const char* file, int line, const std::bad_exception& original) noexcept;
    ZEMT_DECLARE_EXCEPTION(bad_exception);
};

}  // namespace zemtc
