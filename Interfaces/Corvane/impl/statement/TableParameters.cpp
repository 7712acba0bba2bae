#include "Interfaces/Corvane/impl/statement/TableParameters.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/Parameter.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/statement/StatementRequest.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using ParameterKind = ParameterDescription::Kind;

constexpr std::uint32_t NUMBER_SIZE = sizeof(std::int32_t);
/// What the part of a table without rows takes, with the padding of the part before it and its own.
constexpr std::uint32_t EMPTY_PART_SIZE = 8 + Protocol::PART_HEADER_SIZE + 8;

/// Returns null for a kind that goes together with tables.
const char* refusedFeature(ParameterKind kind) noexcept {
    switch (kind) {
    case ParameterKind::LOB: return "LOB";
    case ParameterKind::Stream: return "Tavec stream";
    case ParameterKind::Itab: return "itab";
    case ParameterKind::Plain: break;
    }
    return nullptr;
}

}  // namespace

TableParameters::TableParameters(PreparedStatement& statement) noexcept
    : m_statement(statement), m_tables(statement.getAllocator()) {}

bool TableParameters::set(const ParameterDescription& description, std::uint32_t index, long long rowCount, bool isLast,
                          std::uint64_t rowSize) {
    const std::uint32_t metadataIndex = description.metadataIndexOf(index);
    if (metadataIndex == 0 || description.findEntry(metadataIndex)->columnCount == 0) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::NotTableParameter, index);
        return false;
    }
    if (rowCount < 0) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::NegativeBufferLength, index, rowCount);
        return false;
    }
    m_tables.resize(std::max<std::size_t>(m_tables.size(), metadataIndex));
    Table& table = m_tables[metadataIndex - 1];
    table = {
        .isSet = true, .isLast = isLast, .rowCount = rowCount, .rowSize = rowSize, .isUnfinished = table.isUnfinished};
    return true;
}

void TableParameters::clear() noexcept {
    m_tables.clear();
    m_description.reset();
    m_isWaiting = false;
}

bool TableParameters::check(const ParameterDescription& description, std::uint32_t rows) {
    for (std::uint32_t metadataIndex = 1; metadataIndex <= description.entryCount(); ++metadataIndex) {
        const ParameterDescription::Entry& entry = *description.findEntry(metadataIndex);
        if (entry.columnCount == 0) {
            if (!checkPlainParameter(description, metadataIndex)) {
                return false;
            }
        } else if (metadataIndex > m_tables.size() || !m_tables[metadataIndex - 1].isSet) {
            m_statement.error().setRuntimeError(m_statement, ErrorCode::TableParameterNotSet, entry.firstIndex);
            return false;
        } else if (rows > 1) {
            m_statement.error().setRuntimeError(m_statement, ErrorCode::TableParameterRestriction, "batch execution",
                                                metadataIndex, entry.firstIndex, 1);
            return false;
        } else if (!checkColumns(description, metadataIndex)) {
            return false;
        }
    }
    return true;
}

bool TableParameters::checkColumns(const ParameterDescription& description, std::uint32_t metadataIndex) {
    const ParameterDescription::Entry& entry = *description.findEntry(metadataIndex);
    for (std::uint32_t column = 0; column < entry.columnCount; ++column) {
        const std::uint32_t index = entry.firstIndex + column;
        if (const char* const feature = refusedFeature(description.kindOf(index))) {
            m_statement.error().setRuntimeError(m_statement, ErrorCode::TableParameterRestriction, feature,
                                                metadataIndex, index, column + 1);
            return false;
        }
    }
    return true;
}

bool TableParameters::checkPlainParameter(const ParameterDescription& description, std::uint32_t metadataIndex) {
    const std::uint32_t index = description.findEntry(metadataIndex)->firstIndex;
    const char* feature = refusedFeature(description.kindOf(index));
    if (feature == nullptr && description.isInput(index) && m_statement.findBinding(index)->isDataAtExecute()) {
        feature = "data at execute";
    }
    if (feature != nullptr) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::TableParameterMixed, feature, metadataIndex);
    }
    return feature == nullptr;
}

