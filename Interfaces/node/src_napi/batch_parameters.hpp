// The values of a batch as the C API wants them: one array for each parameter. No JavaScript.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "Interfaces/node/src_napi/parameters.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The values of one parameter in all rows.
class BatchColumn {
public:
    explicit BatchColumn(std::size_t rowCount);

    /// False when the value's form differs from that of the earlier ones. Texts and binaries are one form.
    bool append(const Parameter& value);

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
    ParameterDescriptions descriptions;

    /// Whether there is a column for each input parameter. This and `bind` need the connection's lock.
    bool describe(dqapi_connection* connection, dqapi_stmt* stmt, ErrorInfo& error);

    /// Binds column i to the i-th input parameter. After `describe`.
    bool bind(dqapi_connection* connection, dqapi_stmt* stmt, ErrorInfo& error);
};

}  // namespace orvik_talvo_client_2_28_20
