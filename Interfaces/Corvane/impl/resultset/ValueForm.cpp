#include "Interfaces/Corvane/impl/resultset/ValueForm.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using Type = DataTypeCodeEnum;
using Kind = ValueForm::Kind;

struct Rule {
    Type type{};
    ValueForm form;
    std::int32_t sinceVersion = 0;
};

constexpr Rule RULES[] = {
    {Type::TINYINT, {Kind::Nullable, 1}},
    {Type::SMALLINT, {Kind::Nullable, 2}},
    {Type::INT, {Kind::Nullable, 4}},
    {Type::BIGINT, {Kind::Nullable, 8}},
    {Type::DECIMAL, {Kind::Fixed, 16}},
    {Type::REAL, {Kind::Fixed, 4}},
    {Type::DATE, {Kind::Fixed, 4}},
    {Type::TIME, {Kind::Fixed, 4}},
    {Type::DAYDATE, {Kind::Fixed, 4}},
    {Type::SECONDTIME, {Kind::Fixed, 4}},
    {Type::DOUBLE, {Kind::Fixed, 8}},
    {Type::TIMESTAMP, {Kind::Fixed, 8}},
    {Type::TABLE, {Kind::Fixed, 8}},
    {Type::LONGDATE, {Kind::Fixed, 8}},
    {Type::SECONDDATE, {Kind::Fixed, 8}},
    {Type::CHAR, {Kind::Prefixed}},
    {Type::VARCHAR1, {Kind::Prefixed}},
    {Type::NCHAR, {Kind::Prefixed}},
    {Type::NVARCHAR, {Kind::Prefixed}},
    {Type::BINARY, {Kind::Prefixed}},
    {Type::VARBINARY, {Kind::Prefixed}},
    {Type::STRING, {Kind::Prefixed}},
    {Type::NSTRING, {Kind::Prefixed}},
    {Type::BSTRING, {Kind::Prefixed}},
    {Type::VARCHAR2, {Kind::Prefixed}},
    {Type::TAVECSTRUCT, {Kind::Prefixed}},
    {Type::SHORTTEXT, {Kind::Prefixed}},
    {Type::ALPHANUM, {Kind::Prefixed}},
    {Type::GEOMETRY, {Kind::Prefixed}},
    {Type::POINT, {Kind::Prefixed}},
    {Type::CLOB, {Kind::LOB}},
    {Type::NCLOB, {Kind::LOB}},
    {Type::BLOB, {Kind::LOB}},
    {Type::LOCATOR, {Kind::LOB}},
    {Type::NLOCATOR, {Kind::LOB}},
    {Type::TEXT, {Kind::LOB}},
    {Type::BINTEXT, {Kind::LOB}},
    {Type::BOOLEAN, {Kind::Fixed, 1}, DATA_FORMAT_3},
    {Type::FIXED16, {Kind::Nullable, 16}, DATA_FORMAT_8},
    {Type::FIXED8, {Kind::Nullable, 8}, DATA_FORMAT_8},
    {Type::FIXED12, {Kind::Nullable, 12}, DATA_FORMAT_8},
    {Type::REAL_VECTOR, {Kind::Prefixed}, DATA_FORMAT_8},
    {Type::HALF_VECTOR, {Kind::Prefixed}, DATA_FORMAT_8},
};

constexpr ValueForms makeForms(std::int32_t version) noexcept {
    ValueForms forms{};
    for (const Rule& rule : RULES) {
        if (rule.sinceVersion <= version) {
            forms[static_cast<std::size_t>(rule.type)] = rule.form;
        }
    }
    return forms;
}

constexpr ValueForms BASE_FORMS = makeForms(DATA_FORMAT_1);
constexpr ValueForms FORMS_SINCE_3 = makeForms(DATA_FORMAT_3);
constexpr ValueForms FORMS_SINCE_8 = makeForms(DATA_FORMAT_8);

template <class Length>
std::uint64_t measureLongValue(const unsigned char* value, std::uint64_t available) noexcept {
    constexpr std::uint64_t HEADER_SIZE = 1 + sizeof(Length);
    return available < HEADER_SIZE ? HEADER_SIZE : HEADER_SIZE + loadLittleEndian<Length>(value + 1);
}

std::uint64_t measureLOB(const unsigned char* value, std::uint64_t available) noexcept {
    constexpr std::uint64_t NULL_SIZE = 2;
    constexpr std::uint64_t DESCRIPTOR_SIZE = ValueForm::LOB_DESCRIPTOR_SIZE;
    constexpr unsigned IS_NULL = 1;
    constexpr unsigned HAS_DATA = 2;
    constexpr std::size_t DATA_LENGTH_OFFSET = 28;

    if (available < NULL_SIZE || (value[1] & IS_NULL) != 0) {
        return NULL_SIZE;
    }
    if (available < DESCRIPTOR_SIZE || (value[1] & HAS_DATA) == 0) {
        return DESCRIPTOR_SIZE;
    }
    return DESCRIPTOR_SIZE + loadLittleEndian<std::uint32_t>(value + DATA_LENGTH_OFFSET);
}

}  // namespace

std::uint64_t ValueForm::measureByHeader(const unsigned char* value, std::uint64_t available) const noexcept {
    if (kind != Kind::Prefixed) {
        return kind == Kind::LOB ? measureLOB(value, available) : 0;
    }
    switch (*value) {
    case LengthIndicator::TWO_BYTES: return measureLongValue<std::uint16_t>(value, available);
    case LengthIndicator::FOUR_BYTES: return measureLongValue<std::uint32_t>(value, available);
    default: return 1;
    }
}

const ValueForms& valueFormsOf(std::int32_t dataFormatVersion) noexcept {
    if (dataFormatVersion < DATA_FORMAT_3 || dataFormatVersion > DATA_FORMAT_10) {
        return BASE_FORMS;
    }
    return dataFormatVersion < DATA_FORMAT_8 ? FORMS_SINCE_3 : FORMS_SINCE_8;
}

}  // namespace Corvane