void TableParameters::begin(const ParameterDescription::Ptr& description, const StatementID& id) noexcept {
    m_description = description;
    m_statementID = id;
    std::uint32_t metadataIndex = 0;
    for (Table& table : m_tables) {
        const ParameterDescription::Entry* const entry = description->findEntry(++metadataIndex);
        table.isUnfinished = entry != nullptr && entry->columnCount != 0;
        table.sentRows = 0;
    }
}

bool TableParameters::checkColumnsBound() {
    for (std::uint32_t index = 1; index <= m_description->size(); ++index) {
        const std::uint32_t metadataIndex = m_description->metadataIndexOf(index);
        if (metadataIndex <= m_tables.size() && m_tables[metadataIndex - 1].isUnfinished &&
            m_statement.findBinding(index) == nullptr) {
            m_statement.error().setRuntimeError(m_statement, ErrorCode::NotBound, index);
            return false;
        }
    }
    return true;
}

bool TableParameters::addParts(StatementRequest& request, RowWriter& writer) {
    const auto rowLimit = static_cast<std::int64_t>(m_statement.connection().settings().batchRowLimit);
    std::uint32_t following = countUnfinished();
    bool hasRows = false;
    for (std::uint32_t metadataIndex = 1; metadataIndex <= m_tables.size(); ++metadataIndex) {
        Table& table = m_tables[metadataIndex - 1];
        if (!table.isUnfinished) {
            continue;
        }
        const std::uint32_t reserve = --following * EMPTY_PART_SIZE;
        Protocol::ParametersPart part(request.openPart(Protocol::PartKindEnum::TABLE_PARAMETER, NUMBER_SIZE + reserve));
        if (!part.isValid()) {
            return false;
        }
        part.AddInt4(static_cast<std::int32_t>(metadataIndex));
        const ParameterDescription::Entry& entry = *m_description->findEntry(metadataIndex);
        m_statement.limitLengths(*m_description, entry.firstIndex, entry.columnCount,
                                 table.rowCount > 1 && table.rowSize == 0);
        writer.planTable(m_description, metadataIndex, table.rowSize);
        while (table.sentRows < table.rowCount && part.getArgumentCount() < rowLimit) {
            const Corvane_Retcode result = writer.write(part, table.sentRows, hasRows ? nullptr : &request, reserve);
            if (result == CORVANE_BUFFER_FULL) {
                break;
            }
            if (result != CORVANE_OK) {
                return false;
            }
            ++table.sentRows;
            hasRows = true;
        }
        if (table.isLast && table.sentRows == table.rowCount) {
            part.setAttributes(Protocol::PartAttributesEnum::LAST_PACKET);
            table.isUnfinished = false;
        }
        request.closePart(part);
    }
    return true;
}

std::uint32_t TableParameters::countUnfinished() const noexcept {
    return static_cast<std::uint32_t>(
        std::count_if(m_tables.begin(), m_tables.end(), [](const Table& table) { return table.isUnfinished; }));
}

bool TableParameters::hasNews() const noexcept {
    return std::any_of(m_tables.begin(), m_tables.end(), [](const Table& table) {
        return table.isUnfinished && (table.isLast || table.sentRows < table.rowCount);
    });
}

bool TableParameters::isAskedForBy(const ReplyContents& reply) const noexcept {
    const Protocol::Part& list = reply.incompleteParameters;
    const std::int64_t count = countUnfinished();
    if (reply.functionCode != Protocol::FunctionCodeEnum::PARAMETER_STREAMING || list.getArgumentCount() != count) {
        return false;
    }
    const auto isListed = [&](std::size_t metadataIndex) {
        for (std::int64_t position = 0; position < count; ++position) {
            if (list.getInt4(position * NUMBER_SIZE) == static_cast<std::int32_t>(metadataIndex)) {
                return true;
            }
        }
        return false;
    };
    for (std::size_t index = 0; index < m_tables.size(); ++index) {
        if (m_tables[index].isUnfinished && !isListed(index + 1)) {
            return false;
        }
    }
    return true;
}

}  // namespace Corvane
