#pragma once

#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/connection/TextChanges.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSetMetaData.hpp"
#include "Interfaces/Corvane/impl/routing/PartitionTree.hpp"
#include "Interfaces/Corvane/impl/statement/ColumnDescription.hpp"
#include "Interfaces/Corvane/impl/statement/ParameterMetaData.hpp"
#include "Interfaces/Corvane/impl/statement/SqlText.hpp"
#include "Interfaces/Corvane/impl/support/RoutingTarget.hpp"

namespace Corvane {

struct Diagnostics;
struct ReplyContents;

/// All that is known about a prepared text: its descriptions, its id on each session that has prepared it, and where
/// its tables lie. Statements and the cache share it, under the lock of the connection, which it must not outlive.
class ParseInfo final : public ParameterMetaData, public ResultSetMetaData {
public:
    using FunctionCode = Communication::Protocol::FunctionCodeEnum;
    using Target = SiteTypeReplicaRoleVolumeID;

    using ParameterMetaData::getConnection;

    /// For a text that is about to be prepared. Throws `zemtc::bad_alloc`.
    ParseInfo(Connection& connection, const SqlText& text, std::uint8_t forcedSite);
    /// Drops the statement on the server, so that reply processing must not let go of the last reference.
    ~ParseInfo() override;

    const SqlText& text() const noexcept { return m_text; }
    /// The site that the statement must run on, or `ClientInfo::NO_FORCED_SITE`.
    std::uint8_t getForcedSite() const noexcept { return m_forcedSite; }
    FunctionCode getFunctionCode() const noexcept { return m_functionCode; }
    /// Whether an execution may write.
    bool isUpdateCommand() const noexcept;
    /// Empty for a statement that describes no result.
    const ColumnDescription::Ptr& columns() const noexcept { return m_columns; }

    const char* getStatementHashDirect() const noexcept override { return m_text.hash().c_str(); }
    const char* getStatementHashDirectRS() const override { return getStatementHashDirect(); }
    std::int32_t getColumnCount() const override;
    const Conversion::Translator* getColumnTranslator(std::uint64_t column) const override;

    // ---- What the server says. Errors go to `item`; a failure, also an exception, changes no description.

    /// Takes all of the reply to a PREPARE. After a failure the id is dropped. `encryptionChanges` is the connection's
    /// count from before the request: another connection may have changed the encryption meanwhile.
    bool takePrepareReply(const ReplyContents& reply, std::uint32_t encryptionChanges, ConnectionItem& item);
    /// Takes the metadata parts that the reply to an outdated EXECUTE holds, and its statement id if it has one.
    bool takeRenewedMetadata(const ReplyContents& reply, ConnectionItem& item);

    /// Makes the descriptions anew of which `hasOutdatedKeys` holds. Sends nothing but questions for keys.
    bool renewKeys(ConnectionItem& item);
    /// Whether a PREPARE would find the same tables as the last one: the schema and the user are still those.
    bool isInItsContext() const noexcept;
    /// Whether this program has changed the encryption of columns since the text was prepared, and a new PREPARE would
    /// tell whether that concerns its parameters.
    bool precedesEncryption() const noexcept;

    // ---- Statement ids. One is valid as long as its session belongs to the connection.

    /// Returns the id on that session; its `connectionID` is 0 when the statement is not prepared there.
    StatementID getStatementID(std::int32_t connectionID) const noexcept;
    /// Drops the ids on all sessions but one; 0 spares none.
    void dropStatementIDsExcept(std::int32_t connectionID) noexcept;

    // ---- Routing

    /// Takes the TABLE LOCATION and PARTITION INFO parts of a reply, and returns whether it has any.
    bool takeRouting(const ReplyContents& reply);
    void handleTableLocation(const Communication::Protocol::Part& part);
    /// The first part of a reply replaces all that was known.
    void handlePartitionInformation(const Communication::Protocol::Part& part, bool isFirst);
    void clearLocation() noexcept;
    const zemtc::set<Target>& locations() const noexcept { return m_locations; }
    const PartitionTree& partitions() const noexcept { return m_partitions; }
    /// Returns the server of a row's partition, if that can be told. See `PartitionTree::route`.
    std::optional<Target> computeSiteTypeReplicaRoleVolumeID(const BoundRow& row) {
        const Target* const target = m_partitions.route(row);
        return target != nullptr ? std::optional(*target) : std::nullopt;
    }

    /// Choose for an execution as the functions of `Connection` with these names do.
    std::optional<std::int32_t> selectPhysicalConnection(Diagnostics& diagnostics);
    std::optional<std::int32_t> selectPhysicalConnection(const Target& target, Diagnostics& diagnostics);
    bool getAllPhysicalConnections(zemtc::set<std::int32_t>& ids, Diagnostics& diagnostics);

private:
    class Setting;

    bool takeDescriptions(const ReplyContents& reply, bool isComplete, ConnectionItem& item);
    void storeStatementID(const StatementID& id);
    void traceRouting(std::int32_t connectionID) const;
    void drop(const StatementID& id) noexcept;
    template <class Use>
    auto withLocations(const Use& use);

    SqlText m_text;
    std::uint8_t m_forcedSite;
    FunctionCode m_functionCode = FunctionCode::NIL;
    TextChanges m_changesBefore;  ///< Those of the connection when the text was last prepared.
    ColumnDescription::Ptr m_columns;
    zemtc::vector<StatementID> m_statementIDs;  ///< At most one for each session.

    zemtc::set<Target> m_locations;
    std::uint32_t m_locationIndex;  ///< The choice among `m_locations`, kept between executions.
    bool m_locationsCleared = false;
    PartitionTree m_partitions;
};

}  // namespace Corvane
