#include "Interfaces/node/src_napi/row_maker.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

// Names are only ever data here. A row starts as a copy of `blank`, which has all keys as its own properties, so that
// no assignment reaches a prototype, not even that of `__proto__`. Nothing is called that a program could have
// replaced.
constexpr char kFunctionForKeys[] = R"js(
    (blank, ...keys) => (asArray, ...values) => {
        if (asArray) {
            return values;
        }
        const row = { ...blank };
        for (let i = 0; i < keys.length; i++) {
            row[keys[i]] = values[i];
        }
        return row;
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

bool RowMaker::setColumns(Napi::Env env, const ColumnInfos& columns) {
    const Napi::Object blank = Napi::Object::New(env);
    m_arguments.assign(columns.size() + 1, blank);
    for (std::size_t column = 0; column < columns.size(); ++column) {
        const Napi::String key = Napi::String::New(env, uniqueColumnName(columns, column, false));
        if (!blank.DefineProperty(Napi::PropertyDescriptor::Value(key, env.Null(), napi_default_jsproperty))) {
            return false;
        }
        setValue(column, key);
    }
    napi_value function = nullptr;
    if (napi_call_function(env, env.Undefined(), functionForKeys(env), m_arguments.size(), m_arguments.data(),
                           &function) != napi_ok) {
        return false;
    }
    m_function = Napi::Persistent(Napi::Function(env, function));
    return true;
}

Napi::Value RowMaker::makeRow(Napi::Env env, bool asArray) {
    m_arguments[0] = Napi::Boolean::New(env, asArray);
    napi_value row = nullptr;
    napi_call_function(env, env.Undefined(), m_function.Value(), m_arguments.size(), m_arguments.data(), &row);
    return {env, row};
}

}  // namespace orvik_talvo_client_2_28_20
