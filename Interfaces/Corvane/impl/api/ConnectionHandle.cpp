// `Corvane_Connection`. Its handle always has an internal connection, though not always the same one.

#include "Interfaces/Corvane/impl/api/Frame.hpp"
#include "Interfaces/Corvane/impl/api/Storage.hpp"
#include "Interfaces/Corvane/impl/connection/ConnectionPoolManager.hpp"

namespace Corvane {
namespace {

using namespace api;
using Encoding = Corvane_StringEncodingType::Encoding;
using Storage = Corvane_ConnectionItemStorageForConnection;

struct Connections {
    using Item = Connection;
    static constexpr const char* CLASS_NAME = "Corvane_Connection";
    static constexpr auto ITEM_TYPE = Corvane_PassportEventData::ITEM_CONNECTION;
    static const char* hashOf(Connection& /*connection*/) noexcept { return nullptr; }
};
using Frame = BasicFrame<Connections>;

constexpr unsigned REQUEST = OBSERVED | CLEARS | WARNS;
constexpr unsigned SERVER_FACT = CLEARS | NEEDS_NO_LOCK;

Corvane_Retcode outOfMemory(Connection& connection) noexcept {
    connection.error().addMemoryAllocationFailed();
    return CORVANE_NOT_OK;
}

/// Calls `operation(connection)` without the connection's lock, from any thread. While the handle gets another
/// connection it returns `idle`, which is what that one would answer.
template <class Operation>
auto fromAnyThread(const Corvane_Connection& handle, std::invoke_result_t<Operation, Connection&> idle,
                   Operation operation) {
    Storage& storage = Storage::of(handle);
    if (storage.isLeaving) {
        return idle;
    }
    const std::shared_lock shared(storage.binding);
    return operation(storage.connection());
}

/// For `cancel` and `abort`, which must not touch the diagnostics of the call that they end.
template <class Operation>
Corvane_Retcode interrupt(const Corvane_Connection& handle, Operation operation) noexcept {
    try {
        return fromAnyThread(handle, CORVANE_NO_DATA_FOUND, operation);
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();
        return CORVANE_NOT_OK;
    }
}

template <class Operation>
std::size_t readTrace(const Corvane_Connection& handle, Operation operation) {
    return fromAnyThread(handle, 0,
                         [&](Connection& c) { return c.getTracer() != nullptr ? operation(*c.getTracer()) : 0; });
}

/// Returns a new connection to take the place of `pooled`, or null with the error.
Connection* successorOf(Connection& pooled) noexcept {
    try {
        if (Connection* const next = pooled.getEnvironment().getConnection()) {
            return next;
        }
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();
    }
    outOfMemory(pooled);
    return nullptr;
}

/// As before any connect, what the application says about itself holds for it. The session variables of an earlier
/// connect don't, and those of this one have precedence.
void passClientInfo(Connection& closed, Connection& next) noexcept {
    try {
        closed.clientInfo().requireAllEntries();
        for (const auto& [key, value] : closed.clientInfo()) {
            zemtc::string variable("sessionVariable:", next.getAllocator());
            variable.append(key.buffer());
            if (!closed.connectProperties().containsProperty(variable.c_str(), false) &&
                !next.connectProperties().containsProperty(variable.c_str(), false)) {
                next.clientInfo().setProperty(key.buffer(), value.isNull() ? nullptr : value.buffer(),
                                              static_cast<long long>(value.byteLength()), value.encoding());
            }
        }
    } catch (const zemtc::bad_alloc&) {
        next.clientInfo().setAllocationFailed();
    }
}

/// Ends the use of the handle's connection, and has `next` tell the application what was lost with that.
void exchange(Storage& storage, Connection& next, bool keepsAutoCommit) noexcept {
    Connection& previous = storage.rebind(next);
    if (keepsAutoCommit) {
        next.takeAutoCommitOf(previous);
    }
    if (previous.isClosed()) {
        passClientInfo(previous, next);
    }
    Environment& environment = previous.getEnvironment();
    const bool isPooled = previous.getPoolID() != 0;
    {
        const std::lock_guard lock(previous);
        guarded(previous, previous.error(),
                [&] { return previous.close(isPooled ? Close::FOR_SUCCESSOR : Close::IMPLICIT); });
        if (previous.writes().owesReport()) {
            next.writes().onTakenOver(previous.writes());
            previous.writes().onTold();  // the next borrower must not hear of it
            previous.writes().onGivenUp();
        }
    }
    isPooled ? environment.getPoolManager()->returnConnection(previous) : environment.releaseConnection(&previous);
}

/// Before an unpooled connect: no other user may log on to a connection that goes back to a pool.
bool leavePool(Storage& storage) noexcept {
    if (storage.connection().getPoolID() == 0) {
        return true;
    }
    storage.connection().diagnostics().clear();
    Connection* const next = successorOf(storage.connection());
    if (next != nullptr) {
        exchange(storage, *next, /*keepsAutoCommit=*/true);
    }
    return next != nullptr;
}

Corvane_Retcode connectPooled(Storage& storage, const ConnectRequest& request) noexcept {
    Connection& current = storage.connection();
    current.diagnostics().clear();
    try {
        const bool keepsAutoCommit = !request.properties.containsProperty("autocommit", false);
        const auto [connection, result] = current.getEnvironment().getPoolManager()->getConnection(&current, request);
        if (connection == nullptr) {
            return outOfMemory(current);
        }
        if (connection != &current) {
            exchange(storage, *connection, keepsAutoCommit);
        }
        return modifyReturnCodeForWarningAPI(*connection, result);
    } catch (...) {
        recordCurrentException(current);
        return CORVANE_NOT_OK;
    }
}

/// The three ways to close. A pooled connection leaves its handle first, and goes back to its pool last of all.
template <unsigned Rules>
Corvane_Retcode closeHandle(const Frame& frame, Storage& storage, const CloseSwitches& switches) noexcept {
    Connection* left = nullptr;
    const Corvane_Retcode result = frame.run<Rules>([&](Connection& connection) {
        if (connection.getPoolID() == 0) {
            return connection.close(switches);
        }
        Connection* const next = successorOf(connection);
        if (next == nullptr) {
            return CORVANE_NOT_OK;
        }
        left = &storage.rebind(*next);
        const Corvane_Retcode closed =
            guarded(connection, connection.error(), [&] { return connection.close(switches); });
        next->writes().onTakenOver(connection.writes());  // a commit that has failed goes on to fail
        next->error().assign(connection.error());
        next->diagnostics().warnings.assign(connection.diagnostics().warnings);
        return closed;
    });
    if (left != nullptr) {
        left->getEnvironment().getPoolManager()->returnConnection(*left);
    }
    return result;
}

}  // namespace

Corvane_Connection::Corvane_Connection(Corvane_ConnectionItemStorage* storage) : Corvane_ConnectionItem(storage) {}

// ---- Connect and close

Corvane_Retcode Corvane_Connection::connect(const char* server, long long serverLength, const char* database,
                                            long long databaseLength, const char* user, long long userLength,
                                            const char* password, long long passwordLength, Encoding encoding,
                                            const Corvane_ConnectProperties& properties) {
    // The map throws when memory runs out, where the handle's own getter would answer that pooling is off.
    bool isPooled = false;
    const Corvane_Retcode read = Frame(m_storage, this).unlocked([&](Connection& c) {
        return guarded(c, c.error(), [&] {
            isPooled = properties.m_map != nullptr && properties.m_map->getBooleanProperty("_corvane_pooling", false);
            return CORVANE_OK;
        });
    });
    if (read != CORVANE_OK) {
        return read;
    }
    if (isPooled) {
        return connectPooled(Storage::of(*this), {{server, serverLength},
                                                  {database, databaseLength},
                                                  {user, userLength},
                                                  {password, passwordLength},
                                                  encoding,
                                                  *properties.m_map});
    }
    if (!leavePool(Storage::of(*this))) {
        return CORVANE_NOT_OK;
    }
    return Frame(m_storage, this).run<REQUEST | REFRESHES>([&](Connection& c) {
        return properties.m_map == nullptr ? outOfMemory(c)
                                           : c.connect(server, serverLength, database, databaseLength, user, userLength,
                                                       password, passwordLength, encoding, *properties.m_map);
    });
}

Corvane_Retcode Corvane_Connection::connect(const char* server, long long serverLength, const char* database,
                                            long long databaseLength, const char* user, long long userLength,
                                            const char* password, long long passwordLength, Encoding encoding) {
    if (!leavePool(Storage::of(*this))) {
        return CORVANE_NOT_OK;
    }
    return Frame(m_storage, this).run<REQUEST | REFRESHES>([&](Connection& c) {
        return c.connect(server, serverLength, database, databaseLength, user, userLength, password, passwordLength,
                         encoding);
    });
}

Corvane_Retcode Corvane_Connection::connect(const char* url, long long urlLength, const char* command,
                                            long long commandLength, Encoding encoding,
                                            Corvane_ConnectProperties& properties) {
    return Frame(m_storage, this).run<REQUEST | REFRESHES>([&](Connection& c) {
        return properties.m_map == nullptr
                   ? outOfMemory(c)
                   : c.connect(url, urlLength, command, commandLength, encoding, *properties.m_map);
    });
}

Corvane_Retcode Corvane_Connection::connect(const char* server, const char* database, const char* user,
                                            const char* password) {
    return connect(server, database, user, password, Encoding::Ascii);
}

Corvane_Retcode Corvane_Connection::connect(const char* server, const char* database, const char* user,
                                            const char* password, Encoding encoding) {
    return connect(server, CORVANE_NTS, database, CORVANE_NTS, user, CORVANE_NTS, password, CORVANE_NTS, encoding);
}

Corvane_Retcode Corvane_Connection::connect(const char* server, const char* database, const char* user,
                                            const char* password, const Corvane_ConnectProperties& properties) {
    return connect(server, database, user, password, Encoding::Ascii, properties);
}

Corvane_Retcode Corvane_Connection::connect(const char* server, const char* database, const char* user,
                                            const char* password, Encoding encoding,
                                            const Corvane_ConnectProperties& properties) {
    return connect(server, CORVANE_NTS, database, CORVANE_NTS, user, CORVANE_NTS, password, CORVANE_NTS, encoding,
                   properties);
}

Corvane_Retcode Corvane_Connection::connect(const Corvane_ConnectProperties& properties) {
    return connect("", 0, "", 0, "", 0, "", 0, Encoding::Ascii, properties);
}

Corvane_Retcode Corvane_Connection::connect() {
    Corvane_ConnectProperties properties;
    return connect(nullptr, 0, nullptr, 0, Encoding::Ascii, properties);
}

Corvane_Retcode Corvane_Connection::close() {
    return closeHandle<CLEARS | WARNS>(Frame(m_storage, this), Storage::of(*this), Close::BY_APPLICATION);
}

Corvane_Retcode Corvane_Connection::commitWorkRelease() {
    return closeHandle<REQUEST>(Frame(m_storage, this), Storage::of(*this), Close::COMMIT_AND_RELEASE);
}

Corvane_Retcode Corvane_Connection::disconnect() {
    return closeHandle<REQUEST>(Frame(m_storage, this), Storage::of(*this), Close::DISCONNECT);
}

bool Corvane_Connection::isConnected() {
    return Frame(m_storage, this).run<CLEARS>([](Connection& c) { return !c.isClosed(); }, {false, true});
}

bool Corvane_Connection::checkConnection() {
    return true;
}

Corvane_Retcode Corvane_Connection::checkConnectionEx(unsigned int timeout) {
    return Frame(m_storage, this).run<CLEARS>([&](Connection& c) { return c.checkConnection(timeout); });
}

Corvane_Retcode Corvane_Connection::switchUser(const char* user, const char* password, Encoding encoding) {
    return Frame(m_storage, this).run<OBSERVED | CLEARS>([&](Connection& c) {
        return c.switchUser(user, password, encoding);
    });
}

bool Corvane_Connection::canSwitchUser(const char* user, const char* password) {
    return Frame(m_storage, this)
        .run<CLEARS>([&](Connection& /*connection*/) { return Connection::canSwitchUser(user, password); },
                     {false, true});
}

bool Corvane_Connection::canSwitchUser() {
    return false;
}

// ---- From other threads

Corvane_Retcode Corvane_Connection::cancel(bool force, unsigned int waitMilliseconds) {
    return interrupt(*this, [&](Connection& c) { return c.cancel(force, waitMilliseconds); });
}

Corvane_Retcode Corvane_Connection::cancel(bool force) {
    return cancel(force, 0);
}

Corvane_Retcode Corvane_Connection::cancel() {
    return cancel(false, 0);
}

Corvane_Retcode Corvane_Connection::abort() {
    return interrupt(*this, [](Connection& c) { return c.abort(); });
}

void Corvane_Connection::lock() {
    Storage& storage = Storage::of(*this);
    if (storage.connection().lock()) {
        ++storage.applicationHolds;
    }
}

void Corvane_Connection::unlock() {
    Storage& storage = Storage::of(*this);
    if (storage.applicationHolds != 0) {  // one too many leaves the lock to the call that may be running
        --storage.applicationHolds;
        storage.connection().unlock();
    }
}

// ---- Statements

Corvane_Statement* Corvane_Connection::createStatement() {
    return Frame(m_storage, this).run<CLEARS>([this](Connection& c) -> Corvane_Statement* {
        Corvane_StatementStorage* const storage = Storage::of(*this).createStatement(c.isRouteDirectExecuteEnabled());
        return storage != nullptr ? &storage->handle : nullptr;
    });
}

Corvane_PreparedStatement* Corvane_Connection::createPreparedStatement() {
    return Frame(m_storage, this).run<CLEARS>([this](Connection& /*connection*/) -> Corvane_PreparedStatement* {
        Corvane_StatementStorage* const storage = Storage::of(*this).createStatement(/*prepared=*/true);
        if (storage == nullptr) {
            return nullptr;
        }
        storage->isForTexts = false;
        return &storage->handle;
    });
}

void Corvane_Connection::releaseStatement(Corvane_Statement* statement) {
    Frame(m_storage, this).run<OBSERVED | CLEARS>([&](Connection& /*connection*/) {
        if (statement == nullptr) {
            return;
        }
        if (Corvane_StatementStorage& storage = Corvane_StatementStorage::of(*statement); storage.isPrepared) {
            releaseStatement(&storage.handle);
        } else {
            Storage::of(*this).releaseStatement(storage);
        }
    });
}

void Corvane_Connection::releaseStatement(Corvane_PreparedStatement* statement) {
    Frame(m_storage, this).run<OBSERVED | CLEARS>([&](Connection& /*connection*/) {
        if (statement != nullptr) {
            Storage::of(*this).releaseStatement(Corvane_StatementStorage::of(*statement));
        }
    });
}

Corvane_BatchPreparedStatement* Corvane_Connection::createBatchPreparedStatement() {
    return Frame(m_storage, this).run<CLEARS>([](Connection& c) -> Corvane_BatchPreparedStatement* {
        c.error().setRuntimeError(c, ErrorCode::BatchPreparedStatementNotSupported);
        return nullptr;
    });
}

void Corvane_Connection::releaseStatement(Corvane_BatchPreparedStatement* /*statement*/) {
    Frame(m_storage, this).run<CLEARS>([](Connection& c) {
        c.error().setRuntimeError(c, ErrorCode::BatchPreparedStatementNotSupported);
    });
}

// ---- Transactions

Corvane_Retcode Corvane_Connection::commit() {
    return Frame(m_storage, this).run<REQUEST>([](Connection& c) { return c.commit(); });
}

Corvane_Retcode Corvane_Connection::rollback() {
    return Frame(m_storage, this).run<REQUEST>([](Connection& c) { return c.rollback(); });
}

void Corvane_Connection::setAutoCommit(bool autoCommit) {
    Frame(m_storage, this).run<CLEARS>([&](Connection& c) { c.setAutoCommit(autoCommit, /*setProperty=*/true); });
}

bool Corvane_Connection::getAutoCommit() {
    return Frame(m_storage, this).run<CLEARS>([](Connection& c) { return c.settings().autocommit; });
}

Corvane_Retcode Corvane_Connection::setTransactionIsolation(int level) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) {
        return c.setTransactionIsolation(level, /*skipPrimary=*/false, /*duringReconnect=*/false, /*setProperty=*/true);
    });
}

