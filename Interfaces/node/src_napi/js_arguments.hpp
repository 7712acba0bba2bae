// The types of JavaScript values and the check that every JavaScript method runs first. JavaScript thread only.
#pragma once

#include <napi.h>

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>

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
class GetDataRange {
public:
    /// Reads arguments that have passed `checkParameters`. On false the error has been reported as there.
    bool read(const Napi::CallbackInfo& info, int callbackIndex, std::int32_t leastLength);

    std::int32_t dataOffset() const { return m_dataOffset; }
    std::size_t length() const { return m_length; }

    /// Where a work step puts the bytes. JavaScript may transfer or resize the buffer's memory while a queued call
    /// runs, so such a call gets memory of its own.
    std::span<char> room();

    /// Brings the bytes into the buffer, if they aren't there yet. JavaScript thread. False, with an error, when the
    /// buffer has become too small for them.
    bool deliver(std::string_view bytes, ErrorInfo& error) const;

private:
    std::int32_t m_dataOffset = 0;
    std::size_t m_bufferOffset = 0;
    std::size_t m_length = 0;
    Napi::ObjectReference m_buffer;
    std::span<char> m_destination;  ///< In the buffer; only for a call that runs at once.
    std::unique_ptr<char[]> m_ownMemory;
};

}  // namespace orvik_talvo_client_2_28_20
