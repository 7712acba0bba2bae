#pragma once

#include <cstddef>
#include <cstdint>

namespace Corvane {

/// Says what kind of request is being executed: `ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND`.
class ExecutionFlags {
public:
    enum Flag : std::uint32_t {
        STATELESS = 0x1,
        CONNECTIONBOUND = 0x2,
        STREAMCONTEXT = 0x4,
        DIRECT = 0x8,
        PREPARE = 0x10,
        PREPARED = 0x20,  ///< Executes a prepared statement.
        COMMAND = 0x40,
        NO_RECONNECT = 0x80,  ///< A lost session stays as it is, for the next request to find.
        LOCALONLY = 0x100,
        QSR_SMVR_ROUTE = 0x200,  ///< May fall back from a secondary site or a replica.
        FORCEROUTE = 0x400,      ///< Must not fall back.
        COMMIT = 0x800,
        ROLLBACK = 0x1000,
        WITH_RETRIES =
            0x2000,  ///< The caller repeats the request after a reconnect, if `RequestPacket::mayBeRepeated` says so.
        SELECT_QUERY = 0x4000,  ///< A plain query, which changes nothing: not FOR UPDATE, and no procedure.
        DISCONNECT = 0x8000,    ///< No reply comes.

        // These have no name in messages.
        MASK_PACKET_TRACE = 0x10000,  ///< The request holds a credential.
        UNREPORTED = 0x20000,         ///< The application may never see the request's error, as for a prefetch.
        EXECUTION = 0x40000,  ///< An execution of the application's, which begins a transaction if none is open.
    };

    static constexpr std::size_t NAMED_FLAGS = 16;

    constexpr ExecutionFlags(std::uint32_t bits = 0) noexcept : m_bits(bits) {}

    /// Returns whether at least one of the flags is set.
    constexpr bool has(std::uint32_t flags) const noexcept { return (m_bits & flags) != 0; }
    constexpr void add(std::uint32_t flags) noexcept { m_bits |= flags; }
    constexpr void remove(std::uint32_t flags) noexcept { m_bits &= ~flags; }
    constexpr std::uint32_t bits() const noexcept { return m_bits; }

    /// Returns a blank and the name of the flag `1 << bit` when it is set, else the empty text.
    constexpr const char* nameIfSet(std::size_t bit) const noexcept { return has(1U << bit) ? NAMES[bit] : ""; }

private:
    static constexpr const char* NAMES[NAMED_FLAGS] = {
        " STATELESS", " CONNECTIONBOUND", " STREAMCONTEXT", " DIRECT",         " PREPARE",    " PREPARED",
        " COMMAND",   " NO_RECONNECT",    " LOCALONLY",     " QSR_SMVR_ROUTE", " FORCEROUTE", " COMMIT",
        " ROLLBACK",  " WITH_RETRIES",    " SELECT_QUERY",  " DISCONNECT",
    };

    std::uint32_t m_bits;
};

}  // namespace Corvane
