// Changes the encryption of columns that hold data. The server has added two hidden columns for each: one for the
// converted values, and one that marks the converted rows.
#pragma once

#include "Interfaces/Corvane/impl/CSE/KeyStatement.hpp"
#include "Interfaces/Corvane/impl/CSE/TransactionScope.hpp"
#include "interfaces-common/MemoryBuffer.hpp"
#include "zemt/list.hpp"

namespace Corvane {
class ResultSet;
}

namespace Corvane::ClientEncryption {

/// Reads the unconverted rows batch by batch and writes their values back; the translators of the two statements do the
/// decrypting and encrypting. Each batch is committed, so a repetition goes on where a failure has stopped it. The rows
/// that came meanwhile are converted under a lock on the table, and then the server is told to finish.
class ColumnTransformation {
public:
    using Pause = bool (*)(Connection& connection, std::uint64_t milliseconds) noexcept;
    /// How it waits for a conflicting transaction: `Reconnection::pause`. For tests.
    static Pause s_pause;

    /// Throws `ERR_CORVANE_CSE_ALTER_TABLE_FAILED`. The reason is `text`, and the current one of `errors` if any.
    [[noreturn]] static void createErrorTextAndThrowError(const char* text, const Error* errors = nullptr);

    /// The statement names the table, its primary key and at least one column.
    ColumnTransformation(const KeyStatement& statement, OperationState& state, TransactionScope& scope);

    /// Throws as above. Leaves the last commit and the restoring of the modes to the owner of the scope.
    void run();

private:
    /// The values of one column of a batch, in the host type that takes them unchanged. They are wiped in the end.
    struct ColumnBuffer {
        explicit ColumnBuffer(zemtc::allocator& allocator) noexcept
            : values(allocator, /*secure=*/true), indicators(allocator) {}

        Corvane_HostType hostType = CORVANE_HOSTTYPE_NOT_SET;
        long long elementLength = 0;
        long long decimalCode = 0;  ///< Precision and scale of a packed decimal.
        bool unifiesZeros = false;  ///< Makes every zero of a plain DECIMAL that is to be encrypted 0E0.
        InterfacesCommon::MemoryBuffer values;
        zemtc::vector<long long> indicators;
    };

    /// Throws when a column could be encrypted, but not be read afterwards.
    void checkTargets();

    SqlBuilder createTransformSelectSql() const;
    SqlBuilder createTransformUpdateSql() const;
    SqlBuilder withTable(SqlBuilder::Words before, SqlBuilder::Words after) const;

    /// Returns the number of rows, which is 0 when none was left.
    std::size_t convertColumnBatch();
    /// Returns the number of rows.
    std::size_t selectBatch();
    /// Also lowers the batch size, so that the buffers of all columns stay within 32 MB.
    void describeColumns(ResultSet& rows);
    /// Whether the update encrypts what it gets for a column of the select; they count from 1.
    bool isEncryptedByUpdate(std::size_t number) const;
    void readRow(ResultSet& rows, std::size_t row);
    /// Returns false after a conflict with another transaction.
    bool updateBatch(std::size_t rows);
    void lockTable();
    void finishClientsideEncryption();
    /// With the first of the causes.
    [[noreturn]] void fail(const char* text) const { createErrorTextAndThrowError(text, &m_state.causes); }

    const KeyStatement& m_statement;
    OperationState& m_state;
    TransactionScope& m_scope;
    std::uint32_t m_batchSize;
    bool m_isLocked = false;
    zemtc::list<ColumnBuffer> m_columns;  ///< Those to convert, and then the primary key. They grow with the rows.
    InternalStatement m_select{m_state};
    InternalStatement m_update{m_state};
};

}  // namespace Corvane::ClientEncryption
