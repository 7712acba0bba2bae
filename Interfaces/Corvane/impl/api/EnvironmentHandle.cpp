#include "Interfaces/Corvane/Conversion/ConversionContext.hpp"
#include "Interfaces/Corvane/impl/api/Storage.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/ConnectionPoolManager.hpp"

namespace Corvane {
namespace {

/// Returns what `operation(environment)` returns. An environment has no list of errors: when it is invalid or the
/// operation throws, the result is null, false or 0.
template <class Operation, class Result = std::invoke_result_t<Operation, Environment&>>
Result ask(Corvane_EnvironmentItemStorage* storage, Operation operation) noexcept {
    try {
        if (storage != nullptr) {
            return operation(storage->environment);
        }
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();
    }
    return Result();
}

template <class Operation>
long long askPools(Corvane_EnvironmentItemStorage* storage, Operation operation) noexcept {
    return ask(storage, [&](Environment& e) { return static_cast<long long>((e.getPoolManager()->*operation)()); });
}

}  // namespace

Corvane_Environment::Corvane_Environment(Runtime* runtime) : Corvane_Environment(runtime, ClientType::Corvane) {}

Corvane_Environment::Corvane_Environment(Runtime* runtime, ClientType type) : m_storage(nullptr) {
    try {
        if (runtime != nullptr) {
            m_storage =
                zemtc::make_auto<Corvane_EnvironmentItemStorage>(runtime->global_allocator(), *runtime, type).release();
        }
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();  // `isValid` tells
    }
}

Corvane_Environment::~Corvane_Environment() {
    if (m_storage != nullptr) {
        zemtc::destroy(m_storage, m_storage->environment.getAllocator());
    }
}

bool Corvane_Environment::isValid() const {
    return m_storage != nullptr;
}

// ---- Connections

Corvane_Connection* Corvane_Environment::createConnection() {
    return ask(m_storage, [this](Environment& environment) -> Corvane_Connection* {
        Connection* const connection = environment.getConnection();
        if (connection == nullptr) {
            return nullptr;
        }
        try {
            auto* const storage =
                zemtc::make_auto<Corvane_ConnectionItemStorageForConnection>(environment.getAllocator(), *connection)
                    .release();
            m_storage->connections.append(*storage);
            return &storage->handle;
        } catch (const zemtc::bad_alloc&) {
            environment.releaseConnection(connection);
            throw;
        }
    });
}

void Corvane_Environment::releaseConnection(Corvane_Connection* connection) {
    if (m_storage != nullptr && connection != nullptr) {
        m_storage->releaseConnection(Corvane_ConnectionItemStorageForConnection::of(*connection));
    }
}

long long Corvane_Environment::getPoolCount() {
    return askPools(m_storage, &ConnectionPoolManager::PoolCount);
}

long long Corvane_Environment::getInUsePooledConnectionCount() {
    return askPools(m_storage, &ConnectionPoolManager::TotalConnectionInUseCount);
}

long long Corvane_Environment::getIdlePooledConnectionCount() {
    return askPools(m_storage, &ConnectionPoolManager::TotalIdlePooledConnectionsCount);
}

long long Corvane_Environment::clearAndDestroyConnectionPools() {
    return askPools(m_storage, &ConnectionPoolManager::clearAndDestroyConnectionPools);
}

// ---- Switches

void Corvane_Environment::enableWarningAPI() {
    ask(m_storage, [](Environment& e) { e.setWarningAPIEnabled(true); });
}

void Corvane_Environment::disableWarningAPI() {
    ask(m_storage, [](Environment& e) { e.setWarningAPIEnabled(false); });
    disableMultiConversionDiag();
}

bool Corvane_Environment::isWarningAPIEnabled() const {
    return ask(m_storage, [](Environment& e) { return e.isWarningAPIEnabled(); });
}

bool Corvane_Environment::enableMultiConversionDiag() {
    if (!isWarningAPIEnabled()) {
        return false;
    }
    m_storage->environment.setMultiConversionDiagnosticsEnabled(true);
    return true;
}

void Corvane_Environment::disableMultiConversionDiag() {
    ask(m_storage, [](Environment& e) { e.setMultiConversionDiagnosticsEnabled(false); });
}

bool Corvane_Environment::isMultiConversionDiagEnabled() const {
    return ask(m_storage, [](Environment& e) { return e.isMultiConversionDiagnosticsEnabled(); });
}

// ---- Trace and profile

void Corvane_Environment::setTraceOptions(const Corvane_ConnectProperties& options) {
    if (options.m_map != nullptr) {
        ask(m_storage, [&](Environment& e) { e.setTraceOptions(*options.m_map); });
    }
}

void Corvane_Environment::getTraceOptions(Corvane_ConnectProperties& options) {
    if (options.m_map != nullptr) {
        ask(m_storage, [&](Environment& e) { e.getTraceOptions(*options.m_map); });
    }
}

void Corvane_Environment::refreshTraceOptions(bool force) {
    ask(m_storage, [&](Environment& e) { e.refreshTraceOptions(force); });
}

void Corvane_Environment::setTracewriter(TraceWriterFunction writer) {
    ask(m_storage, [&](Environment& e) { e.setTracewriter(writer); });
}

Corvane_Profile* Corvane_Environment::getProfile() {
    return m_storage != nullptr ? &m_storage->profile : nullptr;
}

// ---- The process. Drivers compare the two version texts, whose forms differ.

const char* Corvane_Environment::getLibraryVersion() {
    return "libCorvaneZQB 2.28.020.1776191499";
}

const char* Corvane_Environment::getSDKVersion() {
    return "Corvane.H  2.28.20.1776191499";
}

void Corvane_Environment::getSupportedJxrVersions(VersionIdRanges*& versions) {
    static constexpr VersionIdRanges::Range RANGES[] = {{0, 0}};
    if (versions != nullptr) {
        *versions = {RANGES, std::size(RANGES)};
    }
}

void Corvane_Environment::setSuggestedUnconstrainedRealVectorDimension(unsigned int dimension) {
    Conversion::SuggestedUnconstrainedRealVectorDimension = dimension;
}

unsigned int Corvane_Environment::getSuggestedUnconstrainedRealVectorDimension() {
    return Conversion::SuggestedUnconstrainedRealVectorDimension;
}

void Corvane_Environment::setSuggestedUnconstrainedHalfVectorDimension(unsigned int dimension) {
    Conversion::SuggestedUnconstrainedHalfVectorDimension = dimension;
}

unsigned int Corvane_Environment::getSuggestedUnconstrainedHalfVectorDimension() {
    return Conversion::SuggestedUnconstrainedHalfVectorDimension;
}

void Corvane_Environment::setUTF8ClobOutputWithFirstSurrogateLowAllowed(bool allowed) {
    Conversion::UTF8ClobOutputWithFirstSurrogateLowAllowed = allowed;
}

bool Corvane_Environment::isUTF8ClobOutputWithFirstSurrogateLowAllowed() {
    return Conversion::UTF8ClobOutputWithFirstSurrogateLowAllowed;
}

}  // namespace Corvane
