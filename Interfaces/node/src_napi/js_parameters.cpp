#include "Interfaces/node/src_napi/js_parameters.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <string>

#include "Interfaces/node/src_napi/js_conversion.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

// Texts as numbers. A text is a number only as a whole: anything but white space after it refuses it.

constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

std::string_view withoutWhiteSpace(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
    return text.substr(0, text.find_last_not_of(kWhiteSpace) + 1);
}

/// All forms that `strtod` knows.
std::optional<double> readDouble(const std::string& text) {
    const NumberPrefix number = readNumberPrefix(text.c_str());
    const bool isLost = number.outOfRange && (number.value == 0 || std::isinf(number.value));
    if (number.length == 0 || isLost || text.find_first_not_of(kWhiteSpace, number.length) != std::string::npos) {
        return std::nullopt;
    }
    return number.value;
}

/// No hexadecimal forms, no "inf" and no "nan".
std::optional<double> readDecimalDouble(const std::string& text) {
    const bool isDecimal = withoutWhiteSpace(text).find_first_not_of("0123456789+-.eE") == std::string_view::npos;
    return isDecimal ? readDouble(text) : std::nullopt;
}

/// Digits, perhaps with a sign.
bool isPlainInteger(std::string_view text) {
    text = withoutWhiteSpace(text);
    text.remove_prefix(text.starts_with('+') || text.starts_with('-') ? 1 : 0);
    return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}

template <class Integer>
bool storePlainInteger(Parameter& parameter, std::string_view text) {
    text = withoutWhiteSpace(text);
    const bool isZero = text.find_first_not_of("+-0") == std::string_view::npos;
    text.remove_prefix(text.starts_with('+') ? 1 : 0);
    Integer number = 0;
    if (!isZero && std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) {
        return false;
    }
    setParamValue(parameter, number);
    return true;
}

// Storing. The functions that return false leave a value alone that they can't store unchanged.

/// Empty when the environment is ending, which the reader of a whole list finds out afterwards.
std::string textOf(const Napi::Value& value) {
    const Napi::String text = value.IsEmpty() ? Napi::String() : value.ToString();
    return text.IsEmpty() ? std::string() : text.Utf8Value();
}

bool isTrue(const Napi::Value& boolean) {
    return boolean.As<Napi::Boolean>().Value();
}

void storeString(Parameter& parameter, const Napi::Value& string) {
    // Most texts are short, and asking for the length first would go through them twice.
    constexpr std::size_t kLongestCharacter = 4;
    char shortText[256];
    std::size_t length = 0;
    napi_get_value_string_utf8(string.Env(), string, shortText, sizeof shortText, &length);
    if (length + kLongestCharacter < sizeof shortText) {
        setParamStringValue(parameter, {shortText, length});
        return;
    }
    napi_get_value_string_utf8(string.Env(), string, nullptr, 0, &length);
    napi_get_value_string_utf8(string.Env(), string, parameter.allocate(length + 1), length + 1, &parameter.length);
}

/// A boolean, number, BigInt or string as a text.
void storeText(Parameter& parameter, const Napi::Value& value, JSType type) {
    parameter.type = A_STRING;
    if (type == JS_BOOLEAN) {
        setParamStringValue(parameter, isTrue(value) ? "TRUE" : "FALSE");
    } else {
        storeString(parameter, type == JS_STRING ? value : value.ToString());
    }
}

void storeBytes(Parameter& parameter, const Napi::Value& buffer) {
    const std::span<char> bytes = bytesOfBuffer(buffer);
    parameter.type = A_BINARY;
    parameter.length = bytes.size();
    std::ranges::copy(bytes, parameter.allocate(bytes.size()));
}

bool storeBigInt(Parameter& parameter, const Napi::Value& bigInt) {
    bool lossless = false;
    if (parameter.type == A_UVAL64) {
        setParamValue(parameter, bigInt.As<Napi::BigInt>().Uint64Value(&lossless));
    } else {
        setParamValue(parameter, bigInt.As<Napi::BigInt>().Int64Value(&lossless));
    }
    return lossless;
}

/// The largest 64-bit integers are no doubles: the power of two that they round to stands for them.
template <class Integer>
bool storeWhole(Parameter& parameter, double number) {
    using Limits = std::numeric_limits<Integer>;
    constexpr auto kLargest = static_cast<double>(Limits::max());
    if (!(number >= static_cast<double>(Limits::min()) && number <= kLargest) || std::trunc(number) != number) {
        return false;
    }
    setParamValue(parameter, number == kLargest ? Limits::max() : static_cast<Integer>(number));
    return true;
}

