// Walks any bytes as the rows of a chunk, forward and back. The chunk keeps them in a block of their exact size.
//
//     data format, row count, column count (1 to 8), a type code for each column, the rows
#include <algorithm>
#include <vector>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/resultset/FetchChunk.hpp"
#include "Interfaces/Corvane/impl/resultset/RowsFixture.hpp"
#include "testing/require.hpp"

namespace {

using Communication::Protocol::DataTypeCodeEnum;
using Bytes = std::vector<std::uint8_t>;
using testing::require;

/// Returns the values of the current row up to the first that is missing, which are read in both directions.
Bytes readRow(Corvane::FetchChunk& chunk, std::uint32_t columns, Corvane::ConnectionItem& item) {
    Bytes forward;
    Bytes backward;
    for (std::uint32_t column = 1; column <= columns; ++column) {
        const Corvane::Conversion::DatabaseValue value = chunk.part().getColumnData(column, item);
        forward.insert(forward.end(), value.data, value.data + value.size);
    }
    for (std::uint32_t column = columns; column >= 1; --column) {
        const Corvane::Conversion::DatabaseValue value = chunk.part().getColumnData(column, item);
        backward.insert(backward.begin(), value.data, value.data + value.size);
    }
    require(forward == backward);
    item.error().clear();
    return forward;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr std::size_t HEAD_SIZE = 3;
    if (size < HEAD_SIZE || data[1] == 0 || size < HEAD_SIZE + 1 + data[2] % 8U) {
        return 0;
    }
    const std::uint32_t columns = 1 + data[2] % 8U;
    std::vector<DataTypeCodeEnum> types;
    for (std::uint32_t index = 0; index < columns; ++index) {
        types.push_back(static_cast<DataTypeCodeEnum>(data[HEAD_SIZE + index]));
    }
    const std::span<const std::uint8_t> bytes(data + HEAD_SIZE + columns, data + size);

    Corvane::ConnectionItem item(zemtc::allocator::global_allocator(), nullptr, false, false);
    Corvane::FetchChunk chunk(item, {.columnTypes = types, .dataFormatVersion = data[0]});
    chunk.load(Corvane::RowsFixture(bytes, data[1]).part(), 1);

    // The rows follow each other without a gap, and the walk ends early only with an error.
    std::vector<Bytes> rows;
    std::size_t offset = 0;
    for (std::int64_t row = 1; chunk.setRow(row); ++row) {
        const Bytes& values = rows.emplace_back(readRow(chunk, columns, item));
        require(values.size() <= bytes.size() - offset &&
                std::equal(values.begin(), values.end(), bytes.data() + offset));
        offset += values.size();
    }
    require(static_cast<bool>(item.error()) == (rows.size() != data[1]));
    item.error().clear();

    // With types of a known size, the end check passes only when all rows and all bytes have been seen.
    const bool passes = chunk.checkEnd();
    const bool isMeasurable = std::none_of(types.begin(), types.end(), [&](DataTypeCodeEnum type) {
        return Corvane::valueFormsOf(data[0])[static_cast<std::size_t>(type)].kind == Corvane::ValueForm::Kind::Unknown;
    });
    require(passes != static_cast<bool>(item.error()));
    require(!passes || !isMeasurable || (rows.size() == data[1] && offset == bytes.size()));
    item.error().clear();

    for (std::size_t row = rows.size(); row > 0; row /= 2) {
        require(chunk.setRow(static_cast<std::int64_t>(row)) && readRow(chunk, columns, item) == rows[row - 1]);
    }
    return 0;
}