int Corvane_Connection::getTransactionIsolation() {
    return Frame(m_storage, this).run<CLEARS>([](Connection& c) { return c.getTransactionIsolation(); });
}

Corvane_Retcode Corvane_Connection::setTransactionDDL(bool transactional) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) { return c.setTransactionDDL(transactional); });
}

bool Corvane_Connection::getTransactionDDL() {
    return Frame(m_storage, this).run<PLAIN>([](Connection& c) { return c.settings().transactionDDL; }, {true, false});
}

int Corvane_Connection::getTransactionStatus() {
    return Frame(m_storage, this).run<CLEARS>([](Connection& c) { return static_cast<int>(c.transaction().status()); });
}

Corvane_Retcode Corvane_Connection::xaStart(Corvane_Xid* xid, XaTransactionFlags flags) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) { return c.xopenStart(xid, flags); });
}

Corvane_Retcode Corvane_Connection::xaEnd(Corvane_Xid* xid, XaTransactionFlags flags) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) { return c.xopenEnd(xid, flags); });
}

Corvane_Retcode Corvane_Connection::xaPrepare(Corvane_Xid* xid) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) { return c.xopenPrepare(xid); });
}

Corvane_Retcode Corvane_Connection::xaCommit(Corvane_Xid* xid, bool onePhase) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) { return c.xopenCommit(xid, onePhase); });
}

