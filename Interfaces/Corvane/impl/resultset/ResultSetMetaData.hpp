// The description of the columns of a result, as applications read it.
#pragma once

#include <cstdint>

#include "include/Corvane.h"

namespace Corvane {

class Connection;

namespace Conversion {
class Translator;
}

/// What applications get as the type of a column or parameter that doesn't exist: a number that names none.
inline constexpr auto UNKNOWN_SQL_TYPE = static_cast<Corvane_SQLType>(102);

/// Returns the older type that a type is reported as with the setting "compatibleMetadata", which may be itself.
Corvane_SQLType compatibleTypeOf(Corvane_SQLType type) noexcept;

/// The base of `ParseInfo` and `FetchInfo`. Columns count from 1. For a number that names no column the getters set no
/// error, and return 0, false, `CORVANE_NULLABLE_UNKNOWN` or the type 102.
class ResultSetMetaData {
public:
    using Encoding = Corvane_StringEncodingType::Encoding;

    ResultSetMetaData(const ResultSetMetaData&) = delete;
    ResultSetMetaData& operator=(const ResultSetMetaData&) = delete;
    virtual ~ResultSetMetaData() = default;

    virtual std::int32_t getColumnCount() const = 0;
    /// Returns null when there is no such column.
    virtual const Conversion::Translator* getColumnTranslator(std::uint64_t column) const = 0;
    /// The hash of the statement that the columns belong to; may be empty.
    virtual const char* getStatementHashDirectRS() const = 0;

    /// Also knows the meta columns. With the setting "compatibleMetadata" newer types are reported as older ones.
    Corvane_SQLType getColumnType(std::int32_t column) const;
    std::int32_t getColumnLength(std::int32_t column) const;
    std::int32_t getPhysicalLength(std::int32_t column) const;
    /// The length, but for a vector its number of dimensions.
    std::int32_t getPrecision(std::int32_t column) const;
    /// A floating decimal has the scale 0, or 32767 with `decfloatReportingScale` or the setting "reportDecfloatScale".
    std::int32_t getScale(std::int32_t column, bool decfloatReportingScale) const;
    Corvane_NullBehavior isNullable(std::int32_t column) const;
    bool isIdentity(std::int32_t column) const;
    /// Returns the host type that takes every value of the column unchanged, and sets `length` to the bytes of one.
    /// Both are 0 for a type that has none.
    Corvane_HostType getColumnNaturalHostType(std::int32_t column, long long& length) const;

    // Each copies a terminated name as `EncodedString::convert` does. When there is no such column it returns
    // CORVANE_NOT_OK and writes nothing. `bufferLength` may be null.
    Corvane_Retcode getColumnName(std::int32_t column, char* buffer, Encoding encoding, long long bufferSize,
                                  long long* bufferLength) const;
    Corvane_Retcode getColumnLabelName(std::int32_t column, char* buffer, Encoding encoding, long long bufferSize,
                                       long long* bufferLength) const;
    Corvane_Retcode getTableName(std::int32_t column, char* buffer, Encoding encoding, long long bufferSize,
                                 long long* bufferLength) const;
    Corvane_Retcode getSchemaName(std::int32_t column, char* buffer, Encoding encoding, long long bufferSize,
                                  long long* bufferLength) const;

protected:
    /// Copies the connection's settings as they are now. The getters write to its trace.
    explicit ResultSetMetaData(Connection& connection) noexcept;

private:
    struct NameBuffer;

    template <class Value, class Read>
    Value describe(const char* methodName, std::int32_t column, Value withoutColumn, const Read& read) const;
    template <class Getter>
    Corvane_Retcode copyName(const char* methodName, std::int32_t column, const NameBuffer& target,
                             Getter getter) const;

    const Connection& m_tracedConnection;
    bool m_reportDecfloatScale;
    bool m_compatibleMetadata;
};

}  // namespace Corvane