/// In the form that the parameter's type asks for.
bool storeNumber(Parameter& parameter, std::optional<double> number) {
    if (!number) {
        return false;
    }
    switch (parameter.type) {
    case A_DOUBLE: setParamValue(parameter, *number); return true;
    case A_FLOAT:
        if (std::isfinite(*number) && std::fabs(*number) > std::numeric_limits<float>::max()) {
            return false;
        }
        setParamValue(parameter, static_cast<float>(*number));
        return true;
    case A_VAL64: return storeWhole<std::int64_t>(parameter, *number);
    case A_UVAL64: return storeWhole<std::uint64_t>(parameter, *number);
    case A_VAL32: return storeWhole<std::int32_t>(parameter, *number);
    case A_UVAL32: return storeWhole<std::uint32_t>(parameter, *number);
    case A_VAL16: return storeWhole<std::int16_t>(parameter, *number);
    case A_UVAL16: return storeWhole<std::uint16_t>(parameter, *number);
    case A_VAL8:
    case A_UVAL8: return storeWhole<std::uint8_t>(parameter, *number);
    default: return false;
    }
}

/// Any object stands for a value that comes in pieces if it says `sendParameterData: true`.
bool storeStreamedMarker(Parameter& parameter, const Napi::Value& object) {
    bool announcesPieces = false;
    const bool wasRead = forEachProperty(object.As<Napi::Object>(), [&](const std::string& name, Napi::Value value) {
        std::string text;
        if (compareString(name, "sendParameterData", false) && convertToString(value, text)) {
            announcesPieces = announcesPieces || compareString(text, "true", false);
        }
    });
    parameter = Parameter::streamedMarker();
    return wasRead && announcesPieces;
}

/// A boolean, number, BigInt or string in the form that its own type and the hint suggest.
bool storeByOwnType(Parameter& parameter, const Napi::Value& value, JSType type, JSType hint) {
    if (hint == JS_STRING || (type == JS_STRING && hint != JS_NUMBER && hint != JS_BIGINT)) {
        storeText(parameter, value, type);
        return true;
    }
    switch (type) {
    case JS_BOOLEAN: parameter.type = A_VAL32; return storeNumber(parameter, isTrue(value) ? 1 : 0);
    case JS_NUMBER: parameter.type = A_DOUBLE; return storeNumber(parameter, value.As<Napi::Number>().DoubleValue());
    case JS_BIGINT: parameter.type = A_VAL64; return storeBigInt(parameter, value);
    default: break;
    }
    const std::string text = textOf(value);
    if (hint == JS_NUMBER) {
        parameter.type = A_DOUBLE;
        return storeNumber(parameter, readDecimalDouble(text));
    }
    parameter.type = A_VAL64;
    return isPlainInteger(text) && storePlainInteger<std::int64_t>(parameter, text);
}

/// A boolean, number, BigInt or string in the form that the server has described.
bool storeAsServerType(Parameter& parameter, const Napi::Value& value, JSType type, dqapi_data_type serverType) {
    if (serverType == A_STRING) {
        storeText(parameter, value, type);
        return true;
    }
    parameter.type = serverType;
    const bool isWide = serverType == A_VAL64 || serverType == A_UVAL64;
    switch (type) {
    case JS_BOOLEAN: return storeNumber(parameter, isTrue(value) ? 1 : 0);
    case JS_NUMBER: return storeNumber(parameter, value.As<Napi::Number>().DoubleValue());
    case JS_BIGINT: return isWide ? storeBigInt(parameter, value) : storeNumber(parameter, readDouble(textOf(value)));
    default: break;
    }
    const std::string text = textOf(value);
    if (isWide && isPlainInteger(text)) {
        return serverType == A_VAL64 ? storePlainInteger<std::int64_t>(parameter, text)
                                     : storePlainInteger<std::uint64_t>(parameter, text);
    }
    return storeNumber(parameter, readDouble(text));
}

// Lists of values

/// Appends one value to the list; `position` names it in the error. An empty value is a getter that threw.
bool append(ParameterList& list, const Napi::Value& value, std::optional<dqapi_data_type> serverType,
            std::size_t position, ErrorInfo& error) {
    if (value.IsEmpty()) {
        return false;
    }
    if (!getBindParameter(value, getJSType(value), serverType, kNoTypeHint, list.emplace_back())) {
        getErrorMsgBindingParam(error, static_cast<std::int64_t>(position));
        return false;
    }
    return true;
}

