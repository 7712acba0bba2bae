#include "Interfaces/Corvane/impl/statement/RowOutcomes.hpp"

#include <algorithm>
#include <utility>

#include "protocol/RowsAffectedPart.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {

RowOutcomes::RowOutcomes(ConnectionItem& statement) noexcept
    : m_statement(statement),
      m_statuses(statement.getAllocator()),
      m_errorOfRow(statement.getAllocator()),
      m_rowErrors(statement.getAllocator()),
      m_otherRecords(statement.getAllocator()),
      m_warnings(statement.getAllocator()) {}

// The statuses must be true whatever else fails. So a step that only keeps errors ends with a mark, not an exception.
template <class Step>
void RowOutcomes::withMemory(const Step& step) noexcept {
    try {
        step();
    } catch (const zemtc::bad_alloc&) {
        m_outOfMemory = true;
    }
}

void RowOutcomes::reset(std::uint32_t rows) {
    m_rowsAffected = 0;
    m_errorOfRow.clear();
    m_rowErrors.clear();
    m_otherRecords.clear();
    m_warnings.clear();
    m_outOfMemory = false;
    m_statuses.clear();
    m_statuses.resize(rows, CORVANE_EXECUTE_FAILED);
}

void RowOutcomes::extendTo(std::uint32_t rows) {
    if (m_statuses.size() < rows) {
        m_statuses.resize(rows, CORVANE_EXECUTE_FAILED);
    }
}

// The wire has the codes for "failed" and "no count" the other way round.
void RowOutcomes::setCount(std::uint32_t row, std::int32_t count) noexcept {
    if (count >= 0) [[likely]] {
        m_statuses[row] = count;
        m_rowsAffected += count;
    } else if (count == RowsAffectedPart::SUCCESS_NO_INFO) {
        m_statuses[row] = CORVANE_SUCCESS_NO_INFO;
        ++m_rowsAffected;
    } else if (count == RowsAffectedPart::PASSED_ON) {
        m_statuses[row] = count;
    } else if (count != RowsAffectedPart::EXECUTE_FAILED) {
        withMemory([&] { m_errorOfRow[row] = NO_ERROR_RECORD; });
    }
}

void RowOutcomes::revoke(std::uint32_t row) noexcept {
    const std::int32_t status = std::exchange(m_statuses[row], CORVANE_EXECUTE_FAILED);
    m_rowsAffected -= status == CORVANE_SUCCESS_NO_INFO ? 1 : std::max(status, 0);
}

void RowOutcomes::revokeFrom(std::uint32_t first) noexcept {
    const bool wasExecuted = first < m_statuses.size() && m_statuses[first] != CORVANE_EXECUTE_FAILED;
    for (std::uint32_t row = first; row < m_statuses.size(); ++row) {
        revoke(row);
    }
    if (wasExecuted && !m_rowErrors.empty()) {
        withMemory([&] { m_errorOfRow[first] = m_rowErrors.size() - 1; });
    }
}

void RowOutcomes::takeSingle(std::uint32_t row, const RowsAffectedPart& counts, bool rolledBack) {
    Error& errors = m_statement.error();
    if (errors && (rolledBack || counts.size() == 0)) {
        return;
    }
    const std::int32_t count = counts.size() != 0 ? counts[0] : 0;
    setCount(row, count);
    if (count == RowsAffectedPart::EXECUTE_FAILED && !errors) {
        errors.setRuntimeError(m_statement, ErrorCode::NoErrorForRow);
    }
}

bool RowOutcomes::takePacket(std::span<const std::uint32_t> rows, const RowsAffectedPart& counts,
                             bool rolledBack) noexcept {
    Error& errors = m_statement.error();
    const bool hasError = static_cast<bool>(errors);
    const bool isCancelled = errors.isCancelled();
    if (!hasError && !rolledBack) {
        const bool hasAllCounts =
            counts.size() == rows.size() && static_cast<std::size_t>(counts.getArgumentCount()) == rows.size();
        if (counts.isValid() && !hasAllCounts) {
            const std::int64_t sent = counts.size() == rows.size() ? counts.getArgumentCount() : counts.size();
            withMemory([&] { errors.setRuntimeError(m_statement, ErrorCode::InvalidRowCounts, sent, rows.size()); });
            failRow(rows.front());
            return false;
        }
    }

    bool anyFailed = rolledBack || (hasError && counts.size() < rows.size());
    const bool allCounted = !anyFailed;
    const std::size_t counted = hasError ? std::min<std::size_t>(counts.size(), rows.size()) : rows.size();
    for (std::size_t index = 0; index < counted && !rolledBack; ++index) {
        const std::int32_t count = counts.isValid() ? counts[index] : 0;
        setCount(rows[index], count);
        anyFailed = anyFailed || count == RowsAffectedPart::EXECUTE_FAILED;
    }
    if (anyFailed) {
        withMemory([&] { matchErrors(rows, counts, rolledBack); });
    }
    setAside();
    return allCounted && !isCancelled && (anyFailed || !hasError);
}

