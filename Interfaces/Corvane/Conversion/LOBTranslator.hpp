#pragma once

#include "Interfaces/Corvane/Conversion/Translator.hpp"

namespace Corvane::Conversion {

/// For the parameters and columns that are large objects. It converts nothing itself, but makes the objects that do:
/// write-LOBs, read-LOBs and the application's handles. The caller owns the first two, which lie on the item's
/// allocator. An encrypted large object is refused in both directions.
class LOBTranslator final : public Translator {
public:
    explicit LOBTranslator(const ParameterSetup& setup);
    LOBTranslator(std::uint32_t index, const ResultSetMetaData& metaData, ConversionContext& context,
                  ConnectionItem& item);

    /// For a value that is not NULL, and has passed `translateInput`. With a part it adds the descriptor.
    WriteLOB* createWriteLOB(ParametersPart& part, const Parameter& parameter, ConnectionItem& item, Error& error,
                             long long row, long long rowSize, bool& bufferFull, bool deferData) const override;
    WriteLOB* createWriteLOB(const Parameter& parameter, ConnectionItem& item, Error& error, long long row,
                             long long rowSize, bool deferData) const override;

    /// Returns null with an error, and for a NULL without one.
    ReadLOB* createReadLOB(ColumnSource& source, ConnectionItem& item, std::int64_t row, std::int64_t rowOffset,
                           long long bindingType, std::uint64_t packetSize) const override;

private:
    // The first three write nothing: the value's field is the descriptor of its write-LOB.
    Corvane_Retcode translateText(const InputValue& input) const override;
    Corvane_Retcode translateBinaryInput(const InputValue& input) const override;
    Corvane_Retcode translateLOB(const InputValue& input) const override;
    Corvane_Retcode appendInput(const InputValue& input, long long& offset, WriteLOB* writeLOB) const override;
    Corvane_Retcode appendInput(Communication::Protocol::WriteLOBRequestPart& part, const BoundValue& piece,
                                ConnectionItem& item, long long& offset, WriteLOB* writeLOB) const override;

    Corvane_Retcode appendOutput(const OutputValue& output) const override;
    Corvane_Retcode translateLOBOutput(const OutputValue& output) const override;
    bool isNull(const DatabaseValue& value, ConnectionItem& item) const override;
    void adjustLOBLengthIndicator(Corvane_Retcode result, long long* indicator, long long startOffset,
                                  Corvane_HostType hostType, ReadLOB* readLOB) const override;
    void traceReadData(const DatabaseValue& value, ConnectionItem& item) const override;

    Corvane_Retcode refuseIfEncrypted(const InputValue& input) const;
};

}  // namespace Corvane::Conversion
