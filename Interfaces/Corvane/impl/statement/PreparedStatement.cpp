// Preparing and binding. PreparedStatementExecute.cpp runs the statement.
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/Parameter.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/itab/ItabReader.hpp"
#include "Interfaces/Corvane/impl/itab/ItabWriter.hpp"
#include "Interfaces/Corvane/impl/statement/Attempts.hpp"
#include "Interfaces/Corvane/impl/statement/DataAtExecute.hpp"
#include "Interfaces/Corvane/impl/statement/OutputValues.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfoCache.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/statement/TableParameters.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;

/// Up to here a parameter can be bound before the statement is known to have it.
constexpr std::uint32_t MAX_BLIND_INDEX = 32767;

static_assert(PreparedStatement::NO_SCALE == Conversion::NO_SCALE);

}  // namespace

PreparedStatement::PreparedStatement(Connection& connection)
    : Statement(connection), m_bindings(getAllocator()), m_outputParameterHash(getAllocator()) {}

PreparedStatement::~PreparedStatement() {
    closeItabs();
    m_pieces.reset();
    m_lobs.clear();
}

bool PreparedStatement::isWaitingForData() const noexcept {
    return m_pieces || (m_tables && m_tables->isWaiting());
}

bool PreparedStatement::needsSession(std::int32_t id) const noexcept {
    return isWaitingForData() || m_itabWriter || m_itabReader || Statement::needsSession(id);
}

void PreparedStatement::resetResults() noexcept {
    m_lobs.clear();
    Statement::resetResults();
    if (m_output) {
        m_output->clear();
    }
    m_outputTruncated = false;
    m_outputParameterHash.clear();
}

void PreparedStatement::unprepare() noexcept {
    closeItabs();
    m_executions = Executions::Any;
    Statement::unprepare();
    if (m_tables) {
        m_tables->clear();
    }
}

TableParameters& PreparedStatement::tables() {
    if (!m_tables) {
        m_tables = zemtc::make_auto<TableParameters>(getAllocator(), *this);
    }
    return *m_tables;
}

// ---- Preparing

Corvane_Retcode PreparedStatement::prepare(const char* sql, long long length, Encoding encoding,
                                           const char* maskedSqlForTrace) {
    const TracedCall call(streamerOf(*this), "PreparedStatement::prepare", this);
    return call.returns(connection().guardTransaction(m_diag, [&] {
        resetDiagnostics();
        if (isWaitingForData()) {
            error().setRuntimeError(*this, ErrorCode::DataAtExecuteExpected);
            return CORVANE_NOT_OK;
        }
        resetResults();
        unprepare();
        return setText(sql, length, encoding, maskedSqlForTrace) ? prepareText() : CORVANE_NOT_OK;
    }));
}

Corvane_Retcode PreparedStatement::prepareText() {
    traceCommand("::PREPARE ");
    const std::uint8_t forcedSite = connection().clientInfo().getForceRoutedSite();
    const auto cache = [&] { return isInternal() || m_text.isMasked() ? nullptr : connection().getParseInfoCache(); };
    if (cache() != nullptr) {
        if (m_parseInfo = cache()->find(m_text.bytes(), forcedSite); m_parseInfo) {
            TRACE_LINE(this, SQL_INFO, "FOUND IN STATEMENT CACHE");
            return CORVANE_OK;
        }
    }
    auto parseInfo = zemtc::make_shared<ParseInfo>(getAllocator(), connection(), m_text, forcedSite);
    std::int32_t connectionID = 0;
    if (!sendPrepare(*parseInfo, connectionID, /*timeout=*/0)) {
        return error().getReturnCode();
    }
    if (cache() != nullptr) {
        cache()->add(parseInfo);
    }
    m_parseInfo = std::move(parseInfo);
    return m_diag.isWarning() ? CORVANE_SUCCESS_WITH_INFO : CORVANE_OK;
}

// The id 0 leaves the choice of the session open.
bool PreparedStatement::sendPrepare(ParseInfo& parseInfo, std::int32_t& connectionID, std::uint32_t timeout) {
    const std::uint32_t encryptionChanges = connection().textChanges().ofEncryption;
    ReplyPacket reply;
    Attempts attempts(Attempts::Kind::Prepare, *this, parseInfo, timeout);
    attempts.stayOn(connectionID);
    attempts.run(reply, [&](StatementRequest& request) {
        return request.addCommand(parseInfo.text().bytes()) && request.joinIfDue();
    });
    if (error() || !parseInfo.takePrepareReply(ReplyContents(reply), encryptionChanges, *this)) {
        return false;
    }
    connectionID = attempts.connectionID();
    TRACE_LINE(this, SQL_INFO, "PREPARED: " << parseInfo.getStatementID(connectionID));
    return true;
}

