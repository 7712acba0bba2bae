// The statements of a session: the requests that prepare, execute and drop them, and all that these leave open.
#pragma once

#include <list>

#include "testserver/cursors.hpp"
#include "testserver/execution.hpp"
#include "testserver/shared.hpp"
#include "testserver/transaction.hpp"

namespace testserver {

/// The operations that take a `Work` throw `SqlError` and `Malformed`.
class Statements {
public:
    Statements(Session& session, Shared& shared, Database& database, Transaction& transaction);

    /// Returns nothing for a message type that has nothing to do with statements.
    std::optional<Reply> serve(const Work& work);

    /// Only notes the rows of a request that a rule keeps from being executed.
    void note(const Work& work);

    /// Drops the statements that a DROP STATEMENT ID part names.
    void dropAll(const RequestPart& part);

    /// The text of the statement or cursor that the request names, or null.
    const std::string* sqlOf(const Request& request) const;

    bool hasUnfinishedLobs() const;

    /// Ends what doesn't outlive a transaction that the request with this `order` has ended.
    void endTransaction(Fate ending, std::uint64_t request);

    /// Makes the reply say that all of the request's work has failed, and ends the cursors that it has opened.
    void fail(const Work& work, const ErrorEntry& error, Reply& reply);

    std::size_t openStatements() const { return m_prepared.size(); }
    std::size_t openCursors() const { return m_cursors.size(); }

    /// Lets go of all that SQLite has compiled.
    void clear();

private:
    /// What the rows of an execution have come to.
    struct Report {
        std::vector<std::int32_t> counts;
        std::vector<ErrorEntry> errors;
        Outcome outcome;
    };

    std::shared_ptr<Statement> compile(const Request& request);
    std::uint64_t idIn(const Request& request) const;
    void drop(std::uint64_t id, std::size_t offset);
    void endLastExecution(std::uint64_t id);

    Reply prepare(const Work& work);
    Reply execute(std::shared_ptr<Statement> statement, std::uint64_t id, const Work& work);
    Reply awaitLobs(Execution execution);
    Reply writeLobs(const Work& work);
    Reply addTableRows(const Work& work);
    Reply goOnStreaming(const Work& work);
    Reply executeItab(const Work& work);
    Reply writeItab(const Work& work);

    Report run(const Execution& execution, const Work& work);
    void runRows(const Execution& execution, Report& report, std::vector<bool>& skipped);
    Reply answer(const Execution& execution, Report report, const Work& work);
    void addOutcome(const Execution& execution, Outcome outcome, const Work& work, Reply& reply);

    Session& m_session;
    Shared& m_shared;
    Database& m_database;
    Transaction& m_transaction;
    const int m_dataFormat;
    const bool m_describesEncryption;
    Ids m_statementIds;
    Ids m_locatorIds;
    Locators m_locators;
    Cursors m_cursors;
    std::map<std::uint64_t, std::shared_ptr<Statement>> m_prepared;
    std::list<Execution> m_awaitingLobs;
    std::map<std::uint64_t, Execution> m_awaitingTables;  // by their statement's id
    std::map<std::uint64_t, std::uint64_t> m_itabRows;    // likewise: those of a table that is not complete
    std::optional<Execution> m_streaming;
    std::size_t m_streamRound = 0;  // that it has sent last
};

}  // namespace testserver
