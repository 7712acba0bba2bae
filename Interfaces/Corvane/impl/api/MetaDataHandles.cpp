// The views on descriptions. A new prepare replaces a description, also one that an execution makes by itself, so a
// view asks its owner for it at each call.
#include "Interfaces/Corvane/impl/api/Frame.hpp"
#include "Interfaces/Corvane/impl/api/Storage.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSetMetaData.hpp"
#include "Interfaces/Corvane/impl/statement/ParameterMetaData.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"

namespace Corvane {
namespace {

using namespace api;
using Encoding = Corvane_StringEncodingType::Encoding;
using Owner = Corvane_ConnectionItemStorage;

struct Columns {
    using Item = Connection;
    using Description = ResultSetMetaData;
    static constexpr const char* CLASS_NAME = "Corvane_ResultSetMetaData";
    static const Description* of(const Owner& owner) { return owner.columns(); }
    static const char* hashOf(const Description& columns) { return columns.getStatementHashDirectRS(); }
};

struct Parameters {
    using Item = Connection;
    using Description = ParameterMetaData;
    static constexpr const char* CLASS_NAME = "Corvane_ParameterMetaData";
    static const Description* of(const Owner& owner) {
        return static_cast<PreparedStatement*>(owner.item)->getParameterMetaData();
    }
    static const char* hashOf(const Description& parameters) { return parameters.getStatementHashDirect(); }
};

/// One question to a description. The answer is `failure` when there is none.
template <class Family>
class Question {
public:
    using Description = typename Family::Description;

    explicit Question(const Owner* owner, const char* method = __builtin_FUNCTION()) noexcept
        : m_owner(*owner), m_method(method) {}

    /// Without lock and trace.
    template <class Read, class Result = std::invoke_result_t<Read, const Description&>>
    Result plain(Read read, std::type_identity_t<Result> failure = Failure<Result>::empty()) const {
        const Description* const description = m_owner.item != nullptr ? Family::of(m_owner) : nullptr;
        return description != nullptr ? read(*description) : failure;
    }

    /// In the frame of the connection, which also gets the errors.
    template <class Read, class Result = std::invoke_result_t<Read, const Description&>>
    Result scoped(Read read, std::type_identity_t<Result> failure = Failure<Result>::empty()) const {
        const BasicFrame<Family> frame(m_owner.item != nullptr ? m_owner.item->getConnection() : nullptr, this,
                                       m_method);
        const auto readTraced = [&](Connection& connection) {
            return plain(
                [&](const Description& description) {
                    if (filtersByStatementHash(connection)) {
                        connection.ownTracer().setCurrentStatementHash(Family::hashOf(description));
                    }
                    return read(description);
                },
                failure);
        };
        return frame.template run<KEEPS_HASH>(readTraced, failure);
    }

private:
    const Owner& m_owner;
    const char* m_method;
};

/// Applications know the three FIXED types as DECIMAL.
Corvane_SQLType reported(Corvane_SQLType type) noexcept {
    const bool isFixed =
        type == CORVANE_SQLTYPE_FIXED8 || type == CORVANE_SQLTYPE_FIXED12 || type == CORVANE_SQLTYPE_FIXED16;
    return isFixed ? CORVANE_SQLTYPE_DECIMAL : type;
}

}  // namespace

// ---- Columns

Corvane_ResultSetMetaData::Corvane_ResultSetMetaData(Corvane_ConnectionItemStorage* owner) : m_owner(owner) {}

int Corvane_ResultSetMetaData::getColumnCount() const {
    return Question<Columns>(m_owner).plain([](const auto& d) { return d.getColumnCount(); });
}

Corvane_SQLType Corvane_ResultSetMetaData::getColumnType(int column) const {
    return Question<Columns>(m_owner).plain([&](const auto& d) { return reported(d.getColumnType(column)); });
}

int Corvane_ResultSetMetaData::getColumnLength(int column) const {
    return Question<Columns>(m_owner).plain([&](const auto& d) { return d.getColumnLength(column); });
}

int Corvane_ResultSetMetaData::getPhysicalLength(int column) const {
    return Question<Columns>(m_owner).plain([&](const auto& d) { return d.getPhysicalLength(column); });
}

int Corvane_ResultSetMetaData::getPrecision(int column) const {
    return Question<Columns>(m_owner).plain([&](const auto& d) { return d.getPrecision(column); });
}

int Corvane_ResultSetMetaData::getScale(int column) const {
    return Question<Columns>(m_owner).plain([&](const auto& d) { return d.getScale(column, false); });
}

int Corvane_ResultSetMetaData::getDecfloatReportingScale(int column) const {
    return Question<Columns>(m_owner).plain([&](const auto& d) { return d.getScale(column, true); });
}

Corvane_NullBehavior Corvane_ResultSetMetaData::isNullable(int column) const {
    return Question<Columns>(m_owner).plain([&](const auto& d) { return d.isNullable(column); });
}

bool Corvane_ResultSetMetaData::isIdentity(int column) const {
    return Question<Columns>(m_owner).plain([&](const auto& d) { return d.isIdentity(column); });
}

bool Corvane_ResultSetMetaData::isWritable(int /*column*/) const {
    return false;
}

Corvane_Retcode Corvane_ResultSetMetaData::getColumnName(int column, char* buffer, Encoding encoding, long long size,
                                                         long long* length) const {
    return Question<Columns>(m_owner).scoped(
        [&](const auto& d) { return d.getColumnName(column, buffer, encoding, size, length); });
}

Corvane_Retcode Corvane_ResultSetMetaData::getColumnLabel(int column, char* buffer, Encoding encoding, long long size,
                                                          long long* length) const {
    return Question<Columns>(m_owner).scoped(
        [&](const auto& d) { return d.getColumnLabelName(column, buffer, encoding, size, length); });
}

Corvane_Retcode Corvane_ResultSetMetaData::getTableName(int column, char* buffer, Encoding encoding, long long size,
                                                        long long* length) const {
    return Question<Columns>(m_owner).scoped(
        [&](const auto& d) { return d.getTableName(column, buffer, encoding, size, length); });
}

Corvane_Retcode Corvane_ResultSetMetaData::getSchemaName(int column, char* buffer, Encoding encoding, long long size,
                                                         long long* length) const {
    return Question<Columns>(m_owner).scoped(
        [&](const auto& d) { return d.getSchemaName(column, buffer, encoding, size, length); });
}

// ---- Parameters

Corvane_ParameterMetaData::Corvane_ParameterMetaData(Corvane_PreparedStatementStorage* owner) : m_owner(owner) {}

int Corvane_ParameterMetaData::getParameterCount() const {
    return Question<Parameters>(m_owner).scoped([](const auto& d) { return d.getParameterCount(); });
}

Corvane_SQLType Corvane_ParameterMetaData::getParameterType(int parameter) const {
    return Question<Parameters>(m_owner).plain([&](const auto& d) { return reported(d.getParameterType(parameter)); });
}

Corvane_ParameterMode Corvane_ParameterMetaData::getParameterMode(int parameter) const {
    return Question<Parameters>(m_owner).plain([&](const auto& d) { return d.getParameterMode(parameter); });
}

int Corvane_ParameterMetaData::getParameterLength(int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.getParameterLength(parameter); });
}

