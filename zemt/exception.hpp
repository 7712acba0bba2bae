// The base of every error object, and how errors are thrown:
//
//     raise<runtime_error>(Component__ERR_NAME(), msgarg_text("path", path), cause);  // zemt/raise.hpp
//
// A `zemtc::exception` is no `std::exception`: a handler at a border of the library needs to catch both.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "zemt/error_code.hpp"
#include "zemt/error_codes.hpp"
#include "zemt/iosfwd.hpp"
#include "zemt/memory.hpp"
#include "zemt/message.hpp"
#include "zemt/message_argument.hpp"
#include "zemt/string_fwd.hpp"

namespace zemtc {

class exception_data;

/// What an exception could not store, by `exception_node::status`.
inline constexpr const char* EXP_BAD_ALLOC_MSG[] = {
    "Bad allocation in exception object",
    "Bad allocation in exception parameter",
    "Bad allocation in exception callback trace",
    "Bad allocation in exception message",
};

/// One message of an exception. Its template follows the object in the same block.
class exception_node : non_copyable {
public:
    enum status_code : std::uint32_t { complete = 0, parameter_lost = 1, callback_trace_lost = 2, message_lost = 3 };

    const exception_node* next() const noexcept { return next_; }
    const char* file() const noexcept { return file_; }
    int line() const noexcept { return line_; }
    int error_no() const noexcept { return number_; }
    /// A message that is not complete takes no more parameters and no successor.
    status_code status() const noexcept { return status_; }
    const message_node& message() const noexcept { return message_; }

    /// The plain message with its parameters filled in; see `message_node::expand` for the answer.
    std::size_t expand(char* buffer, std::size_t size) const noexcept { return message_.expand(buffer, size); }
    void expand(ostream& stream) const { message_.expand(stream); }

private:
    friend class exception;
    friend class exception_data;

    exception_node(const char* file, int line, int number, const char* text, std::size_t length) noexcept;

    exception_node* next_ = nullptr;
    const char* file_;
    int line_;
    int number_;
    status_code status_ = complete;
    message_node message_;  ///< Must stay last.
};

/// An error: one or more messages, and a chain of further exceptions that caused it.
///
/// Copies share their messages and may live on different threads, but one thread at a time adds to them or prints
/// them. Building an exception never fails: without memory it keeps only file, line and number. File names are kept
/// as pointers. An exception that nobody looked at (it is not "processed") is reported to the hooks when it goes.
class exception {
public:
    using print_callback = void (*)(const exception& error, ostream& stream);
    /// Rebuilds an empty exception from its record, whose type word has been read already.
    using creator_function = auto_ptr<exception> (*)(istream& stream, allocator& owner);

    /// A caller address that asks for no stack trace. Like every caller address it is ignored.
    static const void* const CALLER_SUPPRESS_STACK_TRACE;

    /// `message` is a template (see zemt/message.hpp); it is copied.
    exception(const char* file, int line, int errorNumber, const char* message, const void* caller = nullptr) noexcept;
    exception(const char* file, int line, const error_code& code, const void* caller = nullptr) noexcept;
    exception(allocator& owner, const char* file, int line, const error_code& code) noexcept;
    /// Shares `data`; null gives the empty exception.
    explicit exception(exception_data* data) noexcept;
    /// As the empty exception, but with a null file.
    exception() noexcept = default;

    /// Takes the registration on the thread away from `other`.
    exception(const exception& other) noexcept;
    /// The error that is overwritten counts as processed.
    exception& operator=(const exception& other) noexcept;
    virtual ~exception();

    /// The template of the first message, not expanded.
    virtual const char* what() const noexcept;
    /// Throws a copy of this object as its own class. Callers use `tThrow`.
    virtual void do_throw();
    /// Writes the record from which the class's creator rebuilds an empty object.
    virtual void store_type(ostream& stream) const;

