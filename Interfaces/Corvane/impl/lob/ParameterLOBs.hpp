#pragma once

#include "Interfaces/Corvane/impl/lob/LOBUpload.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOBHost.hpp"

namespace Corvane {

/// The large objects among the parameters of a prepared statement, in both directions. Errors go to the statement.
class ParameterLOBs final : public ReadLOBHost, public WriteLOBHost {
public:
    /// The row of the output parameters.
    static constexpr std::int64_t OUTPUT_ROW = 1;

    explicit ParameterLOBs(Statement& statement) noexcept;

    LOBUpload& upload() noexcept { return m_upload; }

    /// `Translator::translateInput` for a large object: it also makes the write-LOB, which adds its descriptor.
    Corvane_Retcode addValue(Communication::Protocol::ParametersPart& part, const Conversion::Translator& translator,
                             const Parameter& binding, long long row, long long rowSize, bool deferData);
    /// Forgets what `addValue` has made for the last row (from 0), which is not sent.
    void discardRow(long long row) noexcept;

    /// Ends an execution. After a failure its handles can't be used; otherwise they stay open. Returns `result`.
    Corvane_Retcode clearParamForReturn(Corvane_Retcode result) noexcept;
    /// Frees all of the last execution.
    void clear() noexcept;

    Corvane_Retcode putData(LOB& lob, const Conversion::BoundValue& piece, long long& taken) override;
    /// Not supported: fails without an error.
    Corvane_Retcode findPattern(LOB& lob, const LOBPattern& pattern, long long& found) override;
    /// Ends the value of an input handle.
    Corvane_Retcode closeLOB(LOB& lob) override;
    const char* getStatementHashDirectForLOB() const override;

private:
    /// Returns the write-LOB of a handle that may still be written, or null with the error.
    Conversion::WriteLOB* findWritable(const LOB& lob);

    Statement& m_statement;
    LOBUpload m_upload;
};

}  // namespace Corvane
