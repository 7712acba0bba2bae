// What every exported call on a connection or on one of its objects goes through:
//
//     lock -> trace options -> timing -> passport enter -> statement hash -> clear diagnostics
//          -> the operation, whose exceptions become errors
//          -> warning rule -> passport exit -> timing trace -> unlock
//
// A method states its rules, and the family says what all methods of its class share:
//
//     Corvane_Retcode Corvane_Connection::commit() {
//         return Frame(m_storage, this).run<OBSERVED | CLEARS | WARNS>([](Connection& c) { return c.commit(); });
//     }
//
// While nothing is traced or observed, the frame allocates nothing and reads no clock.
#pragma once

#include <optional>
#include <type_traits>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::api {

enum Rule : unsigned {
    PLAIN = 0,
    OBSERVED = 1,       ///< The passport's observer sees the call.
    REFRESHES = 2,      ///< Trace options that another process has changed are loaded first.
    CLEARS = 4,         ///< The item's diagnostics are cleared first.
    WARNS = 8,          ///< `modifyReturnCodeForWarningAPI` is applied to the result.
    KEEPS_HASH = 16,    ///< The trace filters aren't told the item's statement hash.
    NEEDS_NO_LOCK = 32  ///< The call goes on when the lock is not obtained.
};

/// Returns whether the list's current entry has a code.
inline bool hasCurrentEntry(const Error& list) noexcept {
    return list.recordCount() != 0 && list.getErrorCode() != 0;
}

/// With the warning API of `item`, turns CORVANE_OK into CORVANE_SUCCESS_WITH_INFO when it or `second` has a warning.
inline Corvane_Retcode modifyReturnCodeForWarningAPI(const ConnectionItem& item, Corvane_Retcode result,
                                                     const ConnectionItem* second = nullptr) noexcept {
    const bool warns = result == CORVANE_OK && item.diagnostics().warningAPIEnabled &&
                       (hasCurrentEntry(item.diagnostics().warnings) ||
                        (second != nullptr && hasCurrentEntry(second->diagnostics().warnings)));
    return warns ? CORVANE_SUCCESS_WITH_INFO : result;
}

/// Returns whether a trace filter of the connection looks at statement hashes.
inline bool filtersByStatementHash(const Connection& connection) noexcept {
    const Tracer* const tracer = connection.getTracer();
    return tracer != nullptr && tracer->isStatementHashFiltering();
}

/// Holds a connection's lock for a call, and writes the call's times when they are traced. When the system refuses the
/// lock, it is asked once more.
class ConnectionScope {
public:
    ConnectionScope(Connection& connection, const char* className, const char* method, bool refreshes) noexcept
        : m_connection(connection), m_isLocked(connection.lock() || connection.lock()) {
        if (refreshes && m_isLocked) {
            refreshTraceOptions();
        }
        if (m_isLocked && tracesTimes()) [[unlikely]] {
            startTiming(className, method);
        }
    }
    ConnectionScope(const ConnectionScope&) = delete;
    ConnectionScope& operator=(const ConnectionScope&) = delete;
    ~ConnectionScope() {
        if (m_timing) [[unlikely]] {
            traceTimes();
        }
        if (m_isLocked) {
            m_connection.unlock();
        }
    }

    bool isLocked() const noexcept { return m_isLocked; }

private:
    struct Timing {
        const char* className;
        const char* method;
        std::uint64_t start;
    };

    bool tracesTimes() const noexcept {
        const InterfacesCommon::TraceStreamer* const streamer = m_connection.getTraceStreamer();
        return streamer != nullptr && streamer->isEnabled(Channel::Type::Timing, CORVANE_TRACE_FATAL);
    }
    void refreshTraceOptions() noexcept;
    void startTiming(const char* className, const char* method) noexcept;
    void traceTimes() noexcept;

    Connection& m_connection;
    const bool m_isLocked;
    std::optional<Timing> m_timing;
};

/// What a call returns when it can't do its work. By default CORVANE_NOT_OK, null, false or 0.
template <class Result>
struct Failure {
    constexpr Failure() noexcept : Failure(empty()) {}
    constexpr Failure(Result always) noexcept : withoutObject(always), withoutLock(always) {}
    constexpr Failure(Result objectMissing, Result lockMissing) noexcept
        : withoutObject(objectMissing), withoutLock(lockMissing) {}

    static constexpr Result empty() noexcept {
        if constexpr (std::is_same_v<Result, Corvane_Retcode>) {
            return CORVANE_NOT_OK;
        } else {
            return Result{};
        }
    }

    Result withoutObject;  ///< Also after an exception.
    Result withoutLock;
};

