#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOBHost.hpp"

namespace Corvane {

class Connection;

/// The large objects that outlive their result sets. They belong to the connection, until they are closed or its
/// transaction is ended. The server needs the cursor of a result for as long as one of its values is read, so the close
/// of that cursor waits for the last of them.
class KeptLOBs final : public ReadLOBHost {
public:
    explicit KeptLOBs(Connection& connection) noexcept;

    /// Keeps clones of a handle and of its read-LOB, and returns the variable for them. Throws `zemtc::bad_alloc`, and
    /// has kept nothing then.
    LOBData registerKeepAliveLOB(const LOB& lob, const Conversion::ReadLOB& readLOB, const ResultSetID& id, bool quiet);

    bool needSession(std::int32_t id) const noexcept;
    /// Returns whether a value of this result is kept. The cursor is then closed with the last of them.
    bool postponeClose(const ResultSetID& id) noexcept;

    /// Closes them all, and the cursors that have waited for that. No request commits.
    void closeAll();
    /// Forgets all, without a word to the server.
    void clear() noexcept;

    Corvane_Retcode getData(LOB& lob, const LOBTarget& target, long long& position) override;
    Corvane_Retcode findPattern(LOB& lob, const LOBPattern& pattern, long long& found) override;
    long long getLength(LOB& lob) override;
    /// Also frees the handle.
    Corvane_Retcode closeLOB(LOB& lob) override;
    const char* getStatementHashDirectForLOB() const override { return nullptr; }

private:
    struct Cursor {
        std::uint64_t count = 0;  ///< Of its kept values.
        bool closePending = false;
    };

    Connection& m_connection;
    zemtc::map<ResultSetID, Cursor> m_cursors;
};

}  // namespace Corvane
