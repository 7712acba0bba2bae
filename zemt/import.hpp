// The hooks through which the library reports exceptional events, its fatal stop, and the checks of critical scopes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zemtc {
class allocator;
class exception;
}  // namespace zemtc

namespace zemtc_extern {

/// Hooks for exceptions in flight and for fatal stops. They are called on the thread where the event happens.
class unhandled {
public:
    /// What `get_registered_exception` answers when the hooks keep no list.
    static zemtc::exception* no_list() noexcept {
        return reinterpret_cast<zemtc::exception*>(1);  // NOLINT(performance-no-int-to-ptr)
    }

    virtual void unhandled_exception(const zemtc::exception& error) = 0;
    /// True keeps an unhandled exception from ending the process.
    virtual bool is_test_handler() { return false; }
    virtual void add_recent_exception(const zemtc::exception& /*error*/) {}
    /// The exception is the new head of the thread's list.
    virtual void register_exception(const zemtc::exception& /*error*/) {}
    /// The exception was the last one in the thread's list.
    virtual void unregister_exception(const zemtc::exception& /*error*/) {}
    /// The head of the thread's list; null when the list is empty.
    virtual zemtc::exception* get_registered_exception() { return no_list(); }
    virtual void abort(const char* file, int line, const char* message) = 0;
    virtual void halt(const char* file, int line, const char* message) { abort(file, line, message); }
    virtual ~unhandled() = default;
};

class out_of_memory {
public:
    virtual void out_of_memory_exception(const zemtc::exception& error) = 0;
    virtual ~out_of_memory() = default;
};

class forgotten {
public:
    /// May read the exception, but must not keep it.
    virtual void forgotten_exception(const zemtc::exception& error) = 0;
    virtual ~forgotten() = default;
};

class caught {
public:
    virtual void caught_exception(const zemtc::exception& error) = 0;
    virtual ~caught() = default;
};

/// The built-in hooks. They do nothing but the fatal stop.
class ZemtCrashHandlers : public unhandled, public out_of_memory, public forgotten, public caught {
public:
    void unhandled_exception(const zemtc::exception& /*error*/) override {}
    /// Writes "ABORT[file:line]: message" to standard error and ends the process.
    void abort(const char* file, int line, const char* message) override;
    void out_of_memory_exception(const zemtc::exception& /*error*/) override {}
    void forgotten_exception(const zemtc::exception& /*error*/) override {}
    void caught_exception(const zemtc::exception& /*error*/) override {}
};

/// Answers the text that starts a console line; it may build it in the buffer.
using standard_prefix_callback = const char* (*)(char* buffer, std::size_t size);

/// The entry points of the hooks, and what an outside environment could supply.
class import {
public:
    static unhandled* get_unhandled_callback() noexcept;
    /// The allocator of the messages of `bad_alloc`.
    static zemtc::allocator* get_out_of_memory_allocator() noexcept;

    /// Tells the hook and ends the process, unless the hook is a test handler.
    static void unhandled_exception(const zemtc::exception& error);
    static void out_of_memory_exception(const zemtc::exception& error);
    static void forgotten_exception(const zemtc::exception& error);
    static void caught_exception(const zemtc::exception& error);

    [[noreturn]] static void abort(const char* file, int line, const char* message) noexcept;
    /// Shows at most 256 characters of the message, and the value in hexadecimal.
    [[noreturn]] static void abort(const char* file, int line, const char* message, std::int64_t value) noexcept;
    [[noreturn]] static void halt(const char* file, int line, const char* message) noexcept;

    /// The part of a source file's path below the source root, as a pointer into `name`; null for null.
    static const char* stdFileName(const char* name) noexcept;

    /// Answers the previous callback.
    static standard_prefix_callback set_standard_prefix(standard_prefix_callback callback) noexcept;
};

/// The outside environment. There is none.
inline import* get_import() noexcept {
    return nullptr;
}

/// The names of the source root and of the build directory above it, each as start and end.
void getMakeSubdirs(const char*& buildBegin, const char*& buildEnd, const char*& sourceBegin,
                    const char*& sourceEnd) noexcept;

}  // namespace zemtc_extern

namespace zemtc {

/// The text that starts a console line; null when no callback is installed.
const char* getStandardPrefix(char* buffer, std::size_t size);

/// The code address by which an outside environment would know the library.
inline const void* get_current_address() noexcept {
    return nullptr;
}

/// Whether an exception is unwinding the calling thread.
bool uncaught_exception() noexcept;

/// Treats an unwinding exception as unhandled; with `force` also one that is merely registered.
void uncaught_exception_check(bool force);

/// Watches a scope that no exception may leave: `save_state` at its start, `check_state` at its end. With `Enabled`
/// false it does nothing.
template <bool Enabled>
class exception_scope_helper {
public:
    void save_state() noexcept {}
    bool is_new_exception_pending() const noexcept { return false; }
    void check_state() const {}
};

template <>
class exception_scope_helper<true> {
public:
    void save_state() noexcept;
    /// Whether an exception is unwinding that was not when the state was saved.
    bool is_new_exception_pending() const noexcept;
    /// Ends the process when a new exception is pending.
    void check_state() const {
        if (is_new_exception_pending()) {
            uncaught_exception_check(true);
        }
    }

private:
    const exception* state_ = nullptr;  ///< Null unless an exception was unwinding; then the registered head.
};

}  // namespace zemtc
