// How an error record reaches JavaScript: thrown, or handed to a callback. JavaScript thread only.
//
// node-addon-api runs without C++ exceptions here. "Throwing" leaves a JavaScript exception pending and returns; of
// two exceptions in a row the first wins.
#pragma once

#include <napi.h>

#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The callback index of a call that has no callback.
constexpr int kNoCallback = -1;

/// False while an exception is pending, and for good once the thread's environment is being ended, as by
/// `Worker.terminate`. That can begin at any moment, and leaves no exception: calls just fail and give empty values.
bool canRunJavaScript(Napi::Env env);

/// A new `Error` with the properties `code`, `message` and `sqlState`.
Napi::Value createError(Napi::Env env, const ErrorInfo& error);

/// Throws the record if it holds an error.
void checkError(Napi::Env env, const ErrorInfo& error);

/// Throws the error, or, when `callbackIndex` is 0 or more, has that argument called with it later.
void throwError(const Napi::CallbackInfo& info, const ErrorInfo& error, int callbackIndex);

/// The same for the records that `getErrorMsg` and `getErrorMsgIP` make.
void throwError(const Napi::CallbackInfo& info, AddonError code, int callbackIndex);
void throwError(const Napi::CallbackInfo& info, AddonError code, std::string message, int callbackIndex);
void throwErrorIP(const Napi::CallbackInfo& info, int index, std::string_view function, std::string_view expected,
                  std::string_view received, int callbackIndex);

/// Has `callback` called with (undefined) later: the end of an asynchronous call that has nothing to do.
void asyncReturnUndefined(const Napi::Function& callback);

}  // namespace orvik_talvo_client_2_28_20