    /// The whole chain in the short format: a line "exception NUMBER: MESSAGE" for each message.
    string what(allocator& owner) const;
    /// Calls the print callback when there is one, else `print_default`.
    void print(ostream& stream) const;
    /// The whole chain in the long format, with the position in the chain, file and line.
    void print_default(ostream& stream) const;
    void set_print_callback(print_callback callback) noexcept { printCallback_ = callback; }

    // Of the first message.
    int error_no() const noexcept;
    const char* file() const noexcept;
    int line() const noexcept;
    bool is_identified_by(const error_code& code) const noexcept { return error_no() == code.value(); }

    /// The first message, null when there is none; the others follow through `exception_node::next`.
    const exception_node* begin() const noexcept;
    static const exception_node* end() noexcept { return nullptr; }
    /// The next exception of the chain; an empty one, whose `begin` is null, at the end.
    exception get_next() const noexcept;
    /// The value of an argument of the first message of this exception or of a cause; "" when there is none.
    const char* get_msgarg_by_name(const char* name) const noexcept;

    /// Adds a message, to which later arguments belong.
    void append_message(const char* file, int line, int errorNumber, const char* text) noexcept;
    /// Adds an argument to the last message; nothing when name or value is null.
    void define_argument(const char* name, const char* value, bool replace = false) noexcept;
    /// Puts `other` at the end of the chain, unless it is in a chain already or that would close a ring.
    void append_exp(const exception& other) noexcept;

    void mark_processed() const noexcept;
    void ignore_on_purpose() const noexcept { mark_processed(); }
    bool is_processed() const noexcept;
    /// Reports the exception to the hook for caught exceptions and marks it processed.
    void dump() const;

    /// Exchanges everything but the registration.
    void swap_(exception& other) noexcept;
    /// Puts a plain `exception` with the same data into `holder`; the registration stays here.
    void copy(auto_object<exception>& holder) const noexcept;
    /// True when both share the same messages.
    bool operator==(const exception& other) const noexcept { return data_ != nullptr && data_ == other.data_; }

    // The thread's list of exceptions in flight. The hooks keep its head; the built-in ones keep no list.

    /// Registers and tells the hooks of a recent exception.
    void register_on_thread() const noexcept;
    /// False when the exception was registered already.
    bool register_on_thread_() const noexcept;
    /// True when the exception claimed a registration that the list does not hold; it is then unhandled.
    bool unregister_on_thread() const noexcept;
    /// The same answer, but leaves the consequence to the caller.
    bool unregister_on_thread_() const noexcept;
    exception* get_next_registered() const noexcept;
    static exception* get_first_registered() noexcept;

    /// Four bytes, most significant first.
    static void write_int(ostream& stream, unsigned int value);
    /// Answers 0, with failbit and eofbit set, when fewer than four bytes are left.
    static unsigned int read_int(istream& stream);
    static auto_ptr<exception> default_creator(istream& stream, allocator& owner);

    static allocator& default_allocator() noexcept { return allocator::global_allocator(); }

    /// The text of an exception without messages. All callers share one static buffer.
    static const char* getBadAllocMsg(int errorNumber, const char* file, int line) noexcept;

protected:
    /// What every `do_throw` does before it throws its copy.
    void prepare_throw() noexcept;

private:
    static constexpr std::uintptr_t not_registered = 1;

    void init_(allocator& owner, const char* message) noexcept;
    void share_(const exception& other) noexcept;
    void print_chain_(ostream& stream, bool longFormat) const;

