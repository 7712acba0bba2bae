#include "testserver/result.hpp"

#include <bit>
#include <cstring>

namespace testserver {
namespace {

using Kind = Value::Kind;

// A value is its kind, then a word with its number or the count of its bytes, then those bytes.
constexpr std::size_t kHeadSize = 1 + sizeof(std::int64_t);

bool hasBytes(Kind kind) {
    return kind == Kind::Text || kind == Kind::Blob || kind == Kind::Raw;
}

}  // namespace

Values::Values(const std::vector<Row>& rows) {
    for (const Row& row : rows) {
        for (const Cell& cell : row) {
            add(cell.view());
        }
    }
}

void Values::add(const Value& value) {
    const std::int64_t word = hasBytes(value.kind)       ? std::ssize(value.bytes)
                              : value.kind == Kind::Real ? std::bit_cast<std::int64_t>(value.real)
                                                         : value.integer;
    char head[kHeadSize] = {static_cast<char>(value.kind)};
    std::memcpy(head + 1, &word, sizeof word);
    m_block.append(head, kHeadSize).append(value.bytes);
    ++m_count;
}

Value Values::read(std::size_t& position) const {
    Value value{static_cast<Kind>(m_block.at(position))};
    std::int64_t word = 0;
    std::memcpy(&word, &m_block[position + 1], sizeof word);
    position += kHeadSize;
    if (hasBytes(value.kind)) {
        value.bytes = ByteView(m_block).substr(position, word);
        position += value.bytes.size();
    } else if (value.kind == Kind::Real) {
        value.real = std::bit_cast<double>(word);
    } else {
        value.integer = word;
    }
    return value;
}

}  // namespace testserver
