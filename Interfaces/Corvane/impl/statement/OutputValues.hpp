#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/resultset/HeapResultSetPart.hpp"
#include "Interfaces/Corvane/impl/statement/ParameterDescription.hpp"
#include "include/Corvane.h"

namespace Corvane {

class PreparedStatement;
struct Parameter;
struct ReplyContents;

/// The values of the INOUT and OUT parameters that an execution has brought: a copy of the reply's part, which is one
/// row. Errors go to the statement.
class OutputValues {
public:
    explicit OutputValues(PreparedStatement& statement) noexcept : m_statement(statement) {}

    /// Returns false when the reply lacks values that `description` promises. Throws `zemtc::bad_alloc`.
    bool store(const ParameterDescription::Ptr& description, const ReplyContents& reply);
    void clear() noexcept;

    /// Converts every value that has a binding, also after one that fails, and returns the worst result. As for the
    /// columns of a row, only the first failure is reported, or the loss of a transaction, unless the environment wants
    /// them all. Sets `truncated` when a value was cut.
    Corvane_Retcode deliver(bool& truncated);

    /// Converts the next piece of a value, or the one at `startPosition` (from 1; 0 for none). The statement is
    /// prepared.
    Corvane_Retcode read(std::uint32_t index, const Parameter& target, long long startPosition);

private:
    Corvane_Retcode convert(const Conversion::Translator& translator, const Parameter& target, std::int64_t& position);
    Corvane_Retcode readLOB(const Conversion::Translator& translator, const Parameter& target, long long& indicator,
                            std::int64_t& position);

    PreparedStatement& m_statement;
    ParameterDescription::Ptr m_description;  ///< That of the execution; empty without values.
    HeapResultSetPart m_row;
    Conversion::ConversionOptions m_conversion;  ///< Under which they came: a lost session takes the settings along.
    std::uint32_t m_readIndex = 0;               ///< The parameter of the last `read`, and where it goes on.
    std::int64_t m_readPosition = 1;
};

}  // namespace Corvane
