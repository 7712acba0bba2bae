#include "Interfaces/node/src_napi/js_error.hpp"

#include <memory>
#include <utility>

#include "Interfaces/node/src_napi/async_worker.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

void throwAtOnce(Napi::Env env, const ErrorInfo& error) {
    if (canRunJavaScript(env)) {
        napi_throw(env, createError(env, error));
    }
}

}  // namespace

bool canRunJavaScript(Napi::Env env) {
    // Node-API has no such question, but refuses in both cases every function that might run JavaScript.
    const napi_value undefined = env.Undefined();
    bool equal = false;
    return napi_strict_equals(env, undefined, undefined, &equal) == napi_ok;
}

Napi::Value createError(Napi::Env env, const ErrorInfo& error) {
    const Napi::String message = Napi::String::New(env, error.message);
    napi_value created = nullptr;
    if (napi_create_error(env, nullptr, message, &created) != napi_ok) {
        return env.Undefined();
    }
    // Defined rather than assigned: the message that an Error is born with isn't enumerable, and would be missing
    // from JSON and from copies.
    const napi_property_descriptor properties[] = {
        Napi::PropertyDescriptor::Value("code", Napi::Number::New(env, error.code), napi_default_jsproperty),
        Napi::PropertyDescriptor::Value("message", message, napi_default_jsproperty),
        Napi::PropertyDescriptor::Value("sqlState", Napi::String::New(env, error.sqlState), napi_default_jsproperty),
    };
    napi_define_properties(env, created, std::size(properties), properties);
    return {env, created};
}

void checkError(Napi::Env env, const ErrorInfo& error) {
    if (error.failed()) {
        throwAtOnce(env, error);
    }
}

void throwError(const Napi::CallbackInfo& info, const ErrorInfo& error, int callbackIndex) {
    if (callbackIndex < 0) {
        throwAtOnce(info.Env(), error);
    } else if (canRunJavaScript(info.Env())) {
        AsyncCall::QueueClient(std::make_unique<AsyncCall>(info[callbackIndex].As<Napi::Function>(), error));
    }
}

void throwError(const Napi::CallbackInfo& info, AddonError code, int callbackIndex) {
    ErrorInfo error;
    getErrorMsg(code, error);
    throwError(info, error, callbackIndex);
}

void throwError(const Napi::CallbackInfo& info, AddonError code, std::string message, int callbackIndex) {
    ErrorInfo error;
    getErrorMsg(code, std::move(message), error);
    throwError(info, error, callbackIndex);
}

void throwErrorIP(const Napi::CallbackInfo& info, int index, std::string_view function, std::string_view expected,
                  std::string_view received, int callbackIndex) {
    ErrorInfo error;
    getErrorMsgIP(index, function, expected, received, error);
    throwError(info, error, callbackIndex);
}

void asyncReturnUndefined(const Napi::Function& callback) {
    AsyncCall::QueueClient(std::make_unique<AsyncCall>(callback, ErrorInfo{}));
}

}  // namespace orvik_talvo_client_2_28_20