/// Records the exception that is being handled as an error of `item`.
[[gnu::cold]] void recordCurrentException(ConnectionItem& item) noexcept;

/// One call. `Family` has
///
///     Item                       the internal class, a `ConnectionItem`
///     CLASS_NAME                 for the trace
///     ITEM_TYPE                  for the passport, if a call is OBSERVED
///     hashOf(Item&)              the hash of its statement, or null; unless every call KEEPS_HASH
template <class Family>
class BasicFrame {
public:
    using Item = typename Family::Item;

    /// `item` is null for a handle without an internal object. The method's name is that of the calling function.
    BasicFrame(Item* item, const void* handle, const char* method = __builtin_FUNCTION()) noexcept
        : m_item(item), m_handle(handle), m_method(method) {}
    /// For a handle that has its item in a storage.
    template <class Storage>
    requires requires(Storage storage) { storage.item; }
    BasicFrame(Storage* storage, const void* handle, const char* method = __builtin_FUNCTION()) noexcept
        : BasicFrame(storage != nullptr ? static_cast<Item*>(storage->item) : nullptr, handle, method) {}

    /// Returns what `operation(item)` returns.
    template <unsigned Rules, class Operation, class Result = std::invoke_result_t<Operation, Item&>>
    requires(!std::is_void_v<Result>) Result
        run(Operation&& operation, std::type_identity_t<Failure<Result>> failure = {})
    const noexcept {
        if (m_item == nullptr) [[unlikely]] {
            Error::rewindOutOfMemoryError();
            return failure.withoutObject;
        }
        Connection& connection = *m_item->getConnection();
        const ConnectionScope scope(connection, Family::CLASS_NAME, m_method, (Rules & REFRESHES) != 0);
        if constexpr ((Rules & OBSERVED) == 0) {
            return operate<Rules>(scope, operation, failure);
        } else {
            PassportHandler& passport = connection.getPassportHandler();
            if (passport.isObserving()) [[unlikely]] {
                passport.handleEnter(Family::ITEM_TYPE, m_handle, m_item, m_method);
            }
            const Corvane_Retcode result = operate<Rules>(scope, operation, failure);
            if (passport.isObserving()) [[unlikely]] {
                passport.handleExit(result);
            }
            return result;
        }
    }

    template <unsigned Rules, class Operation>
    requires std::is_void_v<std::invoke_result_t<Operation, Item&>>
    void run(Operation&& operation) const noexcept {
        run<Rules>([&operation](Item& item) {
            operation(item);
            return CORVANE_OK;
        });
    }

    /// For a method that isn't supported: returns `answer`, and without an internal object the usual failure.
    template <class Result>
    Result answer(Result result) const noexcept {
        return unlocked([result](Item& /*item*/) { return result; });
    }

    /// For a method without lock, trace and passport. `operation` must not throw.
    template <class Operation, class Result = std::invoke_result_t<Operation, Item&>>
    Result unlocked(Operation&& operation) const noexcept {
        if (m_item == nullptr) {
            Error::rewindOutOfMemoryError();
            return Failure<Result>::empty();
        }
        return operation(*m_item);
    }

    /// The same for a method that observers may call: it never reports anything.
    template <class Operation, class Result = std::invoke_result_t<Operation, Item&>>
    Result peek(Operation&& operation, std::type_identity_t<Result> withoutObject = {}) const noexcept {
        return m_item != nullptr ? operation(*m_item) : withoutObject;
    }

private:
    template <unsigned Rules, class Operation, class Result>
    Result operate(const ConnectionScope& scope, Operation& operation, const Failure<Result>& failure) const noexcept {
        try {
            if (!scope.isLocked() && (Rules & NEEDS_NO_LOCK) == 0) [[unlikely]] {
                m_item->error().setRuntimeError(*m_item, ErrorCode::ConnectionLockFailed);
                return failure.withoutLock;
            }
            if constexpr ((Rules & KEEPS_HASH) == 0) {
                if (Connection& connection = *m_item->getConnection(); filtersByStatementHash(connection))
                    [[unlikely]] {
                    connection.ownTracer().setCurrentStatementHash(Family::hashOf(*m_item));
                }
            }
            if constexpr ((Rules & CLEARS) != 0) {
                m_item->diagnostics().clear();
            }
            if constexpr ((Rules & WARNS) != 0) {
                return modifyReturnCodeForWarningAPI(*m_item, operation(*m_item));
            } else {
                return operation(*m_item);
            }
        } catch (...) {
            recordCurrentException(*m_item);
            return failure.withoutObject;
        }
    }

    Item* m_item;
    const void* m_handle;
    const char* m_method;
};

}  // namespace Corvane::api
