#include "zemt/import.hpp"

#include <atomic>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <exception>

#include "zemt/exception.hpp"
#include "zemt/impl/import_local.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/iostream.hpp"

namespace zemtc_extern {
namespace {

constinit zemtc::impl::never_destroyed<ZemtCrashHandlers> builtInHandlers;
constinit std::atomic<ZemtCrashHandlers*> handlers{&builtInHandlers.value};
constinit std::atomic<standard_prefix_callback> p_standard_prefix{nullptr};

const zemtc::impl::MakeSubdirs& ownSubdirs() noexcept {
    static const zemtc::impl::MakeSubdirs subdirs = zemtc::impl::findMakeSubdirs(__FILE__);
    return subdirs;
}

/// Lets a hook have its last word, and ends the process whether it returns or throws.
[[noreturn]] void stop(void (unhandled::*hook)(const char*, int, const char*), const char* file, int line,
                       const char* message) noexcept {
    try {
        (import::get_unhandled_callback()->*hook)(file, line, message);
    } catch (...) {
        std::abort();
    }
    std::abort();
}

}  // namespace

void ZemtCrashHandlers::abort(const char* file, int line, const char* message) {
    zemtc::ostream& stream = zemtc::getStandardError();
    stream << "ABORT[" << file << ":" << line << "]: " << message << zemtc::endl;
    stream.flush();
    std::abort();
}

unhandled* import::get_unhandled_callback() noexcept {
    return handlers.load();
}

zemtc::allocator* import::get_out_of_memory_allocator() noexcept {
    return &getZemtMallocAllocator();
}

void import::unhandled_exception(const zemtc::exception& error) {
    unhandled& hooks = *get_unhandled_callback();
    if (hooks.is_test_handler()) {
        hooks.unhandled_exception(error);
        return;
    }
    try {
        hooks.unhandled_exception(error);
    } catch (...) {
        // The stop reports the first error, not the failure of the hook.
    }
    abort(error.file(), error.line(), error.what(), error.error_no());
}

void import::out_of_memory_exception(const zemtc::exception& error) {
    handlers.load()->out_of_memory_exception(error);
}

void import::forgotten_exception(const zemtc::exception& error) {
    handlers.load()->forgotten_exception(error);
}

void import::caught_exception(const zemtc::exception& error) {
    handlers.load()->caught_exception(error);
}

void import::abort(const char* file, int line, const char* message) noexcept {
    stop(&unhandled::abort, file, line, message);
}

void import::abort(const char* file, int line, const char* message, std::int64_t value) noexcept {
    char text[256 + sizeof ": 0x" + 16];
    std::snprintf(text, sizeof text, "%.256s: 0x%" PRIx64, message != nullptr ? message : "UNKNOWN ERROR",
                  static_cast<std::uint64_t>(value));
    abort(file, line, text);
}

void import::halt(const char* file, int line, const char* message) noexcept {
    stop(&unhandled::halt, file, line, message);
}

const char* import::stdFileName(const char* name) noexcept {
    return zemtc::impl::shortenFileName(name, ownSubdirs());
}

standard_prefix_callback import::set_standard_prefix(standard_prefix_callback callback) noexcept {
    return p_standard_prefix.exchange(callback);
}

void getMakeSubdirs(const char*& buildBegin, const char*& buildEnd, const char*& sourceBegin,
                    const char*& sourceEnd) noexcept {
    const auto& [build, source] = ownSubdirs();
    buildBegin = build.data();
    buildEnd = build.data() + build.size();
    sourceBegin = source.data();
    sourceEnd = source.data() + source.size();
}

}  // namespace zemtc_extern

namespace zemtc {
namespace {

using zemtc_extern::import;

bool isSeparator(char c) noexcept {
    return c == '/' || c == '\\';
}

/// Takes the last component, and the separator before it, off `path`.
std::string_view popComponent(std::string_view& path) noexcept {
    const std::size_t separator = path.find_last_of("/\\");
    const std::string_view component = path.substr(separator + 1);
    path = path.substr(0, separator != std::string_view::npos ? separator : 0);
    return component;
}

/// Never null, which the saved state of a scope keeps for "nothing was unwinding".
const exception* registeredHead() noexcept {
    const exception* head = exception::get_first_registered();
    return head != nullptr ? head : zemtc_extern::unhandled::no_list();
}

}  // namespace

impl::MakeSubdirs impl::findMakeSubdirs(std::string_view ownPath) noexcept {
    const std::size_t directory = ownPath.find("zemt/base/impl");
    if (directory != std::string_view::npos && directory > 0 && isSeparator(ownPath[directory - 1])) {
        std::string_view path = ownPath.substr(0, directory - 1);
        const std::string_view source = popComponent(path);
        const std::string_view build = popComponent(path);
        if (!build.empty()) {
            return {build, source};
        }
    }
    return {"sys", "src"};
}

const char* impl::shortenFileName(const char* name, MakeSubdirs subdirs) noexcept {
    if (name == nullptr) {
        return nullptr;
    }
    const char* shortened = name;
    std::string_view rest = name;
    for (std::size_t found = 0; (found = rest.find(subdirs.build)) != std::string_view::npos;) {
        rest.remove_prefix(found + subdirs.build.size());
        if (rest.empty() || !isSeparator(rest.front())) {
            continue;  // only the beginning of a longer name, which stays whole
        }
        rest.remove_prefix(1);
        if (rest.size() <= subdirs.source.size()) {
            break;
        }
        if (rest.starts_with(subdirs.source) && isSeparator(rest[subdirs.source.size()])) {
            return rest.data() + subdirs.source.size() + 1;
        }
        shortened = rest.data();
    }
    return shortened;
}

zemtc_extern::ZemtCrashHandlers& impl::exchangeCrashHandlers(zemtc_extern::ZemtCrashHandlers& handlers) noexcept {
    return *zemtc_extern::handlers.exchange(&handlers);
}

const char* getStandardPrefix(char* buffer, std::size_t size) {
    const zemtc_extern::standard_prefix_callback callback = zemtc_extern::p_standard_prefix;
    return callback != nullptr ? callback(buffer, size) : nullptr;
}

bool uncaught_exception() noexcept {
    return std::uncaught_exceptions() > 0;
}

void uncaught_exception_check(bool force) {
    const bool unwinding = uncaught_exception();
    if (!unwinding && !force) {
        return;
    }
    if (const exception* head = exception::get_first_registered()) {
        import::unhandled_exception(*head);
    } else if (unwinding) {
        import::unhandled_exception(exception("zemt/impl/exception", 50, zemt__ERR_ZEMT_UNHANDLED_EXC()));
    }
}

void exception_scope_helper<true>::save_state() noexcept {
    state_ = uncaught_exception() ? registeredHead() : nullptr;
}

bool exception_scope_helper<true>::is_new_exception_pending() const noexcept {
    return uncaught_exception() && registeredHead() != state_;
}

}  // namespace zemtc
