#include "Interfaces/node/src_napi/js_arguments.hpp"

#include <algorithm>

#include "Interfaces/node/src_napi/js_conversion.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr const char* kBufferTooSmall = "getData buffer is not large enough to copy length bytes to bufferOffset.";

int findCallback(const Napi::CallbackInfo& info) {
    for (std::size_t index = 0; index < info.Length(); ++index) {
        if (info[index].IsFunction()) {
            return static_cast<int>(index);
        }
    }
    return kNoCallback;
}

bool isBooleanWord(const Napi::Value& value) {
    bool meaning = false;
    return convertToBool(value, meaning);
}

}  // namespace

JSType getJSType(const Napi::Value& value) {
    switch (value.Type()) {
    case napi_undefined: return JS_UNDEFINED;
    case napi_null: return JS_NULL;
    case napi_string: return JS_STRING;
    case napi_boolean: return JS_BOOLEAN;
    case napi_number: return JS_NUMBER;
    case napi_bigint: return JS_BIGINT;
    case napi_function: return JS_FUNCTION;
    case napi_object: return value.IsArray() ? JS_ARRAY : value.IsBuffer() ? JS_BUFFER : JS_OBJECT;
    case napi_symbol: return JS_SYMBOL;
    default: return JS_UNKNOWN;
    }
}

std::string getJSTypeName(std::uint32_t mask) {
    static constexpr const char* kNamesByBit[] = {"undefined", "null",   "string", "boolean", "number", "function",
                                                  "array",     "object", "buffer", "symbol",  "bigint", "unknown type"};
    std::string names;
    for (const char* name : kNamesByBit) {
        if ((mask & 1) != 0) {
            names.append(names.empty() ? "" : "|").append(name);
        }
        mask >>= 1;
    }
    return names;
}

CheckedArguments checkParameters(const Napi::CallbackInfo& info, const char* function,
                                 std::initializer_list<ArgumentRule> rules, Callback callback) {
    CheckedArguments checked;
    if (callback == Callback::Possible) {
        checked.callbackIndex = findCallback(info);
    }
    std::size_t index = 0;
    for (const ArgumentRule& rule : rules) {
        const Napi::Value value = index < info.Length() ? info[index] : Napi::Value();
        const JSType type = getJSType(value);
        const bool isFirstMissing = index == info.Length();  // judged by its optional flag alone
        if (!isFirstMissing && ((rule.types & type) != 0 || (rule.types == JS_BOOLEAN && isBooleanWord(value)))) {
            checked.presentMask |= 1U << index;
        } else if (!rule.optional || (type != JS_UNDEFINED && type != JS_NULL)) {
            throwErrorIP(info, static_cast<int>(index), function, getJSTypeName(rule.types), getJSTypeName(type),
                         checked.callbackIndex);
            return checked;
        }
        ++index;
    }
    checked.passed = true;
    return checked;
}

bool GetDataRange::read(const Napi::CallbackInfo& info, int callbackIndex, std::int32_t leastLength) {
    const auto refuse = [&](const char* text) {
        throwError(info, AddonError::InvalidArguments, text, callbackIndex);
        return false;
    };
    m_dataOffset = info[1].As<Napi::Number>().Int32Value();
    const std::span<char> buffer = bytesOfBuffer(info[2]);
    const std::int64_t bufferOffset = info[3].As<Napi::Number>().Int32Value();
    const std::int64_t length = info[4].As<Napi::Number>().Int32Value();
    if (m_dataOffset < 0) {
        return refuse("Invalid dataOffset.");
    }
    if (bufferOffset < 0) {
        return refuse("Invalid bufferOffset.");
    }
    if (length < leastLength) {
        return refuse("Invalid length.");
    }
    if (std::ssize(buffer) < bufferOffset + length) {
        return refuse(kBufferTooSmall);
    }
    m_bufferOffset = bufferOffset;
    m_length = length;
    m_buffer = Napi::Persistent(info[2].As<Napi::Object>());
    if (callbackIndex < 0) {
        m_destination = buffer.subspan(m_bufferOffset, m_length);
    }
    return true;
}

std::span<char> GetDataRange::room() {
    if (m_destination.data() != nullptr) {
        return m_destination;
    }
    m_ownMemory = std::make_unique_for_overwrite<char[]>(m_length);
    return {m_ownMemory.get(), m_length};
}

bool GetDataRange::deliver(std::string_view bytes, ErrorInfo& error) const {
    const std::span<char> buffer = bytesOfBuffer(m_buffer.Value());
    if (buffer.size() < m_bufferOffset + bytes.size()) {
        getErrorMsg(AddonError::InvalidArguments, kBufferTooSmall, error);
        return false;
    }
    if (char* const destination = buffer.data() + m_bufferOffset; destination != bytes.data()) {
        std::ranges::copy(bytes, destination);
    }
    return true;
}

}  // namespace orvik_talvo_client_2_28_20