bool takeByPosition(const Napi::Array& values, ParameterList& list, dqapi_stmt* stmt, bool useServerTypes,
                    ErrorInfo& error) {
    constexpr std::size_t kMostReserved = 1024;  // an array's length says nothing about what it holds
    std::size_t count = values.Length();
    ParameterDescriptions inputs;
    if (useServerTypes) {
        if (!describeInputs(stmt, inputs, error)) {
            return false;
        }
        count = std::min(count, inputs.size());
    }
    list.reserve(std::min(count, kMostReserved));
    for (std::uint32_t index = 0; index < count; ++index) {
        const auto serverType = useServerTypes ? std::optional(inputs[index].value.type) : std::nullopt;
        if (!append(list, values.Get(index), serverType, index, error)) {
            return false;
        }
    }
    return true;
}

struct NamedParameter {
    std::size_t index;
    std::string name;
    std::optional<dqapi_data_type> serverType;
};

/// `inputs` has the server types, if they are to be used.
std::vector<NamedParameter> namedParameters(const std::vector<dqapi_bind_param_info>& descriptions,
                                            const ParameterDescriptions& inputs) {
    std::vector<NamedParameter> named;
    for (std::size_t index = 0; index < descriptions.size(); ++index) {
        const dqapi_bind_param_info& description = descriptions[index];
        if (description.direction == DIRECTION_OUTPUT || description.name == nullptr) {
            continue;
        }
        NamedParameter& parameter = named.emplace_back(NamedParameter{index, description.name, std::nullopt});
        const auto input = std::ranges::find_if(inputs, [&](const dqapi_bind_data& candidate) {
            return candidate.name != nullptr && candidate.name == parameter.name;
        });
        if (input != inputs.end()) {
            parameter.serverType = input->value.type;
        }
    }
    return named;
}

bool takeByName(const Napi::Object& values, ParameterList& list, const std::vector<dqapi_bind_param_info>& descriptions,
                dqapi_stmt* stmt, bool useServerTypes, ErrorInfo& error) {
    ParameterDescriptions inputs;
    if (useServerTypes && !describeInputs(stmt, inputs, error)) {
        return false;
    }
    const std::vector<NamedParameter> parameters = namedParameters(descriptions, inputs);
    // Only what a for-in loop lists is a value: a parameter named "constructor" mustn't find that of `Object`.
    const Napi::Array keys = values.GetPropertyNames();
    if (keys.IsEmpty()) {
        return false;
    }
    std::vector<std::string> names(keys.Length());
    for (std::uint32_t index = 0; index < names.size(); ++index) {
        names[index] = textOf(keys.Get(index));
    }
    list.reserve(parameters.size());
    for (const NamedParameter& parameter : parameters) {
        if (std::ranges::find(names, parameter.name) == names.end() || (useServerTypes && !parameter.serverType)) {
            getErrorMsgBindingParam(error, static_cast<std::int64_t>(parameter.index));
            return false;
        }
        if (!append(list, values.Get(parameter.name), parameter.serverType, parameter.index, error)) {
            return false;
        }
    }
    return true;
}

}  // namespace

bool getBindParameter(const Napi::Value& value, JSType type, std::optional<dqapi_data_type> serverType, JSType hint,
                      Parameter& parameter) {
    if (serverType == A_INVALID_TYPE) {  // the database takes any
        serverType.reset();
    }
    switch (type) {
    case JS_UNDEFINED:
    case JS_NULL:
        parameter.type = !serverType || *serverType == A_VAL32 ? A_STRING : *serverType;
        parameter.isNull = 1;
        return true;
    case JS_BOOLEAN:
    case JS_NUMBER:
    case JS_BIGINT:
    case JS_STRING:
        return serverType ? storeAsServerType(parameter, value, type, *serverType)
                          : storeByOwnType(parameter, value, type, hint);
    case JS_BUFFER:
        if (serverType && *serverType != A_BINARY) {
            return false;
        }
        storeBytes(parameter, value);
        return true;
    case JS_ARRAY:
    case JS_OBJECT:
    case JS_FUNCTION: return storeStreamedMarker(parameter, value);
    default: return false;
    }
}

bool getInputParameters(const Napi::Value& values, ParameterList& list,
                        const std::vector<dqapi_bind_param_info>& descriptions, ErrorInfo& error, dqapi_stmt* stmt,
                        bool useServerTypes) {
    list.clear();
    try {
        if (!values.IsObject()) {
            return true;
        }
        const bool taken = values.IsArray()
                               ? takeByPosition(values.As<Napi::Array>(), list, stmt, useServerTypes, error)
                               : takeByName(values.As<Napi::Object>(), list, descriptions, stmt, useServerTypes, error);
        return taken && canRunJavaScript(values.Env());
    } catch (const std::bad_alloc&) {
        getErrorMsg(AddonError::AllocationFailed, error);
        return false;
    }
}

}  // namespace orvik_talvo_client_2_28_20
