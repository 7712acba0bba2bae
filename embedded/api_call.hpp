// The frames around the entry points. Each checks the handle, counts the call, and turns an exception into the
// session's error state and the result for a failure. They differ in how far they touch the session:
//
//     frame     mutex   error state after a success
//     perform   yes     cleared
//     count     yes     kept
//     inspect   no      kept
#pragma once

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <type_traits>

#include "embedded/handles.hpp"

namespace embedded {

/// Ends the process unless the handle is alive.
template <class Handle>
Handle& enter(Entry entry, Handle* handle) {
    if (handle == nullptr || !handle->mark.isIntact()) [[unlikely]] {
        std::fprintf(stderr, "%s: the handle is invalid or has been freed\n", entry.name);
        std::abort();
    }
    TestAids::countCall(entry);
    return *handle;
}

inline Caller callerOf(dqapi_connection& connection) {
    return {&connection, nullptr};
}

inline Caller callerOf(dqapi_stmt& stmt) {
    return {&stmt.connection, &stmt};
}

/// The exception that is being handled, as an error.
inline Error currentError() noexcept {
    try {
        throw;
    } catch (Error& error) {
        return std::move(error);
    } catch (const std::bad_alloc&) {
        return outOfMemory();
    } catch (...) {
        return {InternalFailure, "Internal error"};
    }
}

/// What a pointer argument points to.
template <class T>
T& required(T* argument) {
    if (argument == nullptr) {
        throw Error{BadArgument, "A required argument is null"};
    }
    return *argument;
}

/// Runs `work()`. One that returns nothing gives 1.
template <class Result, class Work>
Result attempt(Entry entry, const Caller& caller, Result failed, Work work) noexcept {
    Session& session = *caller.connection->session;
    try {
        session.testAids().throwPlannedFailure(entry, caller.statement);
        if constexpr (std::is_void_v<decltype(work())>) {
            work();
            return 1;
        } else {
            return work();
        }
    } catch (...) {
        const std::lock_guard lock(session.mutex());
        session.setError(currentError());
        return failed;
    }
}

/// Runs `work(session)` as one call of a connection, or of a statement that needn't be connected.
template <class Handle, class Work, class Result = int>
Result performOnSession(Entry entry, Handle* handle, Work work, Result failed = 0) {
    const Caller caller = callerOf(enter(entry, handle));
    Session& session = *caller.connection->session;
    const std::lock_guard lock(session.mutex());
    const Session::Call call(session, caller);
    const auto hasTransaction = [&] { return session.isOpen() && session.inTransaction(); };
    const bool hadTransaction = hasTransaction();
    return attempt(entry, caller, failed, [&] {
        try {
            return work(session);
        } catch (...) {
            if (!hadTransaction || hasTransaction()) {
                throw;
            }
            // After some failures, a cancelled write among them, SQLite gives up more than the statement.
            session.schemaVersion().change();
            Error error = currentError();
            error.text += "; the transaction was rolled back";
            if (std::string_view(error.condition.sqlstate) == "23000") {
                session.forgetWrites();  // The program has asked for it, by `OR ROLLBACK`.
            }
            throw std::move(error);
        }
    });
}

/// Runs `work(session)` as one call of a connection.
template <class Work, class Result = int>
Result perform(Entry entry, dqapi_connection* connection, Work work, Result failed = 0) {
    return performOnSession(entry, connection, work, failed);
}

/// Runs `work(statement)` as one call of a statement.
template <class Work>
int perform(Entry entry, dqapi_stmt* stmt, Work work, int failed = 0) {
    const auto whileConnected = [&](Session&) {
        stmt->statement.requireConnected();
        return work(stmt->statement);
    };
    return performOnSession(entry, stmt, whileConnected, failed);
}

/// Returns the number `work(statement)`.
template <class Work>
std::int32_t count(Entry entry, dqapi_stmt* stmt, Work work) {
    const Caller caller = callerOf(enter(entry, stmt));
    const std::lock_guard lock(stmt->session.mutex());
    return attempt(entry, caller, -1, [&] { return work(stmt->statement); });
}

/// Runs `work(parameters)` without waiting for the call that may be running beside it.
template <class Work>
int inspect(Entry entry, dqapi_stmt* stmt, Work work, int failed = 0) {
    return attempt(entry, callerOf(enter(entry, stmt)), failed,
                   [&] { return work(std::as_const(stmt->statement.parameters())); });
}

}  // namespace embedded