Corvane_Retcode Corvane_Connection::xaRollback(Corvane_Xid* xid) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) { return c.xopenRollback(xid); });
}

Corvane_Retcode Corvane_Connection::xaForget(Corvane_Xid* xid) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) { return c.xopenForget(xid); });
}

Corvane_Retcode Corvane_Connection::xaRecover(XaTransactionFlags flags, Corvane_XidList* branches) {
    return Frame(m_storage, this).run<REQUEST>([&](Connection& c) { return c.xopenRecover(flags, branches); });
}

bool Corvane_Connection::isDistributedTransaction() {
    return Frame(m_storage, this)
        .run<CLEARS>([](Connection& c) { return c.transaction().isDistributed(); }, {false, true});
}

bool Corvane_Connection::isCommitRedirectedConnection() {
    return Frame(m_storage, this).run<PLAIN>([](Connection& c) { return c.transaction().isCommitRedirected(); });
}

// ---- The session

void Corvane_Connection::setSQLMode(Corvane_SQLMode mode) {
    Frame(m_storage, this).run<CLEARS>([&](Connection& c) { c.setSQLMode(mode); });
}

void Corvane_Connection::getCurrentSchema(char* buffer, Encoding encoding, long long size, long long* length) {
    Frame(m_storage, this).run<CLEARS>([&](Connection& c) { c.getCurrentSchema(buffer, encoding, size, length); });
}

