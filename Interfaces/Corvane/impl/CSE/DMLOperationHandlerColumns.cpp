// The frame around a `ColumnTransformation`.
#include "Interfaces/Corvane/impl/CSE/ColumnTransformation.hpp"
#include "Interfaces/Corvane/impl/CSE/DMLOperationHandler.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::ClientEncryption {

bool DMLOperationHandler::transformColumns(const KeyStatement& statement) {
    static constexpr FailureCodes CODES{ErrorCode::AlterColumnFailedWithReason, ErrorCode::AlterColumnFailed, nullptr};
    return operation("CSE_DMLOperationHandler::transformColumns", CODES, [&] {
        requireString("schema_name", statement.schemaName);
        requireString("table_name", statement.tableName);
        if (statement.primaryKey.empty()) {
            constexpr const char* NO_PRIMARY_KEY = "Property Name: primary_key is empty";
            TRACE_LINE(m_item, METHOD_ERROR, NO_PRIMARY_KEY);
            throwReason({NO_PRIMARY_KEY});
        }
        if (statement.columns.empty()) {
            zemtc::raise(CORVANE__ERR_CORVANE_INVALID_REPLYPACKET());
        }
        for (const ColumnReencryptInfo& column : statement.columns) {
            requireString("column_name", column.columnName);
            requireString("hidden_column_name", column.hiddenColumnName);
            requireString("second_hidden_column_name", column.secondHiddenColumnName);
        }

        TransactionScope scope(m_state);
        const bool isTransformed = attempt(CODES, [&] {
            ColumnTransformation(statement, m_state, scope).run();
            return true;
        });
        const bool hasAutoCommit = scope.restoreAutoCommit();
        const bool hasIsolationLevel = scope.restoreIsolationLevel();
        if (!isTransformed) {
            m_state.causes.clear();
        } else if (!hasAutoCommit || !hasIsolationLevel) {
            throwReason(
                {hasAutoCommit ? "Failed to restore isolation level" : "Failed to restore auto-commit setting"});
        }
        return isTransformed;
    });
}

}  // namespace Corvane::ClientEncryption
