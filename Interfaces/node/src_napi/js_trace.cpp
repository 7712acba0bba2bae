#include "Interfaces/node/src_napi/js_trace.hpp"

#include <string>

#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/js_conversion.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr std::size_t kLongestText = 100;

std::string shortened(const std::string& text) {
    return text.size() <= kLongestText ? text
                                       : text.substr(0, kLongestText) + "... [" + std::to_string(text.size()) + "]";
}

std::string describe(const Napi::Value& value) {
    switch (getJSType(value)) {
    case JS_NULL: return "NULL";
    case JS_STRING: return shortened(value.As<Napi::String>().Utf8Value());
    case JS_BOOLEAN: return value.As<Napi::Boolean>().Value() ? "true" : "false";
    case JS_NUMBER: return std::to_string(value.As<Napi::Number>().Int64Value());
    case JS_FUNCTION: return "<function>";
    case JS_ARRAY: return "array[" + std::to_string(value.As<Napi::Array>().Length()) + "]";
    case JS_BUFFER: return "buffer[" + std::to_string(bytesOfBuffer(value).size()) + "]";
    case JS_OBJECT: return "<object>";
    case JS_SYMBOL: return "<symbol>";
    default: return "<unknown>";
    }
}

}  // namespace

void traceReturn(const Napi::Value& value, InterfacesCommon::CallStackInfo* frame) {
    if (frame != nullptr && frame->isTracing()) {
        frame->methodReturnText(value.IsUndefined() ? "<" : ("<=" + describe(value)).c_str());
    }
}

}  // namespace orvik_talvo_client_2_28_20