Corvane_ClientInfo* Corvane_Connection::getClientInfo() {
    return Frame(m_storage, this).run<CLEARS>([this](Connection& c) {
        return c.getClientInfo() != nullptr ? &Storage::of(*this).clientInfo : nullptr;
    });
}

void Corvane_Connection::setTableTypes(void* types) {
    Frame(m_storage, this).run<PLAIN>([&](Connection& c) { c.setTableTypes(types); });
}

void* Corvane_Connection::getTableTypes() {
    return Frame(m_storage, this).run<PLAIN>([](Connection& c) { return c.getTableTypes(); });
}

// ---- The server

Corvane_Retcode Corvane_Connection::getConnectionFeatures(Corvane_ConnectProperties& features) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](Connection& c) {
        return features.m_map != nullptr ? c.getConnectionFeatures(*features.m_map) : outOfMemory(c);
    });
}

const char* Corvane_Connection::getDatabaseName() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) {
        return c.serverIdentity().databaseName.c_str();
    });
}

const char* Corvane_Connection::getSystemID() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) { return c.serverIdentity().systemID; });
}

const char* Corvane_Connection::getServerVersionString() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) {
        return std::as_const(c).settings().fullVersionText;
    });
}

const char* Corvane_Connection::getServerCloudVersionString() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) {
        return std::as_const(c).settings().cloudVersionText;
    });
}

