#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"

#include <algorithm>
#include <mutex>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/RoutingParts.hpp"

namespace Corvane {

namespace Protocol = Communication::Protocol;

ParseInfo::ParseInfo(Connection& connection, const SqlText& text, std::uint8_t forcedSite)
    : ParameterMetaData(connection),
      ResultSetMetaData(connection),
      m_text(text),
      m_forcedSite(forcedSite),
      m_statementIDs(connection.getAllocator()),
      m_locations(connection.getAllocator()),
      m_locationIndex(Connection::NO_LOCATION_INDEX),
      m_partitions(connection, connection.settings().chopBlanksInput) {}

ParseInfo::~ParseInfo() {
    const std::lock_guard lock(getConnection());
    dropStatementIDsExcept(0);
}

bool ParseInfo::isUpdateCommand() const noexcept {
    switch (m_functionCode) {
    case FunctionCode::INSERT:
    case FunctionCode::UPDATE:
    case FunctionCode::DELETE:
    case FunctionCode::SELECT_FOR_UPDATE:
    case FunctionCode::EXPLAIN:
    case FunctionCode::PROCEDURE_CALL:
    case FunctionCode::PROCEDURE_CALL_WITH_RESULTSET: return true;
    default: return false;
    }
}

std::int32_t ParseInfo::getColumnCount() const {
    return m_columns ? static_cast<std::int32_t>(m_columns->size()) : 0;
}

const Conversion::Translator* ParseInfo::getColumnTranslator(std::uint64_t column) const {
    return m_columns ? m_columns->find(column) : nullptr;
}

// ---- What the server says

bool ParseInfo::takePrepareReply(const ReplyContents& reply, std::uint32_t encryptionChanges, ConnectionItem& item) {
    const StatementID id = reply.getStatementID();
    if (id.isNull()) {
        item.error().setRuntimeError(item, ErrorCode::InvalidReplyPacket);
        return false;
    }
    if (!takeDescriptions(reply, /*isComplete=*/true, item)) {
        return false;
    }
    m_changesBefore = {.ofEncryption = encryptionChanges, .ofContext = getConnection().textChanges().ofContext};
    m_functionCode = reply.functionCode;
    takeRouting(reply);
    return true;
}

bool ParseInfo::takeRenewedMetadata(const ReplyContents& reply, ConnectionItem& item) {
    if (!takeDescriptions(reply, /*isComplete=*/false, item)) {
        return false;
    }
    takeRouting(reply);
    return true;
}

// Takes the reply's id with the descriptions that belong to it, or neither. In a reply that `isComplete`, an absent
// part says that there is nothing to describe.
bool ParseInfo::takeDescriptions(const ReplyContents& reply, bool isComplete, ConnectionItem& item) {
    const auto renew = [&]<class Description>(zemtc::shared_ptr<const Description>& description,
                                              const Protocol::Part& part) {
        if (!description || !description->isMadeFrom(part, getConnection())) {
            description = Description::create(part, item);
        }
        return static_cast<bool>(description);
    };
    const StatementID id = reply.getStatementID();
    const auto dropUnlessKnown = [&] {
        if (id != getStatementID(id.connectionID)) {
            drop(id);
        }
    };

    ParameterDescription::Ptr parameters = m_parameters;
    ColumnDescription::Ptr columns = isComplete && !reply.resultSetMetadata.isValid() ? nullptr : m_columns;
    try {
        if (((isComplete || reply.parameterMetadata.isValid()) && !renew(parameters, reply.parameterMetadata)) ||
            (reply.resultSetMetadata.isValid() && !renew(columns, reply.resultSetMetadata))) {
            dropUnlessKnown();
            return false;
        }
        // A PREPARE that has fallen back to another session may find the statement prepared there. That id stays: a
        // packet of a split batch that is not sent yet may name it.
        const bool isKnownToSession = isComplete && parameters == m_parameters && columns == m_columns &&
                                      getStatementID(id.connectionID).connectionID != 0;
        if (isKnownToSession) {
            dropUnlessKnown();
        } else if (!id.isNull()) {
            storeStatementID(id);
        }
    } catch (...) {
        dropUnlessKnown();
        throw;
    }
    // The tree outlasts a description, but must not go on reading a value that has become a secret.
    if (parameters != m_parameters && parameters->isAnyEncrypted()) {
        m_partitions.clear();
    }
    m_parameters = std::move(parameters);
    m_columns = std::move(columns);
    return true;
}

bool ParseInfo::renewKeys(ConnectionItem& item) {
    const auto renew = [&]<class Description>(zemtc::shared_ptr<const Description>& description) {
        if (!description || !description->hasOutdatedKeys(getConnection())) [[likely]] {
            return true;
        }
        zemtc::shared_ptr<const Description> renewed = Description::create(description->source(), item);
        const bool isMade = static_cast<bool>(renewed);
        if (isMade) {
            description = std::move(renewed);
        }
        return isMade;
    };
    return renew(m_parameters) && renew(m_columns);
}

bool ParseInfo::isInItsContext() const noexcept {
    return getConnection().textChanges().ofContext == m_changesBefore.ofContext;
}

bool ParseInfo::precedesEncryption() const noexcept {
    return getConnection().textChanges().ofEncryption != m_changesBefore.ofEncryption && isInItsContext() &&
           m_parameters->size() != 0;
}

// ---- Statement ids

StatementID ParseInfo::getStatementID(std::int32_t connectionID) const noexcept {
    const auto found = std::find_if(m_statementIDs.begin(), m_statementIDs.end(),
                                    [&](const StatementID& id) { return id.connectionID == connectionID; });
    const bool isValid = found != m_statementIDs.end() && getConnection().sessions().find(connectionID) != nullptr;
    return isValid ? *found : StatementID();
}

void ParseInfo::storeStatementID(const StatementID& id) {
    const StatementID replaced = getStatementID(id.connectionID);
    const auto isObsolete = [&](const StatementID& known) {
        return known.connectionID == id.connectionID || getConnection().sessions().find(known.connectionID) == nullptr;
    };
    m_statementIDs.erase(std::remove_if(m_statementIDs.begin(), m_statementIDs.end(), isObsolete),
                         m_statementIDs.end());
    m_statementIDs.push_back(id);
    if (replaced != id) {
        drop(replaced);
    }
}

void ParseInfo::dropStatementIDsExcept(std::int32_t connectionID) noexcept {
    for (std::size_t index = m_statementIDs.size(); index-- > 0;) {
        const StatementID id = m_statementIDs[index];
        if (id.connectionID != connectionID) {
            m_statementIDs.erase(m_statementIDs.begin() + static_cast<std::ptrdiff_t>(index));
            drop(id);
        }
    }
}

void ParseInfo::drop(const StatementID& id) noexcept {
    Connection& connection = getConnection();
    if (!id.isNull() && connection.sessions().find(id.connectionID) != nullptr) {
        // Nobody waits for the outcome. At worst the server keeps the statement until the session ends.
        Error ignored(connection.getAllocator());
        guarded(connection, ignored, [&] {
            connection.dropStatement(id);
            return CORVANE_OK;
        });
    }
}

// ---- Routing

/// What the partition tree sees of its statement.
class ParseInfo::Setting final : public PartitionSetting {
public:
    explicit Setting(ParseInfo& owner) noexcept : m_owner(owner), m_connection(owner.getConnection()) {}

