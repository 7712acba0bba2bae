// Rows that were fetched ahead, so that a cursor can move without a trip through the worker pool.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "Interfaces/node/src_napi/bound_columns.hpp"

namespace orvik_talvo_client_2_28_20 {

/// Copies of rows from bound columns with a row set of one, and a cursor over them. After the last copy comes the row
/// that is still in the bound buffers; without copies the cursor is there. One thread at a time may use it.
///
/// All lies in one block: a table with the start of each row, 8 bytes a row, and then the rows. A row begins at a
/// multiple of 8 with an `Entry` for each column, which the columns' bytes follow.
class CachedRows {
public:
    /// `boundValues` must stay as they are while there is a block.
    explicit CachedRows(const DataValueCollection& boundValues) : _bound_values(boundValues) {}

    /// Makes a block for up to `maxRows` rows within `limit` bytes, unless there is one or it would be of no use.
    void allocRows(std::int64_t perRowEstimate, std::int32_t maxRows, std::int32_t limit);
    void freeRows();

    /// Forgets the rows and keeps the block.
    void resetRows();

    /// Copies the row that is in the bound buffers. False when it doesn't fit, which sets `full`, or with an error.
    bool cacheFromBindColRow(ErrorInfo& error, bool& full);

    std::int32_t capacity() const { return _capacity; }
    bool isOnCachedRow() const { return _index < _count; }

    void moveToNextRow() {
        if (isOnCachedRow()) {
            ++_index;
        }
    }

    /// A value of the row under the cursor, good until the next call of any function here.
    const dqapi_data_value& getCachedCol(std::size_t column) {
        const dqapi_data_value& bound = _bound_values[column];
        if (!isOnCachedRow()) {
            return bound;
        }
        const Entry entry = rowTable()[_index][column];
        _scratch_length = entry.length;
        _scratch_null = entry.offset == 0;
        _scratch = {_block.get() + entry.offset, bound.buffer_size, &_scratch_length, bound.type, &_scratch_null, 0};
        return _scratch;
    }

private:
    struct Entry {
        std::int32_t offset;  ///< In the block; 0 for NULL.
        std::int32_t length;
    };

    Entry** rowTable() const { return reinterpret_cast<Entry**>(_block.get()); }

    const DataValueCollection& _bound_values;
    std::int32_t _capacity = 0;  ///< In rows; 0 without a block.
    std::int32_t _count = 0;
    std::int32_t _index = 0;  ///< Equal to `_count` on the row in the bound buffers.
    std::unique_ptr<char[]> _block;
    std::size_t _block_size = 0;
    std::size_t _write_offset = 0;

    dqapi_data_value _scratch{};
    std::size_t _scratch_length = 0;
    dqapi_bool _scratch_null = 0;
};

/// How many bytes of values a row will have, judged by the one in the bound buffers and, a third as much, by the sizes
/// of these. -1 when the numbers make no sense.
std::int64_t getPerRowDataEstimate(const DataValueCollection& boundValues);

}  // namespace orvik_talvo_client_2_28_20