int Corvane_Connection::getKernelVersion() {
    return Frame(m_storage, this).run<CLEARS>([](Connection& c) { return static_cast<int>(c.getKernelVersion()); });
}

int Corvane_Connection::getServerVersionMajor() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) {
        return static_cast<int>(c.getServerVersionMajor());
    });
}

int Corvane_Connection::getServerVersionRevision() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) {
        return static_cast<int>(c.getServerVersionRevision());
    });
}

int Corvane_Connection::getServerVersionPatch() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) {
        return static_cast<int>(c.getServerVersionPatch());
    });
}

std::uint64_t Corvane_Connection::getServerVersionEpoch() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) { return c.getServerVersionEpoch(); });
}

bool Corvane_Connection::isCloudEditionServer() {
    return Frame(m_storage, this).run<PLAIN>([](Connection& c) { return c.settings().cloudEdition; });
}

bool Corvane_Connection::isScrollableCursorSupported() {
    return Frame(m_storage, this).run<PLAIN>([](Connection& c) { return c.settings().scrollableResultSet; });
}

bool Corvane_Connection::isUnicodeDatabase() {
    return Frame(m_storage, this).run<CLEARS>([](Connection& /*connection*/) { return true; }, {false, true});
}

// ---- Counters

long long Corvane_Connection::getSentBytes() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) {
        return static_cast<long long>(c.sessions().getSentBytes());
    });
}

