#include "Interfaces/Corvane/impl/statement/Results.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "protocol/StatementParts.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using Kind = Protocol::PartKindEnum;

/// What a result takes from its statement and from its RESULTSETOPTIONS, which may be a null view.
ResultSet::Origin originOf(const Statement& statement, const Protocol::Part& optionsPart) {
    ResultSet::Origin origin;
    origin.type = statement.getEffectiveResultSetType();
    origin.concurrency = statement.getResultSetConcurrencyType();
    origin.holdability = static_cast<CursorHoldability>(statement.getResultSetHoldability());
    origin.maxRows = statement.getMaxRows();
    origin.transactionCount = statement.getTransactionCount();
    if (optionsPart.isValid()) {
        Protocol::ResultSetOptionPart options(optionsPart);
        if (std::uint32_t age = 0; options.getMaxAge(age) == Protocol::PI_OK) {
            origin.cachedViewMaximumAge = age;
        }
        if (std::uint64_t timestamp = 0; options.getLastRefreshTimestamp(timestamp) == Protocol::PI_OK) {
            origin.cachedViewRefreshTimestamp = timestamp;
        }
    }
    return origin;
}

bool isRows(Protocol::PartKind kind) noexcept {
    return kind == Kind::RESULTSET || kind == Kind::COLUMN_RESULT || kind == Kind::ROWSLOTIMAGE_RESULT;
}

/// Runs a step of cleaning up, of whose failure nobody is to be told. The server frees what is left with the session.
template <class Step>
void quietly(Statement& statement, const Step& step) noexcept {
    Diagnostics ignored(statement.getAllocator(), /*useWarningAPI=*/false, /*useEnhancedWarnings=*/false);
    guarded(statement, ignored.errors, [&] {
        step(ignored);
        return CORVANE_OK;
    });
}

}  // namespace

Results::Results(Statement& statement) noexcept
    : m_statement(statement), m_results(statement.getAllocator()), m_parts(statement.getAllocator()) {}

Results::~Results() = default;

// Fills `m_parts`. The n-th metadata describes the n-th id, and options belong to the id before them. An id part may
// hold several ids: then all or none of them have rows after it. Where every id has rows, their order alone tells whose
// they are, also when they come first.
Results::Layout Results::sort(const ReplyContents& reply) {
    Layout layout;
    std::size_t rowsCount = 0;
    std::size_t firstOfPart = 0;  // of the ids in the latest id part
    std::size_t rowsOfPart = 0;   // since then
    const auto endPart = [&] {
        layout.isSound &= rowsOfPart == 0 || rowsOfPart == m_parts.size() - firstOfPart;
        firstOfPart = m_parts.size();
        rowsOfPart = 0;
    };
    m_parts.clear();
    reply.forEachPart([&](const Protocol::Part& part) {
        switch (part.getPartKind()) {
        case Kind::RESULTSETID: {
            endPart();
            Protocol::ResultSetIDPart ids(part);
            Parts parts;
            parts.id.connectionID = reply.connectionID;
            for (bool more = true; more && ids.getResultSetID(parts.id.bytes) == Protocol::PI_OK;
                 more = ids.next() == Protocol::PI_OK) {
                m_parts.push_back(parts);
            }
            break;
        }
        case Kind::RESULTSET:
        case Kind::COLUMN_RESULT:
        case Kind::ROWSLOTIMAGE_RESULT:
            if (const std::size_t owner = firstOfPart + rowsOfPart; owner < m_parts.size()) {
                m_parts[owner].rows = part;
            }
            ++rowsOfPart;
            ++rowsCount;
            break;
        case Kind::RESULTSETOPTIONS: (m_parts.empty() ? layout.leadingOptions : m_parts.back().options) = part; break;
        default: break;
        }
    });
    endPart();
    if (!layout.isSound && rowsCount == m_parts.size()) {
        layout.isSound = true;
        reply.forEachPart([&, owner = m_parts.begin()](const Protocol::Part& part) mutable {
            if (isRows(part.getPartKind())) {
                (owner++)->rows = part;
            }
        });
    }
    if (reply.resultSetMetadata.isValid()) {
        reply.forEachPart([&](const Protocol::Part& part) {
            if (part.getPartKind() == Kind::RESULTSETMETADATA && layout.metadataCount++ < m_parts.size()) {
                m_parts[layout.metadataCount - 1].metadata = part;
            }
        });
    }
    if (!m_parts.empty() && !m_parts.front().options.isValid()) {
        m_parts.front().options = layout.leadingOptions;
    }
    return layout;
}