bool PreparedStatement::reprepare(std::int32_t& connectionID, std::uint32_t timeout) {
    const TracedCall call(streamerOf(*this), "PreparedStatement::reprepare", this);
    traceCommand("::PREPARE ");
    if (!sendPrepare(*m_parseInfo, connectionID, timeout)) {
        return call.returns(false);
    }
    connection().updatePrimaryConnectIDIfNecessaryAfterReprepare(connectionID);
    return call.returns(true);
}

bool PreparedStatement::isOutdated() const noexcept {
    const Error& errors = m_diag.errors;
    for (std::size_t index = 0; index < errors.recordCount(); ++index) {
        if (errors.getErrorCode(index) != SqlCode::STALE_METADATA &&
            errors.getSeverity(index) != ErrorDetails::Warning) {
            return false;
        }
    }
    return static_cast<bool>(errors);
}

bool PreparedStatement::updateParseInfo(const ReplyContents& reply, std::uint32_t timeout) {
    const TracedCall call(streamerOf(*this), "PreparedStatement::updateParseInfo", this);
    KeptDiagnostics outdated(error(), KeptDiagnostics::Return::OnRequest);
    error().clear();

    const ParameterDescription::Ptr former = m_parseInfo->parameters();
    std::int32_t connectionID = reply.connectionID;
    const bool hasMetadata = reply.parameterMetadata.isValid() || reply.resultSetMetadata.isValid();
    m_parseInfo->dropStatementIDsExcept(hasMetadata ? connectionID : 0);
    const bool isRenewed =
        hasMetadata ? m_parseInfo->takeRenewedMetadata(reply, *this) : reprepare(connectionID, timeout);
    // Or each statement would learn of an encryption by a value in clear. A failure may be the lack of a key.
    if (!isRenewed || (m_parseInfo->parameters() != former && m_parseInfo->parameters()->isAnyEncrypted())) {
        connection().onDDL(EncryptionChange::OfColumns);
    }
    if (!isRenewed) {
        m_parseInfo->dropStatementIDsExcept(0);  // no id may be used with a description that is not its own
        return call.returns(false);
    }
    outdated.putBack();
    return call.returns(true);
}

// Statement ids on other sessions stay, unless the description that they belong to has changed.
bool PreparedStatement::refreshDescriptions(std::uint32_t timeout) {
    const bool precedes = m_parseInfo->precedesEncryption();
    if (!precedes && m_parseInfo->renewKeys(*this)) [[likely]] {
        return true;
    }
    if (!precedes && !m_parseInfo->isInItsContext()) {
        return false;
    }
    error().clear();  // a key that can't be had may be that of a column which is no more
    const ParameterDescription::Ptr former = m_parseInfo->parameters();
    std::int32_t connectionID = 0;
    if (!reprepare(connectionID, timeout)) {
        return false;
    }
    if (m_parseInfo->parameters() != former) {
        m_parseInfo->dropStatementIDsExcept(connectionID);
    }
    return true;
}

ParameterMetaData* PreparedStatement::getParameterMetaData() const noexcept {
    return m_parseInfo.get();
}

ResultSetMetaData* PreparedStatement::getResultSetMetaData() const noexcept {
    return m_parseInfo && m_parseInfo->getColumnCount() != 0 ? m_parseInfo.get() : nullptr;
}

Corvane_Retcode PreparedStatement::getSQL(const char*& sql, Encoding& encoding) const noexcept {
    if (m_text.isEmpty()) {
        return CORVANE_NO_DATA_FOUND;
    }
    sql = m_text.bytes().data();
    encoding = Encoding::CESU8;
    return CORVANE_OK;
}

// ---- Binding

Corvane_Retcode PreparedStatement::bindParameter(std::uint32_t index, Corvane_HostType type, const void* data,
                                                 long long* lengthIndicator, long long length, long long /*precision*/,
                                                 long long scale, bool terminate) {
    return bind(index, {.hostType = type,
                        .address = const_cast<void*>(data),
                        .indicators = lengthIndicator,
                        .length = length,
                        .scale = static_cast<std::int32_t>(std::clamp<long long>(scale, INT32_MIN, INT32_MAX)),
                        .terminate = terminate});
}