long long Corvane_Connection::getReceivedBytes() {
    return Frame(m_storage, this).run<SERVER_FACT>([](Connection& c) {
        return static_cast<long long>(c.sessions().getReceivedBytes());
    });
}

std::uint64_t Corvane_Connection::getCounter(int counter) {
    return Frame(m_storage, this).run<PLAIN>([&](Connection& c) {
        return c.counters().get(static_cast<std::size_t>(counter));
    });
}

Corvane_WorkloadReplayContext* Corvane_Connection::getWorkloadReplayContext() {
    return Frame(m_storage, this).run<PLAIN>([this](Connection& c) {
        return m_storage->replayView(c.getWorkloadReplayContext());
    });
}

// ---- Passport

Corvane_Retcode Corvane_Connection::setPassport(const char* passport, const char* sender) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](Connection& c) {
        return c.getPassportHandler().setPassport(passport, sender);
    });
}

Corvane_Retcode Corvane_Connection::setPassportEventObserver(PassportEventObserver observer, void* context) {
    return Frame(m_storage, this).run<CLEARS>([&](Connection& c) {
        c.getPassportHandler().setEventObserver(observer, context);
        return CORVANE_OK;
    });
}

Corvane_Retcode Corvane_Connection::setPassportExitObserver(PassportExitObserver observer, void* context) {
    return Frame(m_storage, this).run<CLEARS>([&](Connection& c) {
        c.getPassportHandler().setExitObserver(observer, context);
        return CORVANE_OK;
    });
}

const char* Corvane_Connection::peekOutboundPassport() const {
    return Storage::of(*this).connection().getPassportHandler().m_hex.get();
}

const char* Corvane_Connection::peekObservedApi() const {
    return Storage::of(*this).connection().getPassportHandler().m_call.apiName;
}

unsigned int Corvane_Connection::peekMessageType() const {
    return static_cast<unsigned int>(Storage::of(*this).connection().getPassportHandler().m_messageType);
}

Corvane_Retcode Corvane_Connection::peekExitRc() const {
    return Storage::of(*this).connection().getPassportHandler().m_exitCode;
}

// ---- Trace

Corvane_Retcode Corvane_Connection::setTraceCallback(TraceCallback callback, const char* options, void* context) {
    return Frame(m_storage, this).run<WARNS>([&](Connection& c) {
        return c.ownTracer().setTraceCallback(callback, options, context);
    });
}

Corvane_Retcode Corvane_Connection::enableTraceBuffering(const char* options) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](Connection& c) {
        return c.ownTracer().enableTraceBuffering(options);
    });
}

std::size_t Corvane_Connection::readBufferedTraceLine(char* buffer, std::size_t size) {
    return readTrace(*this, [&](Tracer& tracer) { return tracer.readBufferedTraceLine(buffer, size); });
}

std::size_t Corvane_Connection::readBufferedTrace(char* buffer, std::size_t size, bool wholeLines) {
    return readTrace(*this, [&](Tracer& tracer) { return tracer.readBufferedTrace(buffer, size, wholeLines); });
}

std::size_t Corvane_Connection::getBufferedTraceBytesAvailable() {
    return readTrace(*this, [](Tracer& tracer) { return tracer.getBufferedTraceBytesAvailable(); });
}

// ---- For drivers that are built on the library's own classes

SynchronizationClient::SystemMutex* Corvane_Connection::getInternalLockObject() {
    return &Storage::of(*this).connection().lockObject();
}

Connection* Corvane_Connection::getInternalConnectionPtr() {
    return &Storage::of(*this).connection();
}

InterfacesCommon::TraceStreamer* Corvane_Connection::getTraceStreamer() {
    return Storage::of(*this).connection().getTraceStreamer();
}

}  // namespace Corvane
