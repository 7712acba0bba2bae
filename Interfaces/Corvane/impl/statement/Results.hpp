#pragma once

#include <cstddef>

#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/statement/ColumnDescription.hpp"
#include "include/Corvane.h"
#include "protocol/Part.hpp"

namespace Corvane {

class ResultSet;
class Statement;
struct ReplyContents;

/// The result sets of a statement's last execution, one of which is current. They live until `destroy`, also when they
/// are closed.
class Results {
public:
    explicit Results(Statement& statement) noexcept;
    Results(const Results&) = delete;
    Results& operator=(const Results&) = delete;
    ~Results();

    /// Makes the result sets of a reply; there must be none. `prepared`, which may be empty, are the columns that the
    /// statement is known to have. After a failure, also an exception, the reply's cursors are closed.
    Corvane_Retcode take(const ReplyContents& reply, const ColumnDescription::Ptr& prepared);
    /// Closes the cursors of a reply that nobody is going to read. Reports nothing.
    void discard(const ReplyContents& reply);
    /// Adds a result without cursor and columns, which only tells the age of a cached view.
    void addMetaResultSet(const Communication::Protocol::Part& options);

    bool needSession(std::int32_t id) const noexcept;
    /// Closes and destroys them all. Reports nothing.
    void destroy() noexcept;

    /// Null after the last.
    ResultSet* current() const noexcept { return m_current < m_results.size() ? m_results[m_current].get() : nullptr; }
    bool hasNext() const noexcept { return m_current + 1 < m_results.size(); }
    /// Closes what `mode` says, and moves on. Returns CORVANE_NO_DATA_FOUND past the last.
    Corvane_Retcode next(Corvane_Statement::MultipleResultSetIterationMode mode, bool useColumnBindings);

    /// Those of the first result that has any; may be empty.
    const ColumnDescription::Ptr& firstColumns() const noexcept { return m_firstColumns; }

private:
    /// The parts of a reply that belong to one result.
    struct Parts {
        ResultSetID id;
        Communication::Protocol::Part metadata;
        Communication::Protocol::Part rows;
        Communication::Protocol::Part options;
    };
    /// What else sorting them has found.
    struct Layout {
        std::size_t metadataCount = 0;
        Communication::Protocol::Part leadingOptions;  ///< Before the first id.
        bool isSound = true;
    };

    Layout sort(const ReplyContents& reply);
    Corvane_Retcode create(const ReplyContents& reply, const ColumnDescription::Ptr& prepared);
    Corvane_Retcode createResultSet(const Parts& parts, const ColumnDescription::Ptr& columns,
                                    const ReplyContents& reply);
    void closeCursorsFrom(std::size_t first);

    Statement& m_statement;
    zemtc::vector<zemtc::auto_ptr<ResultSet>> m_results;
    std::size_t m_current = 0;
    ColumnDescription::Ptr m_firstColumns;
    zemtc::vector<Parts> m_parts;  ///< Of the reply that is being taken; a member only to keep its memory.
};

}  // namespace Corvane