    std::optional<PartitionColumn> describeParameter(std::int32_t index) const override {
        const ParameterDescription* const parameters = m_owner.m_parameters.get();
        const auto number = static_cast<std::uint32_t>(index);
        const Conversion::Translator* const translator = parameters != nullptr ? parameters->find(number) : nullptr;
        if (translator == nullptr) {
            return std::nullopt;
        }
        // With a table among the parameters, the server's indexes need not be ours.
        const bool isInRow = !parameters->hasTable() &&
                             std::binary_search(parameters->inputs().begin(), parameters->inputs().end(), number);
        return PartitionColumn{translator->getPrecision(), translator->getScale(),
                               isInRow && !translator->dataIsEncrypted()};
    }

    Target targetOf(ServerSiteReplicaVolumeID id) const override {
        return Target::getSiteTypeReplicaRoleVolumeID(id, m_connection.systemInfo());
    }
    bool isKnown(const Target& target) const override { return m_connection.systemInfo().isKnown(target); }
    std::uint32_t randomIndex(std::size_t count) override { return m_connection.randomIndex(count); }
    void addLocation(const Target& target) override { m_owner.m_locations.insert(target); }
    void clearLocations() override { m_owner.m_locations.clear(); }

private:
    ParseInfo& m_owner;
    Connection& m_connection;
};

bool ParseInfo::takeRouting(const ReplyContents& reply) {
    if (!reply.hasRouting) {
        return false;
    }
    zemtc::set<Target> former(getConnection().getAllocator());
    former.swap(m_locations);
    const std::uint32_t formerIndex = m_locationIndex;
    bool hasPartitions = false;
    reply.forEachPart([&](const Protocol::Part& part) {
        if (part.getPartKind() == Protocol::PartKindEnum::PARTITION_INFO) {
            handlePartitionInformation(part, !std::exchange(hasPartitions, true));
        } else if (part.getPartKind() == Protocol::PartKindEnum::TABLE_LOCATION && !hasPartitions) {
            handleTableLocation(part);
        }
    });
    if (m_locations == former) {  // each server on which the statement is prepared names them anew
        m_locationIndex = formerIndex;
    }
    traceRouting(reply.connectionID);
    return true;
}

void ParseInfo::traceRouting(std::int32_t connectionID) const {
    if (zemtc::ostream* const stream = traceStream(getConnection(), Channel::DISTRIBUTION_INFO)) {
        *stream << "STATEMENT ROUTING FROM CONNECTION " << connectionID << ", LOCATIONS: " << m_locations << zemtc::endl
                << m_partitions;
    }
}

void ParseInfo::handleTableLocation(const Protocol::Part& part) {
    clearLocation();
    Protocol::TableLocationPart entries(part);
    std::uint8_t site = 0;
    std::uint8_t replica = 0;
    std::int32_t volume = 0;
    for (bool more = true; more && entries.getSiteReplicaVolumeID(site, replica, volume) == Protocol::PI_OK;
         more = entries.next() == Protocol::PI_OK) {
        const ServerSiteReplicaVolumeID id(Protocol::packSiteReplicaVolumeID(site, replica, volume));
        m_locations.insert(Target::getSiteTypeReplicaRoleVolumeID(id, getConnection().systemInfo()));
    }
}

void ParseInfo::handlePartitionInformation(const Protocol::Part& part, bool isFirst) {
    if (isFirst) {
        clearLocation();
    }
    Setting setting(*this);
    m_partitions.addPartingNode(part, setting);
}

void ParseInfo::clearLocation() noexcept {
    m_locations.clear();
    m_partitions.clear();
    m_locationIndex = Connection::NO_LOCATION_INDEX;
    m_locationsCleared = true;
}

// Choosing a session may reconnect, which clears the locations. So they are lent out while the connection walks them.
template <class Use>
auto ParseInfo::withLocations(const Use& use) {
    zemtc::set<Target> lent(getConnection().getAllocator());
    lent.swap(m_locations);
    m_locationsCleared = false;
    const auto result = use(lent);
    if (!m_locationsCleared) {
        lent.swap(m_locations);
    }
    return result;
}

std::optional<std::int32_t> ParseInfo::selectPhysicalConnection(Diagnostics& diagnostics) {
    Connection& connection = getConnection();
    if (m_forcedSite != ClientInfo::NO_FORCED_SITE) {
        return connection.selectPhysicalConnectionForceRouted(diagnostics, m_forcedSite);
    }
    if (m_locations.empty()) {
        return connection.getPrimaryConnection();
    }
    return withLocations([&](const zemtc::set<Target>& locations) {
        return connection.selectPhysicalConnection(locations, m_locationIndex, isUpdateCommand(), diagnostics);
    });
}

std::optional<std::int32_t> ParseInfo::selectPhysicalConnection(const Target& target, Diagnostics& diagnostics) {
    return getConnection().selectPhysicalConnection(target, isUpdateCommand(), diagnostics);
}

bool ParseInfo::getAllPhysicalConnections(zemtc::set<std::int32_t>& ids, Diagnostics& diagnostics) {
    return withLocations([&](const zemtc::set<Target>& locations) {
        return getConnection().getAllPhysicalConnections(ids, locations, isUpdateCommand(), diagnostics);
    });
}

}  // namespace Corvane
