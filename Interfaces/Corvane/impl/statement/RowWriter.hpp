#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/statement/ParameterDescription.hpp"
#include "include/Corvane.h"
#include "protocol/ParametersPart.hpp"

namespace Corvane {

class PreparedStatement;
class StatementRequest;
struct Parameter;

/// Converts rows of a statement's bound values straight into a part of a request. It plans the columns once, so that a
/// row costs no look-up. A plan is good until the next binding.
class RowWriter {
public:
    using ParametersPart = Communication::Protocol::ParametersPart;

    /// Errors go to `statement`.
    explicit RowWriter(PreparedStatement& statement) noexcept;

    // Both take parameters that are bound, and throw `zemtc::bad_alloc`.

    /// Plans rows of the IN and INOUT parameters. `dataAtExecuteFeature` names what is refused for a value that is to
    /// come in pieces.
    void planInputs(const ParameterDescription::Ptr& description, const char* dataAtExecuteFeature);
    /// Plans rows of the table `metadataIndex`, whose columns have the binding type `rowSize`.
    void planTable(const ParameterDescription::Ptr& description, std::uint32_t metadataIndex, std::uint64_t rowSize);

    /// Adds the row `row` (from 0) to the open `part`, whole or not at all, and leaves `reserve` bytes free behind it.
    /// When it doesn't fit, `growing` gets a larger packet; without one (null) the result is CORVANE_BUFFER_FULL. Else
    /// it is CORVANE_OK or, with the error, CORVANE_OVERFLOW or CORVANE_NOT_OK.
    Corvane_Retcode write(ParametersPart& part, long long row, StatementRequest* growing, std::uint32_t reserve = 0);
    /// Adds only the input at `position` (from 0) of the first row, and leaves the row open.
    Corvane_Retcode writeColumn(ParametersPart& part, std::size_t position, StatementRequest& growing);

private:
    struct Column {
        const Conversion::Translator* translator;
        const Parameter* binding;
        std::int32_t scale;
        std::uint32_t index;
    };

    void begin(const ParameterDescription::Ptr& description, std::uint64_t rowSize);
    void addColumn(std::uint32_t index);
    Corvane_Retcode writeValue(ParametersPart& part, const Column& column, long long row);
    Corvane_Retcode recover(Corvane_Retcode result, ParametersPart& part, const Column& column, long long row,
                            StatementRequest* growing);
    Corvane_Retcode refuseDataAtExecute(const Column& column, long long row);
    void traceRow(long long row);

    PreparedStatement& m_statement;
    ParameterDescription::Ptr m_description;  ///< Keeps the translators.
    zemtc::vector<Column> m_columns;
    long long m_rowSize = 0;
    std::uint32_t m_table = 0;  ///< The metadata index; 0 for the plain parameters.
    const char* m_dataAtExecuteFeature = "";
    bool m_tracesValues = false;
    bool m_isFirstTraced = false;  ///< The next row that is traced is the first of the plan.
    bool m_hasLOBs = false;
};

}  // namespace Corvane
