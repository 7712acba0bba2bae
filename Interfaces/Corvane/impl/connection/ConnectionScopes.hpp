// Marks and sums that last for a scope.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

/// Sets a mark of the connection's settings while it lives. Scopes don't nest: the first to end clears the mark.
template <bool TransientSettings::*Mark>
class SettingScope {
public:
    explicit SettingScope(Connection& connection) noexcept : m_settings(connection.settings()) {
        m_settings.*Mark = true;
    }
    SettingScope(const SettingScope&) = delete;
    SettingScope& operator=(const SettingScope&) = delete;
    ~SettingScope() { m_settings.*Mark = false; }

private:
    TransientSettings& m_settings;
};

using ForceRerouteScope = SettingScope<&TransientSettings::forceRerouteScope>;
/// Nothing uses this one yet.
using SetTransactionIsolationScope = SettingScope<&TransientSettings::setIsolationScope>;

/// Adds the time that a step reports through `sink` to the running call, when the scope ends.
class ServerTimeScope {
public:
    explicit ServerTimeScope(Connection& connection) noexcept : m_connection(connection) {}
    ServerTimeScope(const ServerTimeScope&) = delete;
    ServerTimeScope& operator=(const ServerTimeScope&) = delete;
    ~ServerTimeScope() { m_connection.addServerTime(m_microseconds); }

    /// Null when the call is not timed.
    std::int64_t* sink() noexcept { return m_connection.settings().timing ? &m_microseconds : nullptr; }

private:
    Connection& m_connection;
    std::int64_t m_microseconds = 0;
};

}  // namespace Corvane
