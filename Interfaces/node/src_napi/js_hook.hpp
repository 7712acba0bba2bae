#pragma once

#include <napi.h>

#include <initializer_list>

namespace orvik_talvo_client_2_28_20 {

/// A function that the JavaScript wrapper hands to the add-on once and that is kept until the process ends.
/// Constant-initialised and never destroyed. JavaScript thread only.
class JSHook {
public:
    /// Keeps `function` if it is one and none has been kept before.
    void setOnce(const Napi::Value& function) {
        if (m_function == nullptr && function.IsFunction()) {
            m_env = function.Env();
            napi_create_reference(m_env, function, 1, &m_function);
        }
    }

    /// Calls the function, if there is one. What it throws stays pending.
    void call(std::initializer_list<napi_value> arguments = {}) const {
        napi_value function = nullptr;
        if (m_function != nullptr && napi_get_reference_value(m_env, m_function, &function) == napi_ok) {
            napi_call_function(m_env, Napi::Env(m_env).Undefined(), function, arguments.size(), arguments.begin(),
                               nullptr);
        }
    }

private:
    napi_env m_env = nullptr;
    napi_ref m_function = nullptr;
};

}  // namespace orvik_talvo_client_2_28_20
