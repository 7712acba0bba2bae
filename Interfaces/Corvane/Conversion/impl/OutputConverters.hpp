// The output converters, one for each family of column types. Each reads its value, and lets a writer of
// `GenericOutputConverter` deliver it. Only `DataConversion` calls them, with the pairs of its table. They keep no
// state, and allocate nothing unless they fail.
#pragma once

#include "Interfaces/Corvane/Conversion/DataConversion.hpp"

namespace Corvane::Conversion {

class GenericOutputConverter;
using TypeCode = Communication::Protocol::DataTypeCodeEnum;

ConverterFunction convertInteger;  ///< TINYINT to BIGINT.
ConverterFunction convertBoolean;
ConverterFunction convertFixed;
ConverterFunction convertDecimal;
ConverterFunction convertFloating;   ///< REAL and DOUBLE.
ConverterFunction convertString;     ///< The character types, ALPHANUM among them.
ConverterFunction convertBinary;     ///< Bytes, shapes, vectors and structures.
ConverterFunction convertTimestamp;  ///< TIMESTAMP, and DATE and TIME up to data format 2.
ConverterFunction convertLongdate;   ///< LONGDATE and SECONDDATE.
ConverterFunction convertDaydate;    ///< DAYDATE and SECONDTIME.
ConverterFunction convertTable;

/// Writes what `Fixed16::toString` does, for a value that needs no wide arithmetic. The scale is valid.
Corvane_Retcode writeFixedPoint(const GenericOutputConverter& out, std::int64_t unscaled, std::size_t scale);

/// A family's converter, compiled for a pair of types that most applications fetch: nothing is left to decide for each
/// value. The family's source instantiates it, with UsualPair.hpp.
template <ConverterFunction* Family, TypeCode Type, Corvane_HostType Host>
Corvane_Retcode convertPair(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                            const ConversionOptions& options);

}  // namespace Corvane::Conversion
