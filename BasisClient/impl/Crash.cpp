#include "BasisClient/Crash.hpp"

#include <array>
#include <cstdio>
#include <optional>
#include <utility>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Diagnose/CrashDumpCerr.hpp"
#include "BasisClient/Diagnose/PendingException.hpp"
#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/ErrorCodes.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/impl/ProcessEnd.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/iostream.hpp"

namespace BasisClient {
namespace {

/// Keeps the reports of threads that crash together apart.
constinit zemtc::impl::never_destroyed<SynchronizationClient::SystemMutex> s_crashMutex;

struct Crash {
    const char* file;
    int line;
    const zemtc::exception& error;
};

/// The crash that the thread is reporting, if any.
constinit thread_local const Crash* t_reporting = nullptr;

const char* orUnknown(const char* file) noexcept {
    return file != nullptr ? file : "?";
}

/// The first message of `error`, cut short. Follows no chain and allocates nothing.
std::array<char, 256> headline(const zemtc::exception& error) noexcept {
    std::array<char, 256> text{};
    if (const zemtc::exception_node* const message = error.begin()) {
        message->expand(text.data(), text.size());
    } else {
        std::snprintf(text.data(), text.size(), "%s", error.what());
    }
    return text;
}

/// All that is said when the report itself fails. Uses none of the machinery that may have caused that.
[[noreturn]] void abandonReport(const Crash& first, const Crash& second) noexcept {
    char line[1024];
    std::snprintf(line, sizeof line, "Crash at %.200s:%d (%s) while reporting the crash at %.200s:%d (%s)\n",
                  orUnknown(second.file), second.line, headline(second.error).data(), orUnknown(first.file), first.line,
                  headline(first.error).data());
    impl::writeLastWords(line);
    impl::killProcess();
}

/// Writes to one of the report's destinations. Its failure must not keep the others from theirs.
template <class Write>
void attempt(Write write) noexcept {
    try {
        write();
    } catch (...) {
        impl::writeLastWords("Writing a part of the crash report failed\n");
    }
}

/// The thread's registered exception that follows `exc`.
const zemtc::exception* nextRegistered(const zemtc::exception* exc) {
    DIAGNOSE_ASSERT(exc != exc->get_next_registered());
    return exc->get_next_registered();
}

bool isSame(const zemtc::exception* registered, const zemtc::exception& error) noexcept {
    return registered != nullptr && (registered == &error || *registered == error);
}

bool isRegistered(const zemtc::exception& error) {
    const zemtc::exception* registered = zemtc::exception::get_first_registered();
    while (registered != nullptr && !isSame(registered, error)) {
        registered = nextRegistered(registered);
    }
    return registered != nullptr;
}

}  // namespace

void crashMsg(zemtc::ostream& out, const char* file, int line, const char* text, const zemtc::exception& error) {
    const zemtc::exception* const first = zemtc::exception::get_first_registered();
    if (error.is_identified_by(zemt__ERR_ZEMT_UNHANDLED_EXC())) {
        out << "Crash at unknown position" << zemtc::endl;
        if (text != nullptr) {
            out << "Detail: " << text << zemtc::endl;
        }
    } else {
        out << "Crash at " << orUnknown(file) << ":" << line << zemtc::endl;
        out << "Reason:";
        if (text != nullptr) {
            out << " " << text;
        }
        out << zemtc::endl << error;
        for (const zemtc::exception* other = first; other != nullptr; other = nextRegistered(other)) {
            if (!isSame(other, error)) {
                out << "Possible root cause: " << zemtc::endl << *other;
            }
        }
    }

    if (zemtc::uncaught_exception() && !isSame(first, error)) {
        out << "Uncaught exception detected (possibly root cause):" << zemtc::endl;
        if (first != nullptr) {
            out << *first;
        } else {
            DiagnoseClient::PendingException::dumpPendingException(out, nullptr);
        }
    }
}

void crashImpl(const char* file, int line, const char* text, const zemtc::exception& error) noexcept {
    const Crash crash{file, line, error};
    if (const Crash* const first = std::exchange(t_reporting, &crash)) {
        abandonReport(*first, crash);
    }

    std::optional<zemtc::exception> registeredCopy;
    attempt([&] {
        using namespace DiagnoseClient;
        TraceStream trace(TRACE_BASIS, TraceLevel::Error, __FILE__, __LINE__);
        if (!isRegistered(error)) {
            registeredCopy.emplace(error).register_on_thread();
        }
        crashMsg(trace, file, line, text, error);
        trace.flush();
    });
    {
        const SynchronizationClient::LockedScope scope(s_crashMutex.value);
        attempt([&] {
            DiagnoseClient::CrashDumpCerr console;
            zemtc::ostream& out = console;
            out << zemtc::endl;
            crashMsg(out, file, line, text, error);
            out.flush();
        });
        attempt([] { zemtc::getStandardError() << "Crash callstack:" << zemtc::endl; });
        impl::printCallStack();
    }
    impl::killProcess();
}

void crashImpl(const char* file, int line, const zemtc::exception& error) noexcept {
    crashImpl(file, line, nullptr, error);
}

void crashImpl(const char* file, int line, const char* text, const zemtc::bad_alloc& error) noexcept {
    crashImpl(file, line, text, static_cast<const zemtc::exception&>(error));
}

void crashImpl(const char* file, int line, const zemtc::bad_alloc& error) noexcept {
    crashImpl(file, line, nullptr, error);
}

void crashImpl(const char* file, int line, const char* reason) noexcept {
    crashImpl(file, line,
              zemtc::exception(file, line, Basis__ERR_BASE_CRASH()) << zemtc::msgarg_text("reason", reason));
}

void crashImpl(const char* file, int line, const std::exception& error) noexcept {
    crashImpl(file, line, error.what());
}

void crashImpl(const char* file, int line, const char* detail, const std::exception& error) noexcept {
    crashImpl(file, line,
              zemtc::exception(file, line, Basis__ERR_BASE_CRASH_DETAIL())
                  << zemtc::msgarg_text("reason", error.what()) << zemtc::msgarg_text("detail", detail));
}

}  // namespace BasisClient
