#include "Interfaces/node/src_napi/cached_rows.hpp"

#include <algorithm>
#include <new>
#include <utility>

#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr std::int32_t kSlotSize = 8;  // of the row table, and of a row's table of columns

/// What a value is expected to take of its buffer. A text's buffer has four bytes for each character.
std::size_t expectedLength(const dqapi_data_value& value) {
    const std::size_t size = value.buffer_size;
    switch (value.type) {
    case A_BINARY: return size > 1024 ? size / 2 : size;
    case A_STRING: return size > 99 ? size / 8 : size / 4;
    default: return size;
    }
}

}  // namespace

std::int64_t getPerRowDataEstimate(const DataValueCollection& boundValues) {
    std::int64_t weighted = 0;
    for (const dqapi_data_value& value : boundValues) {
        const std::size_t length = isNull(value) ? 0 : bytesOf(value).size();
        if (!std::in_range<std::int32_t>(value.buffer_size) || !std::in_range<std::int32_t>(length)) {
            return -1;
        }
        weighted += static_cast<std::int64_t>(expectedLength(value) + 3 * length);
    }
    return weighted >> 2;
}

void CachedRows::allocRows(std::int64_t perRowEstimate, std::int32_t maxRows, std::int32_t limit) {
    static_assert(sizeof(Entry) == kSlotSize && sizeof(void*) == kSlotSize);
    const auto columns = static_cast<std::int64_t>(_bound_values.size());
    if (maxRows < 1 || columns == 0 || limit < 1 || perRowEstimate < 0 || _capacity > 0) {
        return;
    }
    const std::int64_t perRow = (perRowEstimate + kSlotSize * columns + 15) / 8 * 8;
    const std::int64_t rowsWithinLimit = limit / perRow;
    if (rowsWithinLimit < 1) {
        return;
    }
    std::int64_t size = limit;
    if (maxRows <= rowsWithinLimit) {
        size = maxRows * perRow;
    } else {
        maxRows = std::min(maxRows, limit / 10 / kSlotSize);
    }
    if (maxRows == 0) {
        return;
    }
    _block.reset(new (std::nothrow) char[size]);
    if (_block) {
        _block_size = size;
        _capacity = maxRows;
        resetRows();
    }
}

void CachedRows::freeRows() {
    _block.reset();
    _block_size = 0;
    _capacity = 0;
    resetRows();
}

void CachedRows::resetRows() {
    _count = 0;
    _index = 0;
    _write_offset = std::size_t{kSlotSize} * _capacity;
    std::fill_n(rowTable(), _capacity, nullptr);
}

bool CachedRows::cacheFromBindColRow(ErrorInfo& error, bool& full) {
    full = false;
    if (_capacity == 0) {
        getErrorMsg(AddonError::InternalError, "Internal Error: no allocated cached rows in moveBindColRowToCachedRows",
                    error);
        return false;
    }
    const std::size_t start = (_write_offset + 7) / 8 * 8;
    _write_offset = start + kSlotSize * _bound_values.size();
    if (_count == _capacity || _write_offset > _block_size) {
        full = true;
        return false;
    }
    auto* entry = reinterpret_cast<Entry*>(_block.get() + start);
    rowTable()[_count] = entry;
    for (const dqapi_data_value& value : _bound_values) {
        if (*value.is_null != 0) {
            *entry++ = {0, 0};
            continue;
        }
        const std::string_view bytes = bytesOf(value);
        if (bytes.size() > _block_size - _write_offset) {
            full = true;
            return false;
        }
        if (bytes.size() > value.buffer_size) {
            getErrorMsg(AddonError::InternalError, "Internal Error: length > buffer_size in moveBindColRowToCachedRows",
                        error);
            return false;
        }
        *entry++ = {static_cast<std::int32_t>(_write_offset), static_cast<std::int32_t>(bytes.size())};
        _write_offset += bytes.copy(_block.get() + _write_offset, bytes.size());
    }
    ++_count;
    return true;
}

}  // namespace orvik_talvo_client_2_28_20
