#include "Interfaces/Corvane/impl/connection/UserKey.hpp"

#include <cstring>
#include <ctime>
#include <string_view>

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/SecureStore/impl/SecureStore.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {
namespace {

using Encoding = Connection::Encoding;
using KeyCache = Runtime::SecureStoreKeyCache;

constexpr long long TERMINATED = EncodedString::ZERO_TERMINATED;

class SecureStoreScope {
public:
    explicit SecureStoreScope(Runtime& runtime) : m_runtime(runtime) { m_runtime.lockSecureStore(); }
    SecureStoreScope(const SecureStoreScope&) = delete;
    SecureStoreScope& operator=(const SecureStoreScope&) = delete;
    ~SecureStoreScope() { m_runtime.unlockSecureStore(); }

private:
    Runtime& m_runtime;
};

/// One look-up of a key, under the runtime's lock of the secure store.
class KeyLookup {
public:
    KeyLookup(Connection& connection, const char* key, const char* virtualHost, LogonData& logon)
        : m_connection(connection),
          m_cache(connection.getRuntime().getSecureStoreKeyCache()),
          m_key(key),
          m_virtualHost(virtualHost),
          m_logon(logon),
          m_searchPath(connection.getAllocator()),
          m_startTime(std::time(nullptr)),
          m_storeTime(SecureStore::getLastModifiedTime(virtualHost, false, m_searchPath)) {}

    /// Null when no directory is known.
    const EncodedString& searchPath() const noexcept { return m_searchPath; }

    /// Both return whether they have filled the logon data.
    bool readCache();
    bool readStore();

private:
    bool getKeyInformation(zemtc::ostringstream* debugStream);
    void fillCache();

    const SecureStore::StoreAccess m_access;
    Connection& m_connection;
    KeyCache& m_cache;
    const char* m_key;
    const char* m_virtualHost;
    LogonData& m_logon;
    EncodedString m_searchPath;
    const std::time_t m_startTime;
    const std::time_t m_storeTime;
};

bool KeyLookup::readCache() {
    if (m_storeTime == 0 || m_cache.lastModifiedTime != m_storeTime ||
        m_cache.searchPath.view() != m_searchPath.buffer() || m_cache.keyName.view() != m_key) {
        return false;
    }
    m_logon.serverNode.set(m_cache.serverNode.c_str(), TERMINATED, Encoding::Ascii);
    TRACE_LINE(m_connection, DISTRIBUTION_DEBUG, "[AUTH] SETTING KEYSTORE USERNAME / PASSWORD FROM CACHE");
    m_logon.userName.set(m_cache.userName.c_str(), TERMINATED, Encoding::UTF8);
    m_logon.password.set(m_cache.password.data(), TERMINATED, Encoding::UTF8);
    m_logon.databaseName.set(m_cache.databaseName.c_str(), TERMINATED, Encoding::Ascii);
    return true;
}

bool KeyLookup::readStore() {
    static const bool tracesDetails =
        SystemClient::Environment::getenv("ZQB_DISTRIB_TRACE_INCLUDE_KEY_READ") != nullptr;

    bool found = false;
    if (!tracesDetails || traceStream(m_connection, Channel::DISTRIBUTION_INFO) == nullptr) {
        TRACE_LINE(m_connection, DISTRIBUTION_INFO,
                   "ZQB_DISTRIB_TRACE_INCLUDE_KEY_READ environment variable is not set");
        found = getKeyInformation(nullptr);
    } else {
        // All callers of ctime in the library hold the lock of the secure store.
        const char* const date = std::ctime(&m_storeTime);  // NOLINT(concurrency-mt-unsafe)
        TRACE_LINE(m_connection, DISTRIBUTION_INFO,
                   "ZQB_DISTRIB_TRACE_INCLUDE_KEY_READ environment variable is set"
                       << "\n  Connection::evaluateKey(" << m_key << ")"
                       << "\n    tmpVirtHost: " << m_virtualHost << "\n    absolute_search_path: " << m_searchPath
                       << "\n    Plimsec_ZQB.DAT LMT: (time_t " << m_storeTime << ") "
                       << (date != nullptr ? date : "\n") << "    Calling SecureStore::getKeyInformation");
        zemtc::ostringstream details(m_connection.getAllocator());
        found = getKeyInformation(&details);
        TRACE_LINE(m_connection, DISTRIBUTION_INFO,
                   details.rdbuf()->str(m_connection.getAllocator()) << "\n    found: " << int{found});
    }

    // The file's time has whole seconds, so a change within the current one would go unnoticed.
    if (found && m_storeTime < m_startTime) {
        fillCache();
    }
    return found;
}

bool KeyLookup::getKeyInformation(zemtc::ostringstream* debugStream) {
    return SecureStore::getKeyInformation(
        m_key, m_virtualHost, nullptr, m_logon.serverNode, m_logon.userName, m_logon.password, m_logon.databaseName,
        true, m_connection.settings().lockUserStoreOnKeyRead, nullptr, nullptr, debugStream);
}

void KeyLookup::fillCache() {
    TRACE_LINE(m_connection, DISTRIBUTION_DEBUG, "[AUTH] SETTING KEYSTORE USERNAME / PASSWORD IN KEY CACHE");
    try {
        m_cache.clear();
        m_cache.searchPath.assign(m_searchPath.buffer());
        m_cache.keyName.assign(m_key);
        m_cache.serverNode.assign(m_logon.serverNode.buffer());
        m_cache.userName.assign(m_logon.userName.buffer());
        m_cache.password.resize(m_logon.password.byteLength() + 1);
        std::memcpy(m_cache.password.data(), m_logon.password.buffer(), m_logon.password.byteLength() + 1);
        m_cache.databaseName.assign(m_logon.databaseName.buffer());
        m_cache.lastModifiedTime = m_storeTime;
    } catch (const zemtc::exception&) {
        m_cache.clear();  // the next connect reads the store again
    }
}

const char* virtualHostOf(const Runtime& runtime, const ConnectProperties& properties) {
    if (const char* const host = SystemClient::Environment::getenv("ORVIKLOCALHOST", ""); *host != '\0') {
        return host;
    }
    const char* const host = properties.get("virtualHostName", nullptr);
    return host != nullptr ? host : runtime.getVirtualHostName();
}

/// Returns CORVANE_NO_DATA_FOUND when the store has no key of that name.
Corvane_Retcode evaluateKey(Connection& connection, ConnectProperties& properties, LogonData& logon, const char* key) {
    Error& errors = connection.error();
    const InterfacesCommon::TracedCall call(connection.getTraceStreamer(), "Connection::evaluateKey", &connection);
    if (std::string_view(key) == "SQLOPT") {
        errors.setRuntimeError(connection, ErrorCode::InvalidUserKey, key);
        return call.returns(CORVANE_NOT_OK);
    }

    try {
        const SecureStoreScope scope(connection.getRuntime());
        KeyLookup lookup(connection, key, virtualHostOf(connection.getRuntime(), properties), logon);
        bool found = lookup.readCache();
        if (!found) {
            found = lookup.readStore();
            properties.setProperty("currentUser", logon.userName, false);
        }
        if (!found) {
            if (lookup.searchPath().isNull()) {
                errors.setRuntimeError(connection, ErrorCode::InvalidUserKey, key);
            } else {
                errors.setRuntimeError(connection, ErrorCode::InvalidUserKeyWithPath, key,
                                       lookup.searchPath().buffer());
            }
            return call.returns(CORVANE_NO_DATA_FOUND);
        }

        if (std::string_view(logon.userName.buffer()) == "=x509") {
            TRACE_LINE(connection, DISTRIBUTION_DEBUG, "[AUTH] SETTING EXTERNAL X.509 USER, CLEARING USERNAME");
            properties.erase("currentUser");
            logon.userName.clear();
            properties.setProperty("authenticationX509", logon.password, false);
            logon.password.clear();
        }
        return call.returns(CORVANE_OK);
    } catch (const zemtc::bad_alloc&) {
        errors.addMemoryAllocationFailed();
        return call.returns(CORVANE_NOT_OK);
    } catch (const zemtc::exception& exception) {
        errors.setUnexpectedException(connection, exception, ErrorCode::SecureStoreError);
        return call.returns(CORVANE_NO_DATA_FOUND);
    }
}

}  // namespace

Corvane_Retcode applyUserKey(Connection& connection, ConnectProperties& properties, LogonData& logon) {
    const char* const key = properties.get("key", nullptr);
    if (key == nullptr || logon.userSwitchedBySQL) {
        return CORVANE_OK;
    }
    // A key with a certificate or a token has no name, but the cookie is good only with the one that came with it.
    const EncodedString nameOfCookie(logon.userName);
    const Corvane_Retcode result = evaluateKey(connection, properties, logon, key);
    if (logon.sessionCookie.isPresent && logon.userName.isEmpty()) {
        logon.userName = nameOfCookie;
    }
    return result == CORVANE_OK ? CORVANE_OK : CORVANE_NOT_OK;
}

}  // namespace Corvane
