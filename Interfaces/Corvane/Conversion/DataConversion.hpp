// The way of a value from a reply into the application's variable, unless it is a large object.
#pragma once

#include "Interfaces/Corvane/Conversion/ConversionRecords.hpp"

namespace Corvane::Conversion {

/// The converter of a family of column types. It is called only with the pairs of types that it has in the table.
using ConverterFunction = Corvane_Retcode(Communication::Protocol::DataTypeCodeEnum type, const DatabaseValue& value,
                                          Corvane_HostType hostType, HostValue& host, const ConversionOptions& options);

/// The converter for one pair of types, which can be looked up once for many values.
struct OutputConverter {
    /// Returns and throws as `convertDatabaseToHostValue`.
    Corvane_Retcode operator()(const DatabaseValue& value, HostValue& host, const ConversionOptions& options) const {
        return function(type, value, hostType, host, options);
    }

    ConverterFunction* function;
    Communication::Protocol::DataTypeCodeEnum type;  ///< As the value is read: for DATE it may be DAYDATE, for one.
    Corvane_HostType hostType;
};

/// Keeps no state, and may be used on any thread.
class DataConversion {
public:
    /// For a pair that has none, returns a converter that throws `InvalidHostType`.
    static OutputConverter findConverter(Communication::Protocol::DataTypeCodeEnum type, Corvane_HostType hostType,
                                         std::int32_t dataFormatVersion) noexcept;

    /// Returns CORVANE_OK, CORVANE_DATA_TRUNC, or CORVANE_NO_DATA_FOUND for a start after the value. Throws
    /// `OutputConversionException`.
    static Corvane_Retcode convertDatabaseToHostValue(Communication::Protocol::DataTypeCodeEnum type,
                                                      const DatabaseValue& value, Corvane_HostType hostType,
                                                      HostValue& host, const ConversionOptions& options) {
        return findConverter(type, hostType, options.dataFormatVersion)(value, host, options);
    }

    /// Returns the characters, or bytes of BINARY, that a conversion has put into `host`: 0 for NULL and for any other
    /// host type. `truncated` says that it returned CORVANE_DATA_TRUNC.
    static long long getHostValueDataLength(Corvane_HostType hostType, const HostValue& host,
                                            const ConversionOptions& options, bool truncated) noexcept;
};

}  // namespace Corvane::Conversion
