#include "Interfaces/Corvane/impl/resultset/ResultSetMetaData.hpp"

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/MetaColumns.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using Conversion::Translator;
using InterfacesCommon::TracedCall;

struct OlderType {
    Corvane_SQLType type;
    Corvane_SQLType reportedAs;
};

constexpr OlderType OLDER_TYPES[] = {
    {CORVANE_SQLTYPE_TEXT, CORVANE_SQLTYPE_NCLOB},         {CORVANE_SQLTYPE_SHORTTEXT, CORVANE_SQLTYPE_NVARCHAR},
    {CORVANE_SQLTYPE_BINTEXT, CORVANE_SQLTYPE_NCLOB},      {CORVANE_SQLTYPE_ALPHANUM, CORVANE_SQLTYPE_NVARCHAR},
    {CORVANE_SQLTYPE_LONGDATE, CORVANE_SQLTYPE_TIMESTAMP}, {CORVANE_SQLTYPE_SECONDDATE, CORVANE_SQLTYPE_TIMESTAMP},
    {CORVANE_SQLTYPE_DAYDATE, CORVANE_SQLTYPE_DATE},       {CORVANE_SQLTYPE_SECONDTIME, CORVANE_SQLTYPE_TIME},
    {CORVANE_SQLTYPE_FIXED16, CORVANE_SQLTYPE_DECIMAL},    {CORVANE_SQLTYPE_FIXED8, CORVANE_SQLTYPE_DECIMAL},
    {CORVANE_SQLTYPE_FIXED12, CORVANE_SQLTYPE_DECIMAL},
};

void traceColumn(const TracedCall& call, std::int32_t column) {
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "column=" << column << zemtc::endl;
    }
}

}  // namespace

Corvane_SQLType compatibleTypeOf(Corvane_SQLType type) noexcept {
    for (const OlderType& row : OLDER_TYPES) {
        if (row.type == type) {
            return row.reportedAs;
        }
    }
    return type;
}

struct ResultSetMetaData::NameBuffer {
    char* data;
    Encoding encoding;
    long long size;
    long long* length;
};

ResultSetMetaData::ResultSetMetaData(Connection& connection) noexcept
    : m_tracedConnection(connection),
      m_reportDecfloatScale(connection.settings().reportDecfloatScale),
      m_compatibleMetadata(connection.settings().compatibleMetadata) {}

template <class Value, class Read>
Value ResultSetMetaData::describe(const char* methodName, std::int32_t column, Value withoutColumn,
                                  const Read& read) const {
    const TracedCall call(streamerOf(m_tracedConnection), methodName, this);
    traceColumn(call, column);
    const Translator* const translator = getColumnTranslator(static_cast<std::uint64_t>(column));
    return call.returns<Value>(translator != nullptr ? read(*translator) : withoutColumn);
}

template <class Getter>
Corvane_Retcode ResultSetMetaData::copyName(const char* methodName, std::int32_t column, const NameBuffer& target,
                                            Getter getter) const {
    const TracedCall call(streamerOf(m_tracedConnection), methodName, this);
    traceColumn(call, column);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "encoding=" << target.encoding << zemtc::endl
                << "bufferSize=" << target.size << zemtc::endl
                << "bufferLength=" << static_cast<const void*>(target.length) << zemtc::endl;
    }
    const Translator* const translator = getColumnTranslator(static_cast<std::uint64_t>(column));
    if (translator == nullptr) {
        return call.returns(CORVANE_NOT_OK);
    }
    return call.returns((translator->*getter)(target.data, target.encoding, target.size, target.length));
}

Corvane_SQLType ResultSetMetaData::getColumnType(std::int32_t column) const {
    const MetaColumn* const meta = findMetaColumn(column);
    return describe("ResultSetMetaData::getColumnType", column, meta != nullptr ? meta->sqlType : UNKNOWN_SQL_TYPE,
                    [this](const Translator& translator) {
                        const Corvane_SQLType type = translator.getSQLType();
                        return m_compatibleMetadata ? compatibleTypeOf(type) : type;
                    });
}

std::int32_t ResultSetMetaData::getColumnLength(std::int32_t column) const {
    return describe("ResultSetMetaData::getColumnLength", column, 0,
                    [](const Translator& translator) { return translator.getPrecision(); });
}

std::int32_t ResultSetMetaData::getPhysicalLength(std::int32_t column) const {
    const TracedCall call(streamerOf(m_tracedConnection), "ResultSetMetaData::getPhysicalLength", this);
    traceColumn(call, column);
    return call.returns(getColumnLength(column));
}

std::int32_t ResultSetMetaData::getPrecision(std::int32_t column) const {
    return describe("ResultSetMetaData::getPrecision", column, 0, [](const Translator& translator) -> std::int32_t {
        const Corvane_SQLType type = translator.getSQLType();
        const bool isVector = type == CORVANE_SQLTYPE_REAL_VECTOR || type == CORVANE_SQLTYPE_HALF_VECTOR;
        return isVector ? static_cast<std::uint16_t>(translator.getLength()) : translator.getPrecision();
    });
}

std::int32_t ResultSetMetaData::getScale(std::int32_t column, bool decfloatReportingScale) const {
    return describe("ResultSetMetaData::getScale", column, 0, [&](const Translator& translator) {
        const std::int32_t scale = translator.getScale();
        return scale != Conversion::NO_SCALE || decfloatReportingScale || m_reportDecfloatScale ? scale : 0;
    });
}

Corvane_NullBehavior ResultSetMetaData::isNullable(std::int32_t column) const {
    return describe(
        "ResultSetMetaData::isNullable", column, CORVANE_NULLABLE_UNKNOWN,
        [](const Translator& translator) { return translator.isNullable() ? CORVANE_NULLABLE : CORVANE_NO_NULLS; });
}

bool ResultSetMetaData::isIdentity(std::int32_t column) const {
    return describe("ResultSetMetaData::isIdentity", column, false,
                    [](const Translator& translator) { return translator.isIdentity(); });
}

Corvane_Retcode ResultSetMetaData::getColumnName(std::int32_t column, char* buffer, Encoding encoding,
                                                 long long bufferSize, long long* bufferLength) const {
    return copyName("ResultSetMetaData::getColumnName", column, {buffer, encoding, bufferSize, bufferLength},
                    &Translator::getColumnName);
}

Corvane_Retcode ResultSetMetaData::getColumnLabelName(std::int32_t column, char* buffer, Encoding encoding,
                                                      long long bufferSize, long long* bufferLength) const {
    return copyName("ResultSetMetaData::getColumnLabelName", column, {buffer, encoding, bufferSize, bufferLength},
                    &Translator::getColumnLabelName);
}

Corvane_Retcode ResultSetMetaData::getTableName(std::int32_t column, char* buffer, Encoding encoding,
                                                long long bufferSize, long long* bufferLength) const {
    return copyName("ResultSetMetaData::getTableName", column, {buffer, encoding, bufferSize, bufferLength},
                    &Translator::getTableName);
}

Corvane_Retcode ResultSetMetaData::getSchemaName(std::int32_t column, char* buffer, Encoding encoding,
                                                 long long bufferSize, long long* bufferLength) const {
    return copyName("ResultSetMetaData::getSchemaName", column, {buffer, encoding, bufferSize, bufferLength},
                    &Translator::getSchemaName);
}

}  // namespace Corvane
