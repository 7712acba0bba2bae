// The buffers into which the C API writes the rows that it fetches.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <vector>

#include "Interfaces/node/src_napi/column_info.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {

/// One record for each column, with the arrays that it points to. The C API keeps writing to them until it is told
/// otherwise: after their end, the columns must be bound anew or `unbindColumns` succeed before the next fetch.
class DataValueCollection {
public:
    /// Adds a record with room for `rows` values of `bufferSize` bytes. False when there is no memory for them.
    bool append(dqapi_data_type type, std::size_t bufferSize, std::size_t rows);
    void clear();

    /// For row sets of one row: gives each value that was longer than its buffer a larger one, with the whole value in
    /// it. A value stays cut when the library doesn't hand it out singly, or when there is no memory.
    void completeCutValues(dqapi_stmt* stmt) {
        for (std::size_t column = 0; column < m_values.size(); ++column) {
            const dqapi_data_value& value = m_values[column];
            if (*value.is_null == 0 && isCut(value, *value.length)) {
                completeValue(stmt, column);
            }
        }
    }

    std::size_t size() const { return m_values.size(); }
    const dqapi_data_value& operator[](std::size_t column) const { return m_values[column]; }
    auto begin() const { return m_values.begin(); }
    auto end() const { return m_values.end(); }

private:
    struct Free {
        void operator()(void* cells) const { std::free(cells); }
    };

    /// From `calloc`, which touches no page of a large array: a huge row set costs only the rows that are fetched.
    template <class Cell>
    using ZeroedCells = std::unique_ptr<Cell[], Free>;

    struct Arrays {
        std::unique_ptr<char[]> buffer;
        ZeroedCells<std::size_t> lengths;
        ZeroedCells<dqapi_bool> nulls;
    };

    void completeValue(dqapi_stmt* stmt, std::size_t column);

    std::vector<dqapi_data_value> m_values;
    std::vector<Arrays> m_arrays;
};

/// Makes buffers for row sets of `rowSetSize` rows in the empty `values` and binds them; returns whether all went well.
/// LOB columns need a `lobBindSize` above 0, and get a buffer of that size that stays unbound.
bool allocateAndBindColumns(dqapi_stmt* stmt, std::uint32_t rowSetSize, const ColumnInfos& columns,
                            DataValueCollection& values, std::int32_t lobBindSize);

/// Takes back what `allocateAndBindColumns` told the C API, also after its failure. Returns whether the C API agreed.
/// Needs the connection's lock, and replaces the connection's error.
bool unbindColumns(dqapi_stmt* stmt);

/// The error for a value that can't be had, or not in full because it is longer than its buffer.
void getErrorMsgRetrievingData(ErrorInfo& error);

}  // namespace orvik_talvo_client_2_28_20
