// JavaScript values as the texts, integers and booleans of properties and options. JavaScript thread only.
// Each conversion returns whether the value was of a kind that it converts.
#pragma once

#include <napi.h>

#include <cstdint>
#include <span>
#include <string>

#include "Interfaces/node/src_napi/js_error.hpp"
#include "Interfaces/node/src_napi/utils.hpp"

namespace orvik_talvo_client_2_28_20 {

/// A string as it is, a whole number in decimal, any other number with six decimals, a boolean as "true" or "false".
/// Anything else gives the empty text.
bool convertToString(const Napi::Value& value, std::string& result);

/// A number or a numeric text, cut to 32 bits; anything else gives -1. A text with more after its number stores the
/// number but counts as not converted.
bool convertToInt(const Napi::Value& value, std::int32_t& result);

/// The same unsigned; anything else gives 0.
bool convertToUInt(const Napi::Value& value, std::uint32_t& result);

/// A boolean or a boolean word; anything else leaves `result` alone.
bool convertToBool(const Napi::Value& value, bool& result);

/// A string, or the strings of an array joined by line ends. Returns how many were taken.
int getString(const Napi::Value& value, std::string& result);

/// The memory of a `Buffer` or of any other view: whatever its elements are, it counts in bytes.
std::span<char> bytesOfBuffer(const Napi::Value& buffer);

/// Calls `visit(name, value)` for each property that a for-in loop would list, in that order. Returns false, with the
/// exception pending, when a getter or a proxy threw.
template <class Visitor>
bool forEachProperty(const Napi::Object& object, Visitor visit) {
    const Napi::Array names = object.GetPropertyNames();
    if (names.IsEmpty()) {
        return false;
    }
    for (std::uint32_t index = 0, count = names.Length(); index < count; ++index) {
        const Napi::Value name = names.Get(index);
        const Napi::Value value = object.Get(name);
        if (value.IsEmpty()) {
            return false;
        }
        visit(name.As<Napi::String>().Utf8Value(), value);
    }
    return canRunJavaScript(object.Env());
}

}  // namespace orvik_talvo_client_2_28_20