Corvane_Retcode PreparedStatement::bindParameterAddr(std::uint32_t index, Corvane_HostType type, const void* data,
                                                     long long* lengthIndicator, long long length, bool terminate,
                                                     bool isLastRowLob) {
    return bind(index, {.hostType = type,
                        .address = const_cast<void*>(data),
                        .indicators = lengthIndicator,
                        .length = length,
                        .addressBound = true,
                        .terminate = terminate,
                        .defersData = isLastRowLob});
}

Corvane_Retcode PreparedStatement::bind(std::uint32_t index, const Parameter& binding) {
    const std::size_t parameterCount = m_parseInfo ? m_parseInfo->parameters()->size() : 0;
    if (m_pieces) {
        error().setRuntimeError(*this, ErrorCode::DataAtExecuteExpected);
    } else if (index == 0) {
        error().setRuntimeError(*this, ErrorCode::ParameterIndexZero);
    } else if (index > MAX_BLIND_INDEX && index > parameterCount) {
        error().setRuntimeError(*this, ErrorCode::InvalidParameterIndexWithValue, index);
    } else if (binding.length < 0) {
        error().setRuntimeError(*this, ErrorCode::NegativeBufferLength, index, binding.length);
    } else {
        return guarded(*this, error(), [&] {
            if (index > m_bindings.size()) {
                m_bindings.resize(index);
            }
            m_bindings[index - 1] = binding;
            return CORVANE_OK;
        });
    }
    return CORVANE_NOT_OK;
}

const Parameter* PreparedStatement::findBinding(std::uint32_t index) const noexcept {
    return index - 1 < m_bindings.size() && m_bindings[index - 1].isBound() ? &m_bindings[index - 1] : nullptr;
}

BoundRow PreparedStatement::boundRow(std::uint32_t row) const noexcept {
    return {{m_bindings.data(), m_bindings.size()}, row, static_cast<long long>(m_bindingType)};
}

std::optional<std::int32_t> PreparedStatement::selectPhysicalConnection() {
    const std::optional<ParseInfo::Target> target = m_parseInfo->getForcedSite() == ClientInfo::NO_FORCED_SITE
                                                        ? m_parseInfo->computeSiteTypeReplicaRoleVolumeID(boundRow(0))
                                                        : std::nullopt;
    return target ? m_parseInfo->selectPhysicalConnection(*target, m_diag)
                  : m_parseInfo->selectPhysicalConnection(m_diag);
}

bool PreparedStatement::checkInputsBound() {
    const ParameterDescription& parameters = *m_parseInfo->parameters();
    for (std::uint32_t index = 1; index <= parameters.size(); ++index) {
        if (parameters.isInput(index) && findBinding(index) == nullptr) {
            error().setRuntimeError(*this, ErrorCode::NotBound, index);
            return false;
        }
    }
    limitLengths(parameters, 1, static_cast<std::uint32_t>(parameters.size()),
                 isArrayExecution() && m_bindingType == 0);
    return true;
}

// What an output parameter has received may have been cut, and its indicator then names the whole length.
void PreparedStatement::limitLengths(const ParameterDescription& parameters, std::uint32_t firstIndex,
                                     std::uint32_t count, bool isArray) noexcept {
    const auto end = static_cast<std::uint32_t>(std::min<std::size_t>(firstIndex + count, m_bindings.size() + 1));
    for (std::uint32_t index = firstIndex; index < end; ++index) {
        Parameter& binding = m_bindings[index - 1];
        binding.endsAtLength = parameters.isOutput(index) || (isArray && !binding.addressBound);
    }
}

Corvane_Retcode PreparedStatement::clearParameters(bool unbind, bool closeLOBs) {
    if (m_pieces || closeLOBs) {
        m_pieces.reset();
        m_lobs.clear();
    }
    if (m_tables) {
        m_tables->setWaiting(false);
    }
    if (m_output) {
        m_output->clear();
    }
    if (unbind) {
        m_bindings.clear();
    }
    return CORVANE_OK;
}

Corvane_Retcode PreparedStatement::setTableParameter(std::uint32_t index, long long rowCount, bool isLast,
                                                     std::uint64_t rowSize) {
    const bool isSupported = connection().settings().tableInputParameterSupport;
    if (!isSupported || !m_parseInfo) {
        error().setRuntimeError(*this, isSupported ? ErrorCode::NotPrepared : ErrorCode::TableParametersNotSupported);
        return CORVANE_NOT_OK;
    }
    return guarded(*this, error(), [&] {
        return tables().set(*m_parseInfo->parameters(), index, rowCount, isLast, rowSize) ? CORVANE_OK : CORVANE_NOT_OK;
    });
}

}  // namespace Corvane
