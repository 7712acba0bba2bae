#pragma once

#include <sqlite3.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "Interfaces/node/dqapi/dqapi.h"
#include "embedded/connect_text.hpp"
#include "embedded/entry_names.hpp"
#include "embedded/error.hpp"

namespace embedded {

class Session;
class Tokens;
struct Program;

/// SQL functions and procedures through which tests watch and disturb the library. They exist only in sessions that
/// are opened while the environment variable DQAPI_TEST_AIDS is 1: a user's SQL can neither inject failures nor read a
/// password.
///
///     sleep_ms(n)                   waits, returns n; a cancel or the time-out ends the wait
///     session_number()              differs for every opened session; `vexel_make_connection` takes it
///     print_line(text)              raises the message callback, returns the text
///     raise_warning(code, text)     raises the warning callback, returns the text
///     property_log()                the connect properties as received: a JSON array of [key, value]
///     call_count(entry_point)       the calls of that exported function in this process
///     heap_bytes()                  what this process has allocated and not freed
///     fail_next(entry_point, code, text)
///                                   its next call on this session fails so, without doing its work, unless it is a
///                                   call with the statement that ran this; a NULL text gives a failure without text
///     CALL copy_text(?, ?)          copies its input to its output, as VARCHAR(5000)
///     CALL copy_clob(?, ?)          the same as CLOB
///
/// The static functions and `throwPlannedFailure` may be called by any thread; the others need the session's mutex.
class TestAids {
public:
    /// Whether the environment asks for the aids now.
    static bool requested();

    /// Counting makes all threads share memory, so it begins only when the aids are first asked for.
    static void startCountingIfRequested();

    static void countCall(Entry entry) {
        if (counting_.load(std::memory_order_relaxed)) {
            calls_[entry.index].fetch_add(1, std::memory_order_relaxed);
        }
    }

    /// The open session whose `session_number()` is `number`, or null.
    static std::shared_ptr<Session> findSession(std::int64_t number);

    void install(Session& session, sqlite3* database, std::int64_t number, const std::vector<Property>& properties);
    void uninstall();

    /// The program of a call of one of the procedures; nothing for any other text.
    std::optional<Program> compileCall(const Tokens& tokens) const;

    /// Throws the failure that `fail_next` has planned for this call, once. `statement` may be null.
    void throwPlannedFailure(Entry entry, const dqapi_stmt* statement) {
        if (anyPlanned_.load(std::memory_order_relaxed)) {
            throwIfPlanned(entry, statement);
        }
    }

    /// To be told when a statement is freed, since the next one may get its address.
    void forget(const dqapi_stmt* statement);

private:
    struct PlannedFailure {
        std::size_t entry;
        const dqapi_stmt* planner;
        Error error;
    };

    class Functions;

    void throwIfPlanned(Entry entry, const dqapi_stmt* statement);

    static inline constinit std::atomic<bool> counting_ = false;
    static inline constinit std::array<std::atomic<std::int64_t>, EntryCount> calls_{};

    Session* session_ = nullptr;  ///< Null unless installed.
    std::int64_t number_ = 0;
    std::string propertyLog_;

    std::mutex plannedMutex_;
    std::vector<PlannedFailure> planned_;
    std::atomic<bool> anyPlanned_ = false;
};

}  // namespace embedded
