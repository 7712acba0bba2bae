#include "Interfaces/node/src_napi/js_conversion.hpp"

#include <charconv>
#include <cmath>
#include <limits>

namespace orvik_talvo_client_2_28_20 {
namespace {

std::string numberText(const Napi::Number& number) {
    const double value = number.DoubleValue();
    if (std::trunc(value) == value) {
        return std::to_string(number.Int64Value());
    }
    char text[32];  // a number with a fraction is below 2^52
    return {text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, 6).ptr};
}

/// Stores the number at the start of a string, cut toward zero, unless it is outside the integer's range.
template <class Integer>
bool convertText(const Napi::Value& value, Integer& result) {
    const std::string text = value.As<Napi::String>().Utf8Value();
    const NumberPrefix number = readNumberPrefix(text.c_str());
    const double whole = std::trunc(number.value);
    if (!(whole >= std::numeric_limits<Integer>::min() && whole <= std::numeric_limits<Integer>::max())) {
        return false;
    }
    result = static_cast<Integer>(whole);
    return number.length == text.size();
}

}  // namespace

bool convertToString(const Napi::Value& value, std::string& result) {
    switch (value.Type()) {
    case napi_string: result = value.As<Napi::String>().Utf8Value(); return true;
    case napi_number: result = numberText(value.As<Napi::Number>()); return true;
    case napi_boolean: result = value.As<Napi::Boolean>().Value() ? "true" : "false"; return true;
    default: result.clear(); return false;
    }
}

bool convertToInt(const Napi::Value& value, std::int32_t& result) {
    result = -1;
    if (value.IsNumber()) {
        result = value.As<Napi::Number>().Int32Value();
        return true;
    }
    return value.IsString() && convertText(value, result);
}

bool convertToUInt(const Napi::Value& value, std::uint32_t& result) {
    result = 0;
    if (value.IsNumber()) {
        result = value.As<Napi::Number>().Uint32Value();
        return true;
    }
    return value.IsString() && convertText(value, result);
}

bool convertToBool(const Napi::Value& value, bool& result) {
    if (value.IsBoolean()) {
        result = value.As<Napi::Boolean>().Value();
        return true;
    }
    return value.IsString() && convertToBool(std::string_view(value.As<Napi::String>().Utf8Value()), result);
}

int getString(const Napi::Value& value, std::string& result) {
    result.clear();
    int taken = 0;
    const auto take = [&](const Napi::Value& element) {
        if (element.IsString()) {
            result.append(taken++ > 0 ? "\n" : "").append(element.As<Napi::String>().Utf8Value());
        }
    };
    if (value.IsArray()) {
        const auto array = value.As<Napi::Array>();
        for (std::uint32_t index = 0, count = array.Length(); index < count; ++index) {
            take(array.Get(index));
        }
    } else {
        take(value);
    }
    return taken;
}

std::span<char> bytesOfBuffer(const Napi::Value& buffer) {
    void* data = nullptr;
    std::size_t size = 0;
    napi_get_buffer_info(buffer.Env(), buffer, &data, &size);
    return {static_cast<char*>(data), size};
}

}  // namespace orvik_talvo_client_2_28_20
