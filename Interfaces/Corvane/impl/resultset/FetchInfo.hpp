// The fetch context of one cursor on the server: its id, its columns, and the FETCH requests that bring its rows.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSetMetaData.hpp"
#include "zemt/shared_ptr.hpp"

namespace Corvane {

class ColumnDescription;
class Statement;

/// A member of its result set, and the metadata that this hands out. Its diagnostics are those of the last FETCH alone.
/// Fetch warnings are dropped unless the setting "allowFetchWarnings" is on. No operation throws.
class FetchInfo final : public ConnectionItem, public ResultSetMetaData {
public:
    /// `columns` must not be empty. The statement outlives the object.
    FetchInfo(Statement& statement, const ResultSetID& id, zemtc::shared_ptr<const ColumnDescription> columns);
    ~FetchInfo() override;

    const ResultSetID& getResultSetID() const noexcept { return m_resultSetID; }
    const ColumnDescription& columns() const noexcept { return *m_columns; }
    bool hasLOBColumn() const;

    std::int32_t getColumnCount() const override;
    const Conversion::Translator* getColumnTranslator(std::uint64_t column) const override;
    const char* getStatementHashDirectRS() const override;

    /// Asks for the next `fetchSize` rows and waits for them. Unlike `Connection::vexaexecute` it succeeds only when
    /// the reply holds no error.
    Corvane_Retcode executeFetchNext(std::int64_t fetchSize, ReplyPacket& reply);
    /// The same in two halves. In between the session can carry nothing else.
    Corvane_Retcode sendPrefetchNext(std::int64_t fetchSize);
    Corvane_Retcode receivePrefetchedRows(ReplyPacket& reply);

    /// Whether the last FETCH has got as far as being handed to its session, so that the cursor may have moved.
    bool wasFetchSent() const noexcept { return m_fetchSession != 0; }

private:
    /// Without a `reply` it only sends.
    Corvane_Retcode executeFetchCommand(std::int64_t fetchSize, ReplyPacket* reply);
    Corvane_Retcode buildAndSend(std::int64_t fetchSize, ReplyPacket* reply);
    Corvane_Retcode judge(Corvane_Retcode result);

    Statement& m_statement;
    const ResultSetID m_resultSetID;
    const zemtc::shared_ptr<const ColumnDescription> m_columns;
    std::int32_t m_fetchSession = 0;  ///< That the last FETCH has gone to; 0 when it was not sent.
    bool m_wasSentWithCommit = false;
};

}  // namespace Corvane
