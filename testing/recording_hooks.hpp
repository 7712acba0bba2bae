// Crash hooks that tell a test what the library reported.
#pragma once

#include <vector>

#include "zemt/exception.hpp"
#include "zemt/impl/import_local.hpp"

namespace testing {

/// Stands in for the built-in hooks while it lives. It keeps the list of registered exceptions, for one thread, and
/// notes the error number of everything reported; an unhandled exception does not end the process.
class RecordingHooks : public zemtc_extern::ZemtCrashHandlers {
public:
    RecordingHooks() : previous_(zemtc::impl::exchangeCrashHandlers(*this)) {}
    ~RecordingHooks() override { zemtc::impl::exchangeCrashHandlers(previous_); }

    std::vector<int> unhandledErrors;
    std::vector<int> recentErrors;
    std::vector<int> outOfMemoryErrors;
    std::vector<int> forgottenErrors;
    std::vector<int> caughtErrors;

private:
    using Error = zemtc::exception;

    bool is_test_handler() override { return true; }
    void unhandled_exception(const Error& error) override { unhandledErrors.push_back(error.error_no()); }
    void add_recent_exception(const Error& error) override { recentErrors.push_back(error.error_no()); }
    void out_of_memory_exception(const Error& error) override { outOfMemoryErrors.push_back(error.error_no()); }
    void forgotten_exception(const Error& error) override { forgottenErrors.push_back(Error(error).error_no()); }
    void caught_exception(const Error& error) override { caughtErrors.push_back(error.error_no()); }
    void register_exception(const Error& error) override { head_ = const_cast<Error*>(&error); }
    void unregister_exception(const Error&) override { head_ = nullptr; }
    Error* get_registered_exception() override { return head_; }

    ZemtCrashHandlers& previous_;
    Error* head_ = nullptr;
};

}  // namespace testing
