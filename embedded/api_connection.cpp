// The entry points of the library, of connections and of the error state.

#define DQAPI_IMPLEMENTATION
#include "Interfaces/node/dqapi/dqapi.h"
#include "embedded/api_call.hpp"
#include "embedded/environment.hpp"

using namespace embedded;

namespace {

constexpr std::uint32_t OldestApiVersion = 6;
constexpr std::uint32_t NewestApiVersion = 7;
constexpr std::int32_t StrictestIsolation = 3;

/// For the tests of a loader: DQAPI_REFUSE_INIT=n makes the first n calls of `vexel_init` fail.
bool initIsRefused() {
    static constinit std::atomic<long> calls = 0;
    const std::string setting = embedded::environmentValue("DQAPI_REFUSE_INIT");
    const long call = ++calls;
    return call <= std::strtol(setting.c_str(), nullptr, 10);
}

/// The error state that a null connection stands for: why `vexel_make_connection` failed last.
struct HandleError {
    std::mutex mutex;
    std::optional<Error> error;
};

/// Never destroyed: the program may end while a thread is still inside a call.
HandleError& handleError() {
    static HandleError& instance = *std::make_unique<HandleError>().release();
    return instance;
}

/// Returns `read(condition, text)`.
template <class Reader>
auto readError(Entry entry, dqapi_connection* connection, Reader read) {
    const auto readFrom = [&](auto& mutex, const std::optional<Error>& error) {
        const std::lock_guard lock(mutex);
        return error ? read(error->condition, error->text) : read(Condition{DQAPI_OK, "00000"}, "");
    };
    if (connection == nullptr) {
        TestAids::countCall(entry);
        return readFrom(handleError().mutex, handleError().error);
    }
    Session& session = *enter(entry, connection).session;
    return readFrom(session.mutex(), session.error());
}

/// Writes what fits, and a NUL.
void copyText(std::string_view text, char* buffer, std::size_t size) {
    if (buffer != nullptr && size > 0) {
        buffer[text.copy(buffer, size - 1)] = '\0';
    }
}

}  // namespace

int vexel_init(const char* /*application*/, uint32_t version, uint32_t* newest_version) {
    TestAids::startCountingIfRequested();
    TestAids::countCall(__func__);
    if (newest_version != nullptr) {
        *newest_version = NewestApiVersion;
    }
    return !initIsRefused() && version >= OldestApiVersion && version <= NewestApiVersion;
}

void vexel_fini() {
    TestAids::countCall(__func__);
}

void vexel_limit_lock_waits(int32_t milliseconds) {
    Session::limitLockWaits(std::chrono::milliseconds(milliseconds));
}

int vexel_client_version(char* buffer, size_t size) {
    TestAids::countCall(__func__);
    const int length = std::snprintf(buffer, buffer != nullptr ? size : 0, "embedded SQLite %s", sqlite3_libversion());
    return buffer != nullptr && static_cast<size_t>(length) < size;
}

dqapi_connection* vexel_new_connection() {
    TestAids::startCountingIfRequested();
    TestAids::countCall(__func__);
    try {
        return std::make_unique<dqapi_connection>(std::make_shared<Session>(), /*ownsSession=*/true).release();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

dqapi_connection* vexel_make_connection(int64_t native_handle) {
    TestAids::countCall(__func__);
    try {
        std::shared_ptr<Session> session = TestAids::findSession(native_handle);
        if (session == nullptr) {
            throw Error{UnknownSession,
                        "There is no open session with the native handle " + std::to_string(native_handle)};
        }
        session->testAids().throwPlannedFailure(__func__, nullptr);
        return std::make_unique<dqapi_connection>(std::move(session), /*ownsSession=*/false).release();
    } catch (...) {
        const std::lock_guard lock(handleError().mutex);
        handleError().error = currentError();
        return nullptr;
    }
}

void vexel_free_connection(dqapi_connection* connection) {
    const int emptied = perform(__func__, connection, [&](Session& session) {
        for (const dqapi_stmt& stmt : connection->statements) {
            session.testAids().forget(&stmt);
        }
        connection->statements.clear();
        connection->freedStatements.clear();
        if (connection->ownsSession && session.isOpen()) {
            session.close();
        }
    });
    // Only now, since the session's mutex may go with the handle.
    const std::unique_ptr<dqapi_connection> owner(emptied != 0 ? connection : nullptr);
}

int vexel_connect(dqapi_connection* connection, const char* text) {
    return perform(__func__, connection, [&](Session& session) {
        for (Property& property : parseConnectText(&required(text))) {
            session.addProperty(std::move(property));
        }
        session.open();
    });
}

int vexel_set_connect_property(dqapi_connection* connection, const char* key, const char* value) {
    return perform(__func__, connection, [&](Session& session) {
        session.addProperty({&required(key), &required(value)});
    });
}

int vexel_connect2(dqapi_connection* connection) {
    return perform(__func__, connection, [](Session& session) { session.open(); });
}

int vexel_disconnect(dqapi_connection* connection) {
    return perform(__func__, connection, [connection](Session& session) {
        connection->freedStatements.clear();
        session.close();
    });
}

int vexel_commit(dqapi_connection* connection) {
    return perform(__func__, connection, [](Session& session) { session.commit(); });
}

int vexel_rollback(dqapi_connection* connection) {
    return perform(__func__, connection, [connection](Session& session) {
        connection->freedStatements.clear();  // The session may go to another user, who mustn't see their texts.
        session.rollback();
    });
}

int vexel_set_autocommit(dqapi_connection* connection, dqapi_bool on) {
    return perform(__func__, connection, [on](Session& session) { session.setAutocommit(on != 0); });
}

// SQLite's transactions are serializable, which satisfies every level.
int vexel_set_transaction_isolation(dqapi_connection* connection, int32_t level) {
    return perform(__func__, connection, [level](Session& session) {
        session.requireOpen();
        if (level < 0 || level > StrictestIsolation) {
            throw Error{BadArgument, "There is no isolation level " + std::to_string(level)};
        }
    });
}

int vexel_cancel(dqapi_connection* connection) {
    Session& session = *enter(__func__, connection).session;
    try {
        session.testAids().throwPlannedFailure(__func__, nullptr);
    } catch (Error& error) {
        // While a call is running, the error state is that call's.
        if (const std::unique_lock lock(session.mutex(), std::try_to_lock); lock) {
            session.setError(std::move(error));
        }
        return 0;
    }
    session.cancel();
    return 1;
}

int vexel_register_warning_callback(dqapi_connection* connection, dqapi_callback callback, void* user) {
    return perform(__func__, connection, [&](Session&) { connection->warnings = {callback, user}; });
}

int vexel_register_message_callback(dqapi_connection* connection, dqapi_callback callback, void* user) {
    return perform(__func__, connection, [&](Session&) { connection->messages = {callback, user}; });
}

int32_t vexel_error(dqapi_connection* connection, char* buffer, size_t size) {
    return readError(__func__, connection, [&](Condition condition, std::string_view text) {
        copyText(text, buffer, size);
        return condition.code;
    });
}

size_t vexel_error_length(dqapi_connection* connection) {
    return readError(__func__, connection,
                     [](Condition, std::string_view text) { return text.empty() ? 0 : text.size() + 1; });
}

size_t vexel_sqlstate(dqapi_connection* connection, char* buffer, size_t size) {
    return readError(__func__, connection, [&](Condition condition, std::string_view) {
        const std::string_view sqlstate = condition.sqlstate;
        copyText(sqlstate, buffer, size);
        return sqlstate.size() + 1;
    });
}
