#include "Interfaces/node/src_napi/row_maker.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

// Names are only ever data here. One that every object has, such as `__proto__`, must be defined instead of assigned.
constexpr char kFunctionForKeys[] = R"js(
    (...keys) => {
        const anyInherited = keys.some((key) => key in {});
        return (asArray, ...values) => {
            if (asArray) {
                return values;
            }
            if (anyInherited) {
                return Object.fromEntries(keys.map((key, i) => [key, values[i]]));
            }
            const row = {};
            for (let i = 0; i < keys.length; i++) {
                row[keys[i]] = values[i];
            }
            return row;
        };
    })js";

/// Compiled once and kept until the process ends.
napi_value functionForKeys(Napi::Env env) {
    static constinit napi_ref kept = nullptr;
    if (kept == nullptr) {
        napi_create_reference(env, env.RunScript(kFunctionForKeys), 1, &kept);
    }
    napi_value function = nullptr;
    napi_get_reference_value(env, kept, &function);
    return function;
}

}  // namespace

bool RowMaker::setColumns(Napi::Env env, ColumnInfos const& columns) {
    std::vector<napi_value> keys;
    keys.reserve(columns.size());
    for (std::size_t column = 0; column < columns.size(); ++column) {
        keys.push_back(Napi::String::New(env, uniqueColumnName(columns, column, false)));
    }
    napi_value function = nullptr;
    if (napi_call_function(env, env.Undefined(), functionForKeys(env), keys.size(), keys.data(), &function) !=
        napi_ok) {
        return false;
    }
    m_function = Napi::Persistent(Napi::Function(env, function));
    m_arguments.resize(keys.size() + 1);
    return true;
}

Napi::Value RowMaker::makeRow(Napi::Env env, bool asArray) {
    m_arguments[0] = Napi::Boolean::New(env, asArray);
    napi_value row = nullptr;
    napi_call_function(env, env.Undefined(), m_function.Value(), m_arguments.size(), m_arguments.data(), &row);
    return {env, row};
}

}  // namespace orvik_talvo_client_2_28_20
