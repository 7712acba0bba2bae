#pragma once

#include <napi.h>

#include <vector>

#include "Interfaces/node/src_napi/column_info.hpp"

namespace orvik_talvo_client_2_28_20 {

/// Puts the values of a cursor's rows into arrays, or into objects under their columns' unique names. JavaScript thread
/// only.
///
/// It leaves that to a JavaScript function: one call of it costs about as much as setting a single property from here.
/// No code of the program runs meanwhile.
class RowMaker {
public:
    /// False, with an exception pending, when the function can't be made.
    bool setColumns(Napi::Env env, const ColumnInfos& columns);

    /// Fills in a value of the next row. The handle must live until `makeRow`.
    void setValue(std::size_t column, napi_value value) { m_arguments[column + 1] = value; }

    Napi::Value makeRow(Napi::Env env, bool asArray);

private:
    Napi::FunctionReference m_function;
    std::vector<napi_value> m_arguments;  ///< Of the call that is being prepared: one, then one for each column.
};

}  // namespace orvik_talvo_client_2_28_20
