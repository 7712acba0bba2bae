#include "zemt/import.hpp"

#include <gtest/gtest.h>

#include <string>

#include "testing/process_end.hpp"
#include "testing/recording_hooks.hpp"
#include "zemt/impl/import_local.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using zemtc_extern::import;

struct CriticalScope {
    CriticalScope() { helper.save_state(); }
    ~CriticalScope() { helper.check_state(); }
    exception_scope_helper<true> helper;
};

void leaveCriticalScopeByException() {
    try {
        const CriticalScope scope;
        tThrow(exception("f", 1, 5, "escapes"));
    } catch (const exception&) {
    }
}

TEST(FileNames, AreShortenedToThePathBelowTheSourceRoot) {
    const std::pair<const char*, const char*> cases[] = {
        {nullptr, nullptr},
        {"zemt/string", "zemt/string"},
        {"x/sys/src/zemt/impl/memory", "zemt/impl/memory"},
        {"x\\sys\\src\\file", "file"},
        {"x/sys/other/src/file", "other/src/file"},
        {"system/sys/src/file", "file"},
        {"x/sys/srcs/file", "srcs/file"},
        {"x/sys/src", "x/sys/src"},
        {"x/system.c", "x/system.c"},
        {"x/sys/other/system.c", "other/system.c"},
    };
    for (const auto& [name, expected] : cases) {
        EXPECT_STREQ(impl::shortenFileName(name, {"sys", "src"}), expected);
    }
}

TEST(FileNames, TheSourceRootComesFromTheLibrarysOwnPath) {
    const std::pair<const char*, const char*> cases[] = {
        {"/home/build/tree/zemt/base/impl/import.cpp", "build tree"},
        {"build\\tree\\zemt/base/impl/import.cpp", "build tree"},
        {"/tree/zemt/base/impl/import.cpp", "sys src"},
        {"zemt/base/impl/import.cpp", "sys src"},
        {"elsewhere.cpp", "sys src"},
    };
    for (const auto& [path, expected] : cases) {
        const auto [build, source] = impl::findMakeSubdirs(path);
        EXPECT_EQ(std::string(build) + " " + std::string(source), expected);
    }
}

TEST(FatalStop, WritesOneLineAndEndsTheProcess) {
    struct Returning : exception {
        void do_throw() override {}
    };
    struct ThrowingHooks : zemtc_extern::ZemtCrashHandlers {
        void unhandled_exception(const exception&) override { throw 1; }
    };
    register_exception_type(5, &logic_error::creator);  // the same creator again is accepted

    testing::expectProcessEnds({
        {"halt", "ABORT[f:1]: text\n", [] { import::halt("f", 1, "text"); }},
        {"value", "ABORT[f:1]: x: 0xff\n", [] { import::abort("f", 1, "x", 255); }},
        {"no message", "]: UNKNOWN ERROR: 0xffffffffffffffff\n", [] { import::abort("f", 1, nullptr, -1); }},
        {"long message", "]: " + std::string(256, 'x') + ": 0x0\n",
         [] { import::abort("f", 1, std::string(300, 'x').c_str(), 0); }},
        {"no file", "", [] { import::abort(nullptr, 1, "text"); }},
        {"unhandled, with a hook that throws", "ABORT[f:7]: text: 0x10\n",
         [] {
             ThrowingHooks hooks;
             impl::exchangeCrashHandlers(hooks);
             import::unhandled_exception(exception("f", 7, 16, "text"));
         }},
        {"critical scope",
         "ABORT[zemt/impl/exception:50]: Unknown unhandled exception in critical scope detected: 0xf4241\n",
         leaveCriticalScopeByException},
        {"throw returns", ":159]: Throwing an exception returned, aborting\n", [] { tThrow(Returning()); }},
        {"type taken", "error_registry:42]: Exception type is already registered: 0x5\n",
         [] { register_exception_type(5, &domain_error::creator); }},
        {"unexpected", "ABORT[zemt/impl/memory:454]: unexpected exception type thrown\n", unexpected_handler},
    });
}

TEST(CriticalScopes, MayRunDuringAnUnwindingThatBeganEarlier) {
    struct Cleanup {
        ~Cleanup() { const CriticalScope scope; }
    };
    EXPECT_THROW((Cleanup(), tThrow(exception("f", 1, 1, "text"))), exception);
    uncaught_exception_check(true);
}

TEST(CriticalScopes, ReportTheRegisteredExceptionWhenTheHooksKeepAList) {
    const testing::RecordingHooks hooks;
    leaveCriticalScopeByException();
    EXPECT_EQ(hooks.unhandledErrors, std::vector{5});
}

}  // namespace
}  // namespace zemtc
