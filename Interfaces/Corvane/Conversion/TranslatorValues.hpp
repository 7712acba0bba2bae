// What the operations of a translator are handed.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"
#include "Interfaces/Corvane/Conversion/ConversionRecords.hpp"

namespace Communication::Protocol {
class ParameterMetaData;
class ParametersPart;
}  // namespace Communication::Protocol

namespace Corvane {
class ConnectionItem;
struct Parameter;
}  // namespace Corvane

namespace Corvane::Conversion {

class ConversionContext;
class ReadLOB;

/// The arguments of the constructor of a parameter's translator.
struct ParameterSetup {
    std::uint32_t index;     ///< From 1.
    std::uint32_t position;  ///< Among the output values, from 1.
    const Communication::Protocol::ParameterMetaData& metaData;
    ConversionContext& context;
    ConnectionItem& item;  ///< Only for the time of the construction.
};

/// A value on its way into a request.
struct InputValue : BoundValue {
    Communication::Protocol::ParametersPart& part;
    ConnectionItem& item;  ///< Gets the errors.
    const Parameter& parameter;
    long long row = 0;
    long long rowSize = 0;
};

/// The offset of every piece of a value but the first, which has 0.
inline constexpr long long LATER_PIECE = -1;

/// The row that a translator reads its value from.
class ColumnSource {
public:
    /// `position` counts from 1. Returns a value without data when the row has none there, and records an error on
    /// `item` when the row is malformed.
    virtual DatabaseValue getColumnData(std::uint32_t position, ConnectionItem& item) = 0;
    /// The session that has sent the row; 0 for none.
    virtual std::int32_t getConnectionID() const noexcept { return 0; }

protected:
    ~ColumnSource() = default;
};

/// A value that is read in pieces, on its way to the application.
struct OutputValue {
    DatabaseValue value;  ///< Without data when all comes through `readLOB`.
    Corvane_HostType hostType;
    void* buffer;  ///< For a LOB host type a `LOBData`, which may be unaligned.
    long long bufferLength;
    long long* indicator;  ///< May be null.
    bool terminate;
    ConnectionItem& item;
    ReadLOB* readLOB;       ///< May be null.
    long long& offset;      ///< Of the piecewise read; 0 or 1 for the first piece.
    long long& dataOffset;  ///< In the source.
};

}  // namespace Corvane::Conversion
