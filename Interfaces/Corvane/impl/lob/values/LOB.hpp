// The application's handle on one large object.
//
// The application's variable holds no address of it, but a serial number that is never used again. One table for the
// process knows the numbers of the living handles, so a variable that has outlived its handle finds nothing.
#pragma once

#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/lob/values/LOBData.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOB.hpp"
#include "zemt/shared_ptr.hpp"

namespace Corvane {

class LOBHost;
struct TraceLOBData;

/// Holds a position and a state, and leaves all work to the host that owns it. Used under the lock of its connection.
/// Errors of its own go to its owner.
class LOB {
public:
    using Encoding = Corvane_StringEncodingType::Encoding;
    using Ptr = zemtc::shared_ptr<LOB>;

    enum class Direction : std::uint8_t { Read, Write };
    enum class State : std::uint8_t { Open, Closed, Invalid };

    /// Any thread may ask. Returns null when no handle has this number.
    static Connection* findConnection(std::uint64_t serial) noexcept;
    /// Under the lock of that connection. Returns an empty pointer when the handle has gone meanwhile.
    static Ptr find(std::uint64_t serial) noexcept;

    /// Returns the type of the data that goes through a handle of `hostType`; NOT_SET when there are no such handles.
    static Corvane_HostType getDataHostType(Corvane_HostType hostType) noexcept;

    /// For a column or parameter and a row, both from 1. `owner` has a host for that direction.
    LOB(std::int32_t column, std::int64_t row, Corvane_HostType hostType, Direction direction, const LocatorID& locator,
        ConnectionItem& owner)
    noexcept;
    /// A clone that is to outlive its result set: column 1, and `index` for its row.
    LOB(std::int64_t index, const LOB& source, ConnectionItem& owner) noexcept;
    LOB(const LOB&) = delete;
    LOB& operator=(const LOB&) = delete;
    ~LOB() = default;

    /// What the application's variable holds.
    LOBData variable() const noexcept { return {m_serial, &m_owner}; }
    std::uint64_t getSerial() const noexcept { return m_serial; }
    ConnectionItem& getOwner() const noexcept { return m_owner; }
    LOBHost& getHost() const noexcept;
    std::int32_t getColumn() const noexcept { return m_column; }
    std::int64_t getRow() const noexcept { return m_row; }
    const LocatorID& getLocator() const noexcept { return m_locator; }
    Corvane_HostType getDataHostType() const noexcept { return getDataHostType(m_hostType); }
    Direction getDirection() const noexcept { return m_direction; }

    bool isOpen() const noexcept { return m_state == State::Open; }
    void invalidate() noexcept { m_state = State::Invalid; }
    /// From 1; 0 after a failed read, a close, or a write without an indicator.
    long long getPosition() const noexcept { return m_position; }

    /// Sends a piece. With an `encoding` it is a text, whatever the handle's type.
    Corvane_Retcode putData(const void* data, const long long* indicator, std::optional<Encoding> encoding);

    /// Reads from `position`, or without one goes on. The indicator may be null.
    Corvane_Retcode getData(void* buffer, long long* indicator, long long size, std::optional<long long> position,
                            bool terminate);
    /// Reads all of it, and leaves the position alone.
    Corvane_Retcode getAllData(void* buffer, long long& length, long long size);
    /// Searches, and unless `size` is below 1 reads from there. `found`, which may be null, gets the position of the
    /// pattern, or after a read the one after the data.
    Corvane_Retcode getData(void* buffer, long long* indicator, long long size, long long startPosition,
                            const void* pattern, long long patternLength, long long* found, bool terminate);
    /// Returns bytes for a BLOB handle, else characters; -1 after a failure.
    long long getLength();

    /// It is closed afterwards, whatever the result. The caller holds a reference: the host may let go of it.
    Corvane_Retcode close();

private:
    friend class LOBHost;
    friend zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceLOBData& data);

    // A host has its handles in the table for as long as it owns them.
    void enterTable() noexcept;
    void leaveTable() noexcept;
    static LOB* lookUp(std::uint64_t serial) noexcept;

    /// Returns null, with the error, for a handle that is for writing.
    ReadLOBHost* readHost() const;

    const std::uint64_t m_serial;
    const std::int32_t m_column;
    const std::int64_t m_row;
    const LocatorID m_locator;
    const Corvane_HostType m_hostType;
    const Direction m_direction;
    ConnectionItem& m_owner;
    bool m_isClone = false;
    State m_state = State::Open;
    long long m_position = 1;

    // The chain of the table, under its mutex.
    LOB* m_next = nullptr;
    LOB** m_link = nullptr;  ///< What points to this handle.
};

/// Prints the handle of an application's variable, which may be null or unaligned.
struct TraceLOBData {
    const void* variable;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceLOBData& data);

}  // namespace Corvane
