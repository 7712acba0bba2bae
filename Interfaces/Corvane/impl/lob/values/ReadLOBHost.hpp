#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/lob/values/LOBHost.hpp"

namespace Corvane {

struct LOBData;
struct LOBPattern;
struct LOBTarget;
struct Parameter;

namespace Conversion {
class ColumnSource;
class ReadLOB;
class Translator;
}  // namespace Conversion

/// Owns the read-LOBs of a row set, of a statement's output or of a connection, and has the one read loop and the one
/// search for all three. Its bodies send requests, and so lie one folder up.
///
/// A lost session may clear a host in the middle of a request, so whoever reads holds a reference.
class ReadLOBHost : public virtual LOBHost {
public:
    using ReadLOBPtr = zemtc::shared_ptr<Conversion::ReadLOB>;

    // ---- What a handle asks of its host. None of them makes a read-LOB.

    /// Reads from `position` (from 1), which moves past the data.
    virtual Corvane_Retcode getData(LOB& lob, const LOBTarget& target, long long& position);
    /// Sets `found` to the first position of the pattern, or returns CORVANE_NO_DATA_FOUND.
    virtual Corvane_Retcode findPattern(LOB& lob, const LOBPattern& pattern, long long& found) = 0;
    /// Returns -1 after a failure.
    virtual long long getLength(LOB& lob);
    /// Where that is possible, gives a clone of the value to the connection, and makes `variable` name it. Throws
    /// `zemtc::bad_alloc`.
    virtual Corvane_Retcode setKeepAlive(bool keepAlive, LOB& lob, LOBData& variable, bool quiet);
    Corvane_Retcode closeLOB(LOB& lob) override;

    /// A value of a row, and where it is to go.
    struct ValueRead {
        const Conversion::Translator& translator;
        Conversion::ColumnSource* row;  ///< Null when only a read-LOB that exists may be used.
        std::int64_t rowNumber;
        std::uint32_t packetSize;  ///< The statement's.
        const Parameter& binding;  ///< For its host type, its length and its terminator.
        void* buffer;
        long long& indicator;  ///< Holds 0, or CORVANE_KEEPALIVE_LOB.
    };
    /// Reads from `position`, which moves past the data; for a LOB host type it makes a handle, whose owner is
    /// `item`. That has no error when the call begins. Throws nothing.
    Corvane_Retcode readValue(const ValueRead& read, long long& position, ConnectionItem& item);

    /// Frees the read-LOBs.
    void clearReadLOBs() noexcept;

protected:
    explicit ReadLOBHost(zemtc::allocator& allocator) noexcept;
    ~ReadLOBHost() override;

    /// Takes the place of one with the same column and row. Throws `zemtc::bad_alloc`.
    void addReadLOB(const ReadLOBPtr& readLOB);
    /// Returns an empty pointer when there is none.
    ReadLOBPtr getReadLOB(std::int32_t column, std::int64_t row) const noexcept;
    /// The same, with the error.
    ReadLOBPtr requireReadLOB(std::int32_t column, std::int64_t row) const;
    void removeReadLOB(const Conversion::ReadLOB& readLOB) noexcept;

    /// The body of `findPattern`. `observer` takes the statistics of the reply.
    Corvane_Retcode search(const LOB& lob, const LOBPattern& pattern, long long& found, ConnectionItem& observer);

private:
    /// Returns an empty pointer for a NULL, and after an error.
    ReadLOBPtr openReadLOB(const ValueRead& read, ConnectionItem& item);

    zemtc::map<LOBKey, ReadLOBPtr> m_readLOBs;
};

}  // namespace Corvane