int Corvane_ParameterMetaData::getPhysicalLength(int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.getPhysicalLength(parameter); });
}

int Corvane_ParameterMetaData::getPrecision(int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.getPrecision(parameter); });
}

int Corvane_ParameterMetaData::getScale(int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.getScale(parameter, false); });
}

int Corvane_ParameterMetaData::getDecfloatReportingScale(int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.getScale(parameter, true); });
}

Corvane_NullBehavior Corvane_ParameterMetaData::isNullable(int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.isNullable(parameter); },
                                                CORVANE_NULLABLE_UNKNOWN);
}

bool Corvane_ParameterMetaData::isIdentity(int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.isIdentity(parameter); });
}

Corvane_Retcode Corvane_ParameterMetaData::getParameterName(int parameter, char* buffer, Encoding encoding,
                                                            long long size, long long* length) const {
    return Question<Parameters>(m_owner).scoped(
        [&](const auto& d) { return d.getParameterName(parameter, buffer, encoding, size, length); });
}

bool Corvane_ParameterMetaData::hasTableParameter() const {
    return Question<Parameters>(m_owner).plain([](const auto& d) { return d.hasTableParameter(); });
}

bool Corvane_ParameterMetaData::isTableColumn(unsigned int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.isTableColumn(parameter); });
}

bool Corvane_ParameterMetaData::getTableColumnIndex(unsigned int parameter, unsigned int& table,
                                                    unsigned int& column) const {
    return Question<Parameters>(m_owner).scoped(
        [&](const auto& d) { return d.getTableColumnIndex(parameter, table, column); });
}

unsigned int Corvane_ParameterMetaData::getTableColumnMetadataIndex(unsigned int table, unsigned int column) const {
    return Question<Parameters>(m_owner).scoped(
        [&](const auto& d) { return d.getTableColumnMetadataIndex(table, column); });
}

unsigned int Corvane_ParameterMetaData::getNonTableMetadataIndex(unsigned int metadataIndex) const {
    return Question<Parameters>(m_owner).scoped(
        [&](const auto& d) { return d.getNonTableMetadataIndex(metadataIndex); });
}

unsigned int Corvane_ParameterMetaData::getNonTableParameterIndex(unsigned int parameter) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.getNonTableParameterIndex(parameter); });
}

unsigned int Corvane_ParameterMetaData::getTableColumnCount(unsigned int metadataIndex) const {
    return Question<Parameters>(m_owner).scoped([&](const auto& d) { return d.getTableColumnCount(metadataIndex); });
}

}  // namespace Corvane
