// The types of JavaScript values and the check that every JavaScript method runs first. JavaScript thread only.
#pragma once

#include <napi.h>

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

#include "Interfaces/node/src_napi/js_error.hpp"

namespace orvik_talvo_client_2_28_20 {

/// One bit for each JavaScript type; masks combine them with `|`.
enum JSType : std::uint32_t {
    JS_UNDEFINED = 1,
    JS_NULL = 2,
    JS_STRING = 4,
    JS_BOOLEAN = 8,
    JS_NUMBER = 16,
    JS_FUNCTION = 32,
    JS_ARRAY = 64,
    JS_OBJECT = 128,
    JS_BUFFER = 256,
    JS_SYMBOL = 512,
    JS_BIGINT = 1024,
    JS_UNKNOWN = 2048,
};

/// An empty handle counts as undefined.
JSType getJSType(const Napi::Value& value);

/// The names of the types in `mask`, joined by "|".
std::string getJSTypeName(std::uint32_t mask);

/// What one argument may be.
struct ArgumentRule {
    constexpr ArgumentRule(std::uint32_t types, bool optional = false) : types(types), optional(optional) {}

    std::uint32_t types;
    bool optional;  ///< May be missing, undefined or null.
};

constexpr ArgumentRule optionalArgument(std::uint32_t types) {
    return {types, true};
}

/// The verdict of `checkParameters`; true when the arguments are right.
struct CheckedArguments {
    bool passed = false;
    int callbackIndex = kNoCallback;  ///< Of the first function among the arguments.
    std::uint32_t presentMask = 0;

    explicit operator bool() const { return passed; }
    bool hasCallback() const { return callbackIndex >= 0; }

    /// Whether the argument was given with one of its types.
    bool isPresent(int index) const { return (presentMask >> index & 1) != 0; }
};

/// Whether a function among the arguments is a callback, to which errors go.
enum class Callback { Possible, Never };

/// Holds the arguments against `rules`. On a mismatch the error, which names `function`, has been thrown or is on its
/// way to the callback.
CheckedArguments checkParameters(const Napi::CallbackInfo& info, const char* function,
                                 std::initializer_list<ArgumentRule> rules, Callback callback = Callback::Possible);

/// Which bytes of a value a `getData(index, dataOffset, buffer, bufferOffset, length)` wants, and where.
struct GetDataRange {
    std::int32_t dataOffset = 0;
    std::span<char> destination;

    /// Reads arguments that have passed `checkParameters`. On false the error has been reported as there.
    bool read(const Napi::CallbackInfo& info, int callbackIndex, std::int32_t leastLength);
};

}  // namespace orvik_talvo_client_2_28_20
