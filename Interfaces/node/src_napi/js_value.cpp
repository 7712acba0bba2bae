#include "Interfaces/node/src_napi/js_value.hpp"

#include <string>

#include "Interfaces/node/src_napi/bound_columns.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"
#include "Interfaces/node/src_napi/utils.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

Napi::Value fail(Napi::Env env, AddonError code, ErrorInfo& error) {
    getErrorMsg(code, error);
    return env.Undefined();
}

Napi::Value stringValue(Napi::Env env, std::string_view text, ErrorInfo& error) {
    napi_value string = nullptr;
    if (napi_create_string_utf8(env, text.data(), text.size(), &string) != napi_ok) {
        return fail(env, AddonError::StringTooLong, error);
    }
    return {env, string};
}

Napi::Value bufferValue(Napi::Env env, std::string_view bytes) {
    return Napi::Buffer<char>::Copy(env, bytes.data(), bytes.size());
}

template <class Integer>
Napi::Value wideIntegerValue(Napi::Env env, Integer number) {
    if (!isSafeInteger(number)) {
        return Napi::String::New(env, std::to_string(number));
    }
    return Napi::Number::New(env, static_cast<double>(number));
}

Napi::Value smallIntegerValue(Napi::Env env, const dqapi_data_value& value, dqapi_native_type nativeType,
                              ErrorInfo& error) {
    std::int32_t number = 0;
    if (!convertToInt(error, value, number, true) || error.failed()) {
        return env.Undefined();
    }
    if (nativeType == NATIVE_BIT || nativeType == NATIVE_BOOLEAN) {
        return Napi::Boolean::New(env, number > 0);
    }
    napi_value result = nullptr;
    napi_create_int32(env, number, &result);
    return {env, result};
}

}  // namespace

Napi::Value getReturnValue(Napi::Env env, const dqapi_data_value& value, dqapi_native_type nativeType,
                           ErrorInfo& error) {
    if (isNull(value)) {
        return env.Null();
    }
    switch (value.type) {
    case A_INVALID_TYPE: return env.Null();
    case A_BINARY: return bufferValue(env, bytesOf(value));
    case A_STRING: return stringValue(env, bytesOf(value), error);
    case A_DOUBLE: return Napi::Number::New(env, loadNumber<double>(value.buffer));
    case A_FLOAT: return Napi::Number::New(env, loadNumber<float>(value.buffer));
    case A_VAL64: return wideIntegerValue(env, loadNumber<std::int64_t>(value.buffer));
    case A_UVAL64: return wideIntegerValue(env, loadNumber<std::uint64_t>(value.buffer));
    case A_UVAL32: return Napi::Number::New(env, loadNumber<std::uint32_t>(value.buffer));
    case A_VAL32:
    case A_VAL16:
    case A_UVAL16:
    case A_VAL8:
    case A_UVAL8: return smallIntegerValue(env, value, nativeType, error);
    }
    return fail(env, AddonError::InvalidDataType, error);
}

bool checkNotCut(const dqapi_data_value& value, ErrorInfo& error) {
    if (!isNull(value) && value.length != nullptr && isCut(value, *value.length)) {
        getErrorMsgRetrievingData(error);
        return false;
    }
    return true;
}

bool convertToInt(ErrorInfo& error, const dqapi_data_value& value, std::int32_t& result, bool report) {
    switch (value.type) {
    case A_STRING: result = readDecimalPrefix(std::string(bytesOf(value)).c_str()); return true;
    case A_VAL32: result = loadNumber<std::int32_t>(value.buffer); return true;
    case A_VAL16: result = loadNumber<std::int16_t>(value.buffer); return true;
    case A_UVAL16: result = loadNumber<std::uint16_t>(value.buffer); return true;
    case A_VAL8:
    case A_UVAL8: result = loadNumber<std::uint8_t>(value.buffer); return true;
    default:
        if (report) {
            getErrorMsg(AddonError::CannotConvertToInt, error);
        }
        return false;
    }
}

}  // namespace orvik_talvo_client_2_28_20
