#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"

#include <algorithm>
#include <array>
#include <atomic>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/Conversion/TranslatorCall.hpp"
#include "Interfaces/Corvane/impl/connection/item/Outcome.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOBHost.hpp"
#include "Interfaces/Corvane/impl/lob/values/WriteLOBHost.hpp"

namespace Corvane {
namespace {

using Conversion::TranslatorCall;
using SynchronizationClient::LockedScope;

// The table allocates nothing, so it can't fail and needs no end. Consecutive numbers fill its chains evenly.
constinit SynchronizationClient::SystemMutex g_tableMutex;
constinit std::array<LOB*, 16384> g_chains{};
constinit std::atomic<std::uint64_t> g_lastSerial = 0;

LOB*& chainOf(std::uint64_t serial) noexcept {
    return g_chains[serial % g_chains.size()];
}

Corvane_HostType textTypeOf(LOB::Encoding encoding) noexcept {
    switch (encoding) {
    case LOB::Encoding::UCS2: return CORVANE_HOSTTYPE_UCS2_BE;
    case LOB::Encoding::UCS2Swapped: return CORVANE_HOSTTYPE_UCS2_LE;
    case LOB::Encoding::UTF8: return CORVANE_HOSTTYPE_UTF8;
    case LOB::Encoding::CESU8: return CORVANE_HOSTTYPE_CESU8;
    case LOB::Encoding::UCS4: return CORVANE_HOSTTYPE_UCS4_BE;
    case LOB::Encoding::UCS4Swapped: return CORVANE_HOSTTYPE_UCS4_LE;
    default: return CORVANE_HOSTTYPE_ASCII;
    }
}

}  // namespace

// ---- The table

void LOB::enterTable() noexcept {
    const LockedScope scope(g_tableMutex);
    m_link = &chainOf(m_serial);
    m_next = std::exchange(*m_link, this);
    if (m_next != nullptr) {
        m_next->m_link = &m_next;
    }
}

void LOB::leaveTable() noexcept {
    const LockedScope scope(g_tableMutex);
    *m_link = m_next;
    if (m_next != nullptr) {
        m_next->m_link = m_link;
    }
}

LOB* LOB::lookUp(std::uint64_t serial) noexcept {
    LOB* lob = chainOf(serial);
    while (lob != nullptr && lob->m_serial != serial) {
        lob = lob->m_next;
    }
    return lob;
}

Connection* LOB::findConnection(std::uint64_t serial) noexcept {
    const LockedScope scope(g_tableMutex);
    const LOB* const lob = lookUp(serial);
    return lob != nullptr ? lob->m_owner.getConnection() : nullptr;
}

LOB::Ptr LOB::find(std::uint64_t serial) noexcept {
    const LockedScope scope(g_tableMutex);
    const LOB* const lob = lookUp(serial);
    return lob != nullptr ? lob->getHost().findLOB(serial) : nullptr;
}

// ---- The handle

Corvane_HostType LOB::getDataHostType(Corvane_HostType hostType) noexcept {
    return Conversion::HostTypes::LOBS.contains(hostType) ? Conversion::hostTypeInfo(hostType).pieceType
                                                          : CORVANE_HOSTTYPE_NOT_SET;
}

LOB::LOB(std::int32_t column, std::int64_t row, Corvane_HostType hostType, Direction direction,
         const LocatorID& locator, ConnectionItem& owner) noexcept
    : m_serial(++g_lastSerial),
      m_column(column),
      m_row(row),
      m_locator(locator),
      m_hostType(hostType),
      m_direction(direction),
      m_owner(owner) {}

LOB::LOB(std::int64_t index, const LOB& source, ConnectionItem& owner) noexcept
    : LOB(1, index, source.m_hostType, Direction::Read, source.m_locator, owner) {
    const TranslatorCall call(owner, "LOB::cloneForKeepAlive");
    m_isClone = true;
    m_state = source.m_state;
    m_position = source.m_position;
}

LOBHost& LOB::getHost() const noexcept {
    if (m_direction == Direction::Write) {
        return *m_owner.getPutvalHost();
    }
    return *m_owner.getGetvalHost();
}

// The texts of the two errors for the wrong direction are each other's, and applications know them so.
ReadLOBHost* LOB::readHost() const {
    if (m_direction == Direction::Read) {
        return m_owner.getGetvalHost();
    }
    m_owner.error().setRuntimeError(m_owner, ErrorCode::LobWriteFailed, m_column);
    return nullptr;
}

Corvane_Retcode LOB::putData(const void* data, const long long* indicator, std::optional<Encoding> encoding) {
    const TranslatorCall call(m_owner, "LOB::putData");
    if (m_direction != Direction::Write) {
        m_owner.error().setRuntimeError(m_owner, ErrorCode::LobReadFailed, m_column);
        return call.returns(CORVANE_NOT_OK);
    }
    // Without an indicator a text ends at its terminator, and bytes have no length.
    long long length = CORVANE_NTS;
    if (indicator != nullptr) {
        std::memcpy(&length, indicator, sizeof length);
    }
    const Conversion::BoundValue piece{encoding ? textTypeOf(*encoding) : getDataHostType(),
                                       static_cast<const unsigned char*>(data), length};
    long long taken = 0;
    const Corvane_Retcode result = m_owner.getPutvalHost()->putData(*this, piece, taken);
    if (result == CORVANE_OK && m_position != 0) {
        m_position = indicator != nullptr ? m_position + taken : 0;
    }
    return call.returns(result);
}

Corvane_Retcode LOB::getData(void* buffer, long long* indicator, long long size, std::optional<long long> position,
                             bool terminate) {
    const TranslatorCall call(m_owner, "LOB::getData");
    ReadLOBHost* const host = readHost();
    if (host == nullptr) {
        return call.returns(CORVANE_NOT_OK);
    }
    long long length = 0;
    m_position = std::max(position.value_or(m_position), 1LL);
    const Corvane_Retcode result =
        host->getData(*this, {getDataHostType(), buffer, size, &length, terminate}, m_position);
    if (indicator != nullptr) {
        std::memcpy(indicator, &length, sizeof length);
    }
    if (!succeeded(result) && result != CORVANE_DATA_TRUNC) {
        m_position = 0;
    }
    return call.returns(result);
}

Corvane_Retcode LOB::getAllData(void* buffer, long long& length, long long size) {
    const TranslatorCall call(m_owner, "LOB::getData");
    ReadLOBHost* const host = readHost();
    long long position = 1;
    length = 0;
    return call.returns(host != nullptr
                            ? host->getData(*this, {getDataHostType(), buffer, size, &length, false}, position)
                            : CORVANE_NOT_OK);
}

Corvane_Retcode LOB::getData(void* buffer, long long* indicator, long long size, long long startPosition,
                             const void* pattern, long long patternLength, long long* found, bool terminate) {
    const TranslatorCall call(m_owner, "LOB::getData(pattern)");
    ReadLOBHost* const host = readHost();
    if (host == nullptr) {
        return call.returns(CORVANE_NOT_OK);
    }
    long long position = 0;
    Corvane_Retcode result =
        host->findPattern(*this, {getDataHostType(), pattern, patternLength, startPosition}, position);
    const bool isFound = result == CORVANE_OK;
    if (isFound && size > 0) {
        result = getData(buffer, indicator, size, position, terminate);
        position = m_position != 0 ? m_position : position;
    } else if (m_position != 0) {
        m_position = result == CORVANE_NOT_OK ? 0 : startPosition;
    }
    if (isFound && found != nullptr) {
        *found = position;
    }
    return call.returns(result);
}

long long LOB::getLength() {
    const TranslatorCall call(m_owner, "LOB::getLength");
    ReadLOBHost* const host = readHost();
    return call.returns(host != nullptr ? host->getLength(*this) : -1);
}

Corvane_Retcode LOB::close() {
    const TranslatorCall call(m_owner, "Corvane_LOB::close");
    m_position = 0;
    const bool wasOpen = std::exchange(m_state, State::Closed) == State::Open;
    return call.returns(wasOpen ? getHost().closeLOB(*this) : CORVANE_OK);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceLOBData& data) {
    LOBData variable;
    if (data.variable != nullptr) {
        std::memcpy(&variable, data.variable, sizeof variable);
    }
    // The handle may be another connection's, and no stream is written under the table's mutex.
    std::optional<LOB> copy;
    {
        const LockedScope scope(g_tableMutex);
        if (const LOB* const lob = LOB::lookUp(variable.handle)) {
            copy.emplace(lob->m_column, lob->m_row, lob->m_hostType, lob->m_direction, lob->m_locator, lob->m_owner);
            copy->m_isClone = lob->m_isClone;
        }
    }
    if (!copy) {
        return stream << "*** NULL ***";
    }
    if (copy->m_isClone) {
        stream << "INDEX=" << copy->m_row;
    } else {
        stream << "COLUMN=" << copy->m_column << " ROW=" << copy->m_row;
    }
    return stream << " LOCATOR=" << copy->m_locator;
}

}  // namespace Corvane
