// The rows of JavaScript values of a batch, turned into its columns. JavaScript thread only.
#pragma once

#include <napi.h>

#include <cstdint>
#include <optional>
#include <vector>

#include "Interfaces/node/src_napi/batch_parameters.hpp"
#include "Interfaces/node/src_napi/js_arguments.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The argument of `execBatch`, within that call. Reading it may run getters of the program; when one throws, the
/// function fails with the exception pending.
///
/// How a value is converted depends on the rest of its column. In most batches no column mixes types, so the pass that
/// learns the types converts as it goes, and only the others are read a second time.
class BatchRows {
public:
    /// Whether `rows` is an array that holds nothing but arrays of `length` elements, and at least one.
    static bool allHaveLength(const Napi::Value& rows, std::uint32_t length);

    BatchRows(const Napi::Value& rows, bool useServerTypes) : m_rows(rows), m_useServerTypes(useServerTypes) {}

    /// False when the argument is no array of arrays of one length above 0.
    bool read();

    /// Without server types, decides how each column is converted. It may mix texts with one other type.
    bool checkColumnTypes(const std::vector<dqapi_bind_param_info>& descriptions, ErrorInfo& error);

    /// Hands over the converted values. `stmt` describes the server types, and is not used once a getter has run.
    bool getBindParameters(BatchParameters& parameters, dqapi_stmt* stmt, ErrorInfo& error);

private:
    enum class Conversion { Done, Unbindable, Incompatible };

    /// Calls `visit(column, value, type)` row by row, for as long as it returns true and the rows have their shape.
    template <class Visitor>
    bool forEachValue(Visitor visit) const;

    void startColumns(std::size_t count);
    Conversion convert(std::size_t column, const Napi::Value& value, JSType type,
                       std::optional<dqapi_data_type> serverType, JSType hint);

    Napi::Value m_rows;
    bool m_useServerTypes;
    BatchParameters m_parameters;
    bool m_isConverted = false;
    std::vector<std::uint32_t> m_typesFound;  ///< For each column, the mask of its values' types.
    std::vector<JSType> m_hints;
};

}  // namespace orvik_talvo_client_2_28_20
