// The application's view of the rows that a result set is on: it fetches them into the bound columns, and reads
// single values.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOBHost.hpp"

namespace Corvane {

class HeapResultSetPart;
class ResultSet;
struct Parameter;

namespace Conversion {
class Translator;
}

/// A member of its result set. Errors of a value go to its own diagnostics, those of the cursor to the result set's.
/// It hosts the large objects of the rows that the cursor is on; the owner of their handles is the result set.
class RowSet final : public ConnectionItem, public ReadLOBHost {
public:
    /// As a row number: the row that the cursor is on.
    static constexpr std::int64_t CURRENT_ROW = -1;

    explicit RowSet(ResultSet& resultSet);
    ~RowSet() override;

    /// As `ResultSet::fetch`. Unless the result is CORVANE_OK, the diagnostics become a copy of the result set's.
    Corvane_Retcode fetch();

    /// Converts a column (from 1) of the current row into `data`. Further calls for the same column go on where the
    /// last piece of a text or binary value has ended, until CORVANE_NO_DATA_FOUND; `startPosition` (from 1) names
    /// another place. It and `lengthIndicator` may be null. `row` must be one of the rows of the last fetch; it chooses
    /// among the values of a LOB column only. For those `startPosition` moves past the data, and `existingLOBOnly`
    /// forbids looking at the row.
    Corvane_Retcode getObject(std::int32_t column, void* data, long long size, Corvane_HostType hostType,
                              long long* lengthIndicator, bool terminate, long long* startPosition = nullptr,
                              std::int64_t row = CURRENT_ROW, bool existingLOBOnly = false);

    std::int64_t getDefaultRow() const noexcept;

    /// The current row has changed: the next read of any column begins at the start of its value.
    void resetReadPosition() noexcept { m_nextPiecePosition = 1; }
    /// The cursor has left its rows: their large objects end, with the application's handles.
    void releaseLOBs() noexcept {
        clearLOBs();
        clearReadLOBs();
    }

    // ---- RowSetLOBs.cpp

    ReadLOBHost* getGetvalHost() override { return this; }
    Corvane_Retcode getData(LOB& lob, const LOBTarget& target, long long& position) override;
    Corvane_Retcode findPattern(LOB& lob, const LOBPattern& pattern, long long& found) override;
    long long getLength(LOB& lob) override;
    Corvane_Retcode closeLOB(LOB& lob) override;
    Corvane_Retcode setKeepAlive(bool keepAlive, LOB& lob, LOBData& variable, bool quiet) override;
    const char* getStatementHashDirectForLOB() const override;

private:
    Corvane_Retcode readColumn(std::int32_t column, const Parameter& target, std::int64_t row, bool existingLOBOnly);
    /// Returns the rows with their walker on the current one, or null with the error.
    HeapResultSetPart* getCurrentData();
    Corvane_Retcode readPlainValue(std::int32_t column, const Conversion::Translator& translator,
                                   const Parameter& target);
    Corvane_Retcode readLOBValue(const Conversion::Translator& translator, const Parameter& target, std::int64_t row,
                                 bool existingLOBOnly);
    void seek(std::int32_t column, const long long* startPosition);
    void tracePosition(std::int64_t position) const;
    void traceValue(const Conversion::Translator& translator, const Parameter& target, long long indicator,
                    Corvane_Retcode result) const;

    ResultSet& m_resultSet;
    std::int32_t m_currentColumn = 0;      ///< Of the last read.
    std::int64_t m_nextPiecePosition = 1;  ///< Where the next piece of that column begins.
};

}  // namespace Corvane