// The rows that the server calls failed take its failures in their order. What is left goes to the rows that have no
// count, or whose count was rolled back.
void RowOutcomes::matchErrors(std::span<const std::uint32_t> rows, const RowsAffectedPart& counts, bool rolledBack) {
    const ErrorCollection failures = takeFailures();
    const ErrorDetails noError(m_statement, ErrorCode::NoErrorForRow);
    const std::size_t counted = std::min<std::size_t>(counts.size(), rows.size());
    const auto isRefused = [&](std::size_t index) {
        return index < counted && counts[index] == RowsAffectedPart::EXECUTE_FAILED;
    };

    std::size_t next = 0;
    for (std::size_t index = 0; index < counted; ++index) {
        if (isRefused(index)) {
            keepError(rows[index], next < failures.size() ? failures[next] : noError);
            ++next;
        }
    }
    if (next == 0 && failures.empty()) {
        keepError(rows.front(), noError);
    }
    for (std::size_t index = rolledBack ? 0 : counted; index < rows.size() && next < failures.size(); ++index) {
        if (!isRefused(index)) {
            keepError(rows[index], failures[next++]);
        }
    }
    setAside(failures, next);
}

void RowOutcomes::keepError(std::uint32_t row, const ErrorDetails& error) {
    m_rowErrors.emplace_back(error, m_statement.getAllocator());
    m_errorOfRow[row] = m_rowErrors.size() - 1;
}

// Empties the statement's error list. Its warnings are set aside.
ErrorCollection RowOutcomes::takeFailures() {
    Error& errors = m_statement.error();
    const Error::List records = errors.getErrorDetails();
    m_outOfMemory = m_outOfMemory || errors.lostRecordCount() != 0;
    errors.clear();
    ErrorCollection failures(m_statement.getAllocator());
    for (std::size_t index = 0; records && index < records->size(); ++index) {
        const ErrorDetails& record = (*records)[index];
        (record.isWarning() ? m_otherRecords : failures).emplace_back(record, m_statement.getAllocator());
    }
    return failures;
}

void RowOutcomes::failRow(std::uint32_t row) noexcept {
    if (m_statuses[row] == CORVANE_EXECUTE_FAILED) {
        withMemory([&] {
            if (const ErrorCollection failures = takeFailures(); !failures.empty()) {
                keepError(row, failures.front());
                setAside(failures, 1);
            }
        });
    }
    setAside();
}

void RowOutcomes::forgetFrom(std::uint32_t row) noexcept {
    m_errorOfRow.erase(m_errorOfRow.lower_bound(row), m_errorOfRow.end());
}

// Among them may be the loss of the transaction, without which the application would commit what follows.
void RowOutcomes::setAside(const ErrorCollection& failures, std::size_t first) {
    for (std::size_t index = first; index < failures.size(); ++index) {
        m_otherRecords.emplace_back(failures[index], m_statement.getAllocator());
    }
}

void RowOutcomes::setAside() noexcept {
    const auto move = [this](Error& list, ErrorCollection& kept) {
        if (list.recordCount() == 0) {
            return;
        }
        m_outOfMemory = m_outOfMemory || list.lostRecordCount() != 0;
        withMemory([&] {
            const Error::List records = list.getErrorDetails();
            for (std::size_t index = 0; records && index < records->size(); ++index) {
                kept.emplace_back((*records)[index], m_statement.getAllocator());
            }
        });
        list.clear();
    };
    move(m_statement.diagnostics().errors, m_otherRecords);
    move(m_statement.diagnostics().warnings, m_warnings);
}

void RowOutcomes::dropWarnings() noexcept {
    setAside();
    m_warnings.clear();
    const auto isWarning = [](const ErrorDetails& record) { return record.isWarning(); };
    withMemory([&] {
        m_otherRecords.erase(std::remove_if(m_otherRecords.begin(), m_otherRecords.end(), isWarning),
                             m_otherRecords.end());
    });
}

ErrorCollection RowOutcomes::listRowErrors() const {
    zemtc::allocator& allocator = m_statement.getAllocator();
    const ErrorDetails notProcessed(m_statement, ErrorCode::RowNotProcessed);
    ErrorCollection list(allocator);
    auto own = m_errorOfRow.begin();
    for (std::uint32_t row = 0; row < m_statuses.size(); ++row) {
        if (own != m_errorOfRow.end() && own->first == row) {
            if (own->second != NO_ERROR_RECORD) {
                list.emplace_back(m_rowErrors[own->second], allocator);
            }
            ++own;
        } else if (m_statuses[row] == CORVANE_EXECUTE_FAILED) {
            list.emplace_back(notProcessed, allocator);
        }
    }
    return list;
}

Corvane_Retcode RowOutcomes::finish() noexcept {
    setAside();
    Diagnostics& diagnostics = m_statement.diagnostics();
    const auto report = [](Error& list, const ErrorCollection& records) {
        if (!records.empty()) {
            list.addErrorCollection(records, /*keepLastAtEnd=*/false, /*onlyDowngradable=*/false);
        }
    };
    const auto failedRows = std::count(m_statuses.begin(), m_statuses.end(), CORVANE_EXECUTE_FAILED);
    if (failedRows != 0 && !m_outOfMemory) {
        withMemory([&] { report(diagnostics.errors, listRowErrors()); });
    }
    if (m_outOfMemory) {
        diagnostics.errors.addMemoryAllocationFailed(std::max<std::size_t>(static_cast<std::size_t>(failedRows), 1));
        return CORVANE_NOT_OK;
    }
    report(diagnostics.errors, m_otherRecords);
    report(diagnostics.warnings, m_warnings);
    return diagnostics.errors ? CORVANE_NOT_OK : CORVANE_OK;
}

}  // namespace Corvane