    exception_data* data_ = nullptr;
    mutable std::uintptr_t registrationLink_ = not_registered;  ///< Else the next registered exception, or null.
    exception_node* current_ = nullptr;                         ///< Takes the arguments; null without data.
    const char* file_ = nullptr;
    int line_ = -1;
    int number_ = -2;
    print_callback printCallback_ = nullptr;
};

/// Calls `print`.
ostream& operator<<(ostream& stream, const exception& error);

/// An `exception` or a derived class, or a reference to one.
template <class T>
concept any_exception = std::is_base_of_v<exception, std::remove_cvref_t<T>>;

/// Adds an argument, a message or a cause (see zemt/message_argument.hpp). Takes temporaries and keeps their type.
template <any_exception Error, class Argument>
Error&& operator<<(Error&& error, const Argument& argument) {
    add_to_exception(error, argument);
    return static_cast<Error&&>(error);
}

namespace impl {

struct throw_check_base {
    [[noreturn]] static void throw_returned() noexcept;
};

/// A record is the type word (0xFACE0000 plus the type number), the fields of the class, and this end marker.
inline constexpr unsigned int record_end_marker = 0xFACADE01;
inline constexpr unsigned int record_type_word = 0xFACE0000;

/// Writes the record of a class without fields.
void write_exception_record(ostream& stream, unsigned short type);

/// Throws `runtime_error` with ERR_ZEMT_MEM_ERROR unless the end marker comes next.
void read_end_marker(istream& stream);

}  // namespace impl

/// Registers `error` on the thread and throws a copy of it, as its most derived class.
template <class T>
[[noreturn, gnu::always_inline]] inline void tThrow(const T& error) {
    error.register_on_thread();
    const_cast<T&>(error).do_throw();
    impl::throw_check_base::throw_returned();
}

/// For static initialisers. A second, different creator for the same type ends the process.
void register_exception_type(unsigned short type, exception::creator_function creator) noexcept;

/// Null when no creator is registered.
exception::creator_function exception_by_type(unsigned short type) noexcept;

}  // namespace zemtc

// A class derived from `zemtc::exception` with a type number of its own needs a default constructor and two lines:
//
//     class Timeout : public zemtc::runtime_error {        // in the header
//     public:
//         using runtime_error::runtime_error;
//         ZEMT_DECLARE_EXCEPTION(Timeout);
//     };
//     ZEMT_DEFINE_EXCEPTION(Timeout, 200);                 // in one source file
//
// A class without a type number needs only ZEMT_THROW_AS in its body.

/// Overrides `do_throw` to throw a copy of `Class`.
#define ZEMT_THROW_AS(Class)   \
    void do_throw() override { \
        this->prepare_throw(); \
        throw Class(*this);    \
    }                          \
    static_assert(true)

/// Declares `store_type`, `creator` and the registration, for a class that has its own `do_throw`.
#define ZEMT_DECLARE_EXCEPTION_RECORD(Class)                                                                   \
    void store_type(::zemtc::ostream& stream) const override;                                                  \
    static ::zemtc::auto_ptr<::zemtc::exception> creator(::zemtc::istream& stream, ::zemtc::allocator& owner); \
    struct type_registrator {                                                                                  \
        type_registrator() noexcept;                                                                           \
    };                                                                                                         \
    static const type_registrator registrator_

#define ZEMT_DECLARE_EXCEPTION(Class) \
    ZEMT_THROW_AS(Class);             \
    ZEMT_DECLARE_EXCEPTION_RECORD(Class)

/// Registers the creator at load time, for a class that defines `store_type` and `creator` itself.
#define ZEMT_REGISTER_EXCEPTION(Class, typeNumber)                     \
    Class::type_registrator::type_registrator() noexcept {             \
        ::zemtc::register_exception_type(typeNumber, &Class::creator); \
    }                                                                  \
    const Class::type_registrator Class::registrator_

/// Defines what ZEMT_DECLARE_EXCEPTION or ZEMT_DECLARE_EXCEPTION_RECORD declared.
#define ZEMT_DEFINE_EXCEPTION(Class, typeNumber)                                                                \
    void Class::store_type(::zemtc::ostream& stream) const {                                                    \
        ::zemtc::impl::write_exception_record(stream, typeNumber);                                              \
    }                                                                                                           \
    ::zemtc::auto_ptr<::zemtc::exception> Class::creator(::zemtc::istream& stream, ::zemtc::allocator& owner) { \
        ::zemtc::impl::read_end_marker(stream);                                                                 \
        return ::zemtc::make_auto<Class>(owner);                                                                \
    }                                                                                                           \
    ZEMT_REGISTER_EXCEPTION(Class, typeNumber)
