// Error codes, their categories, and the macro that defines a component's codes.
#pragma once

#include <atomic>

#include "zemt/iosfwd.hpp"
#include "zemt/refcounted.hpp"

namespace zemtc {

class error_code;
class error_condition;

/// Gives error numbers their meaning. Categories are immutable process-wide objects, compared by address.
class error_category : public non_copyable {
public:
    virtual ~error_category() = default;
    virtual const char* name() const noexcept = 0;
    virtual error_condition default_error_condition(int value) const noexcept;
    virtual bool equivalent(int value, const error_condition& condition) const noexcept;
    virtual bool equivalent(const error_code& code, int value) const noexcept;
};

/// The category of every defined error code.
const error_category& generic_category() noexcept;
const error_category& iostream_category() noexcept;
const error_category& system_category() noexcept;

/// An error number of a category, without a text.
class error_condition {
public:
    error_condition() noexcept : error_condition(0, generic_category()) {}
    error_condition(int value, const error_category& category) noexcept : value_(value), category_(&category) {}

    void clear() noexcept { *this = error_condition(); }
    bool is_valid() const noexcept { return value_ != 0; }
    int value() const noexcept { return value_; }
    const error_category& category() const noexcept { return *category_; }

private:
    int value_;
    const error_category* category_;
};

/// An error number of a category, with a constant text.
class error_code {
public:
    /// The code ERR_ZEMT_NO_ERROR.
    error_code() noexcept;
    /// The text is the name of the category.
    error_code(int value, const error_category& category) noexcept : error_code(value, category.name(), category) {}

    void assign(int value, const error_category& category) noexcept { *this = error_code(value, category); }
    void clear() noexcept { *this = error_code(); }
    bool is_valid() const noexcept { return value_ != 0; }
    int value() const noexcept { return value_; }
    /// For a defined code, its message template.
    const char* text() const noexcept { return text_; }
    const error_category& category() const noexcept { return *category_; }
    error_condition default_error_condition() const noexcept { return category_->default_error_condition(value_); }

    /// The template of the code with this number; "Unknown" unless such a code has been used before.
    static const char* error_no_to_text(int number) noexcept;

protected:
    error_code(int value, const char* text, const error_category& category) noexcept
        : value_(value), text_(text), category_(&category) {}

private:
    int value_;
    const char* text_;
    const error_category* category_;
};

/// Writes the text, a colon and the value.
ostream& operator<<(ostream& stream, const error_code& code);

namespace impl {

/// The definition of an error code, made with ZEMT_DEFINE_ERROR. It registers itself and must never go away.
class ErrorCodeImpl : public error_code, non_copyable {
public:
    ErrorCodeImpl(int number, const char* messageTemplate, const char* symbolicName) noexcept;

    const char* name() const noexcept { return name_; }

    /// The list of definitions, newest first. It may be walked while other threads add to it.
    static const ErrorCodeImpl* first() noexcept { return first_.load(std::memory_order_acquire); }
    const ErrorCodeImpl* next() const noexcept { return next_; }

    /// Makes `definition` the head of the list; answers the previous head, which is now its successor.
    static const ErrorCodeImpl* register_error(ErrorCodeImpl& definition) noexcept;

private:
    static std::atomic<const ErrorCodeImpl*> first_;

    const char* name_;
    const ErrorCodeImpl* next_ = nullptr;
};

}  // namespace impl
}  // namespace zemtc

/// Defines the function `Component__ERR_NAME()`, which answers the code and registers it on its first call. A
/// component's table of codes is a header with one such row for each code (see zemt/error_codes.hpp).
///
/// In the template, `$name$` stands for the argument of that name and a backslash takes the next character literally.
#define ZEMT_DEFINE_ERROR(Component, ERR_NAME, number, messageTemplate)                     \
    inline const ::zemtc::impl::ErrorCodeImpl& Component##__##ERR_NAME() noexcept {         \
        static ::zemtc::impl::ErrorCodeImpl definition(number, messageTemplate, #ERR_NAME); \
        return definition;                                                                  \
    }
