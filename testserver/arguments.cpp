#include "testserver/arguments.hpp"

#include <algorithm>

#include "testserver/reader.hpp"
#include "testserver/types.hpp"

namespace testserver {
namespace {

/// An internal table has nothing in the row but this code.
constexpr TypeCode kItab{77};

Argument readField(Reader& reader, const Parameter& parameter) {
    Argument field{reader.number<std::uint8_t>()};
    const auto code = static_cast<TypeCode>(field.typeCode);
    if (field.isNull() || (code == kItab && parameter.type.code == kItab)) {
        return field;
    }
    const std::optional<std::size_t> size = fieldSize(code);
    if (!size || !accepts(parameter, code)) {
        throw Malformed(reader.offset() - 1, "the type code", std::to_string(field.typeCode),
                        "one for the described " + std::to_string(static_cast<int>(parameter.type.code)));
    }
    const std::size_t start = reader.position();
    field.bytes = *size > 0 ? reader.bytes(*size) : reader.bytesWithLength();
    field.lengthSize = static_cast<std::uint8_t>(reader.position() - start - field.bytes.size());
    return field;
}

}  // namespace

bool Argument::isLob() const {
    return testserver::isLob(static_cast<TypeCode>(typeCode));
}

std::vector<Field> fieldsOf(ArgumentRow row) {
    std::vector<Field> fields;
    fields.reserve(row.size());
    for (const Argument& one : row) {
        fields.push_back(
            {one.typeCode, one.lengthSize, Bytes(one.bytes), Bytes(one.lob), one.lobSize, one.lobChecksum});
    }
    return fields;
}

Arguments::Arguments(const RequestPart& part, std::span<const Parameter> parameters, std::size_t start)
    : m_rows(rowCountOf(part)), m_width(parameters.size()) {
    Reader reader(part);
    reader.bytes(start);
    m_fields.reserve(std::min(m_rows * m_width, reader.rest()));
    for (std::size_t row = 0; row < m_rows; ++row) {
        for (const Parameter& parameter : parameters) {
            m_fields.push_back(readField(reader, parameter));
        }
    }
    if (std::ranges::any_of(parameters, [](const Parameter& one) { return isLob(one.type.code); })) {
        findLobData(part, reader.position());
    } else {
        reader.expectEnd();
    }
}

/// A LOB's field is its options (1 byte), then the length (4) and the position (4) of its data in the part.
void Arguments::findLobData(const RequestPart& part, std::size_t endOfRows) {
    std::vector<std::pair<std::size_t, Argument*>> pieces;
    for (Argument& field : m_fields) {
        if (!field.isLob()) {
            continue;
        }
        const auto options = load<std::uint8_t>(field.bytes, 0);
        const bool hasData = load<std::uint32_t>(field.bytes, 1) > 0;
        expectLobOptions(options, hasData, part.dataOffset() + (field.bytes.data() - part.data.data()));
        field.isUnfinished = (options & lobOption::isLast) == 0;
        if (hasData) {
            pieces.emplace_back(load<std::uint32_t>(field.bytes, 5), &field);
        }
    }
    std::ranges::sort(pieces);
    Reader reader(part);
    reader.bytes(endOfRows);
    for (const auto& [position, field] : pieces) {
        if (position != reader.position()) {
            throw Malformed(reader.offset(), "the position of LOB data", std::to_string(position),
                            std::to_string(reader.position()));
        }
        field->lob = reader.bytes(load<std::uint32_t>(field->bytes, 1));
        field->lobSize = field->lob.size();
    }
    reader.expectEnd();
}

}  // namespace testserver