Corvane_Retcode Results::take(const ReplyContents& reply, const ColumnDescription::Ptr& prepared) {
    const Corvane_Retcode result =
        m_statement.connection().guardTransaction(m_statement.diagnostics(), [&] { return create(reply, prepared); });
    if (!succeeded(result)) {
        const std::size_t created = m_results.size();
        destroy();
        closeCursorsFrom(created);
    }
    return result;
}

Corvane_Retcode Results::create(const ReplyContents& reply, const ColumnDescription::Ptr& prepared) {
    const Layout layout = sort(reply);
    const bool isDescribed =
        layout.metadataCount == m_parts.size() || (layout.metadataCount == 0 && m_parts.size() == 1 && prepared);
    if (!layout.isSound || !isDescribed) {
        m_statement.error().setRuntimeError(
            m_statement, layout.isSound ? ErrorCode::IncompleteResultDescription : ErrorCode::InvalidReplyPacket);
        return CORVANE_NOT_OK;
    }
    if (m_parts.empty() && layout.leadingOptions.isValid()) {
        addMetaResultSet(layout.leadingOptions);
    }
    m_results.reserve(m_parts.size());
    for (const Parts& parts : m_parts) {
        const bool isKnown =
            !parts.metadata.isValid() || (prepared && prepared->isMadeFrom(parts.metadata, m_statement.connection()));
        const ColumnDescription::Ptr columns =
            isKnown ? prepared : ColumnDescription::create(parts.metadata, m_statement);
        if (!columns || !succeeded(createResultSet(parts, columns, reply))) {
            return CORVANE_NOT_OK;
        }
    }
    return CORVANE_OK;
}

Corvane_Retcode Results::createResultSet(const Parts& parts, const ColumnDescription::Ptr& columns,
                                         const ReplyContents& reply) {
    ResultSet::Origin origin = originOf(m_statement, parts.options);
    origin.columns = columns;
    origin.id = parts.id;
    m_results.push_back(zemtc::make_auto<ResultSet>(m_statement.getAllocator(), m_statement, origin));
    ResultSet& result = *m_results.back();
    if (!m_firstColumns && columns->size() != 0) {
        m_firstColumns = columns;
    }
    if (parts.rows.isValid() && result.takeFirstRows(parts.rows) == CORVANE_NOT_OK) {
        m_statement.error().add(result.error());
        return CORVANE_NOT_OK;
    }
    if (const auto hash = reply.getReplayHash(ReplyContents::ReplayOption::ResultHash)) {
        result.addWorkloadReplayResultHash(*hash);
    }
    return CORVANE_OK;
}

void Results::addMetaResultSet(const Protocol::Part& options) {
    m_results.push_back(
        zemtc::make_auto<ResultSet>(m_statement.getAllocator(), m_statement, originOf(m_statement, options)));
}

void Results::discard(const ReplyContents& reply) {
    if (reply.hasCursors) {
        sort(reply);
        closeCursorsFrom(0);
    }
}

void Results::closeCursorsFrom(std::size_t first) {
    for (std::size_t index = first; index < m_parts.size(); ++index) {
        const Parts& parts = m_parts[index];
        if (!parts.rows.hasAttribute(Protocol::PartAttributesEnum::RESULTSET_CLOSED)) {
            quietly(m_statement, [&](Diagnostics& ignored) {
                m_statement.connection().closeCursor(parts.id, ignored, /*statement=*/nullptr);
            });
        }
    }
}

bool Results::needSession(std::int32_t id) const noexcept {
    return std::any_of(m_results.begin(), m_results.end(), [=](const zemtc::auto_ptr<ResultSet>& result) {
        return result->getResultSetID().connectionID == id;
    });
}

void Results::destroy() noexcept {
    for (const zemtc::auto_ptr<ResultSet>& result : m_results) {
        quietly(m_statement, [&](Diagnostics& /*ignored*/) { result->drop(); });
    }
    m_results.clear();
    m_current = 0;
    m_firstColumns.reset();
}

Corvane_Retcode Results::next(Corvane_Statement::MultipleResultSetIterationMode mode, bool useColumnBindings) {
    if (ResultSet* const left = current()) {
        if (useColumnBindings && hasNext() &&
            !succeeded(m_results[m_current + 1]->copyBindInformation(*left, m_statement.error()))) {
            return CORVANE_NOT_OK;
        }
        if (mode == Corvane_Statement::CLOSE_CURRENT_RESULT) {
            left->drop();
        }
        ++m_current;
    }
    for (std::size_t index = 0; mode == Corvane_Statement::CLOSE_ALL_RESULTS && index < m_current; ++index) {
        m_results[index]->drop();
    }
    return current() != nullptr ? CORVANE_OK : CORVANE_NO_DATA_FOUND;
}

}  // namespace Corvane
