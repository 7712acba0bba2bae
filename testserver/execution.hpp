// One execution of a statement, from its request until all its LOBs and tables have arrived and it has run.
#pragma once

#include "testserver/generated.hpp"
#include "testserver/ids.hpp"
#include "testserver/journal.hpp"
#include "testserver/statement.hpp"
#include "testserver/work.hpp"

namespace testserver {

class Execution {
public:
    /// Decodes the request's rows, and notes them in the journal. Throws `Malformed`.
    Execution(std::shared_ptr<Statement> statement, std::uint64_t statementId, const Work& work, Journal& journal);

    Statement& statement() const { return *m_statement; }
    std::uint64_t statementId() const { return m_statementId; }
    const Request& request() const { return m_request; }
    const Plan& plan() const { return m_plan; }
    const Arguments& arguments() const { return m_arguments; }
    const Tables& tables() const { return m_tables; }

    /// Takes the rows of the request's TABLE PARAMETER parts. Throws `Malformed`.
    void addTableRows(const Request& request);

    /// The numbers of the tables whose last row is still to come.
    const std::vector<std::int32_t>& unfinishedTables() const { return m_unfinishedTables; }

    /// Gives each unfinished LOB a locator.
    void openLobs(Ids& locators);

    /// The locators of the LOBs whose last data is still to come, in the order of their fields.
    std::vector<std::uint64_t> unfinishedLobs() const;

    bool hasLob(std::uint64_t locator) const { return m_lobs.contains(locator); }

    /// Returns false, and does nothing, when the LOB has had its last data before.
    bool appendToLob(std::uint64_t locator, ByteView data, bool isLast);

    /// Writes into the journal that the rows have run, but for those that are marked.
    void noteRun(const std::vector<bool>& skipped) const;

private:
    struct Lob {
        Argument* field;
        Bytes data = {};
        Checksum checksum = {};
    };

    void take(Lob& lob, ByteView data) const;

    std::shared_ptr<Statement> m_statement;
    std::uint64_t m_statementId;
    Journal& m_journal;
    Request m_request;  // keeps the memory into which the arguments point
    Plan m_plan;
    Arguments m_arguments{1};
    Tables m_tables;
    std::vector<std::int32_t> m_unfinishedTables;
    std::map<std::uint64_t, Lob> m_lobs;
};

}  // namespace testserver
