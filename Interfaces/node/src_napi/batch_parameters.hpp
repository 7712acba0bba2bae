// The values of a batch. JavaScript gives them row by row; the C API wants one array for each parameter.
#pragma once

#include <napi.h>

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/parameters.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The values of one parameter in all rows.
class BatchColumn {
public:
    explicit BatchColumn(std::size_t rowCount);

    /// False when the value's form differs from that of the earlier ones. Texts and binaries are one form.
    bool append(Parameter const& value);

    /// Lays the values out at equal distances, and returns the C API's view of them. Once, after the last `append`.
    dqapi_data_value layOut();

private:
    dqapi_data_type m_type = A_INVALID_TYPE;  ///< Of the first value that isn't NULL, or else of the first.
    bool m_hasValue = false;
    std::size_t m_maxLength = 0;  ///< The largest buffer size of a value.
    std::string m_bytes;          ///< The values back to back.
    std::vector<std::size_t> m_lengths;
    std::vector<dqapi_bool> m_nulls;
    std::unique_ptr<char[]> m_slots;
};

/// All that the C API points to while a batch runs.
struct BatchParameters {
    std::uint32_t rowCount = 0;
    std::uint32_t valuesPerRow = 0;
    std::vector<BatchColumn> inputs;
    std::list<BatchColumn> outputs;  ///< Nobody reads them; they only replace the bindings of an earlier execution.

    /// Binds column i to the i-th input parameter, of which there must be as many. Under the connection's lock.
    bool bind(dqapi_connection* connection, dqapi_stmt* stmt, ErrorInfo& error);
};

/// The argument of `execBatch`, within that call. Reading it may run getters of the program; when one throws, the
/// function fails with the exception pending.
///
/// How a value is converted depends on the rest of its column. In most batches no column mixes types, so the pass that
/// learns the types converts as it goes, and only the others are read a second time.
class BatchRows {
public:
    /// Whether `rows` is an array that holds nothing but arrays of `length` elements, and at least one.
    static bool allHaveLength(Napi::Value const& rows, std::uint32_t length);

    BatchRows(Napi::Value const& rows, bool useServerTypes) : m_rows(rows), m_useServerTypes(useServerTypes) {}

    /// False when the argument is no array of arrays of one length above 0.
    bool read();

    /// Without server types, decides how each column is converted. It may mix texts with one other type.
    bool checkColumnTypes(std::vector<dqapi_bind_param_info> const& descriptions, ErrorInfo& error);

    /// Hands over the converted values. `stmt` describes the server types, and is not used once a getter has run.
    bool getBindParameters(BatchParameters& parameters, dqapi_stmt* stmt, ErrorInfo& error);

private:
    enum class Conversion { Done, Unbindable, Incompatible };

    /// Calls `visit(column, value, type)` row by row, for as long as it returns true and the rows have their shape.
    template <class Visitor>
    bool forEachValue(Visitor visit) const;

    void startColumns(std::size_t count);
    Conversion convert(std::size_t column, Napi::Value const& value, JSType type,
                       std::optional<dqapi_data_type> serverType, JSType hint);

    Napi::Value m_rows;
    bool m_useServerTypes;
    BatchParameters m_parameters;
    bool m_isConverted = false;
    std::vector<std::uint32_t> m_typesFound;  ///< For each column, the mask of its values' types.
    std::vector<JSType> m_hints;
};

}  // namespace orvik_talvo_client_2_28_20
