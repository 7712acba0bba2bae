#include "Interfaces/node/src_napi/execute_options.hpp"

#include <string>

#include "Interfaces/node/src_napi/js_conversion.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

bool textIs(const Napi::Value& value, std::string_view word) {
    std::string text;
    convertToString(value, text);
    return compareString(text, word, false);
}

}  // namespace

void BaseExecuteOptions::getExecuteOption(std::string_view name, const Napi::Value& value) {
    if (compareString(name, "communicationTimeout", false)) {
        convertToUInt(value, communicationTimeout);
    } else if (compareString(name, "useServerParameterTypes", false)) {
        useServerParameterTypes = textIs(value, "true");
    } else if (compareString(name, "vectorOutputType", false)) {
        vectorOutputType = textIs(value, "array")    ? VECTOR_OUTPUT_ARRAY
                           : textIs(value, "buffer") ? VECTOR_OUTPUT_BUFFER
                                                     : VECTOR_OUTPUT_NOT_SET;
    }
}

bool BaseExecuteOptions::getExecuteOptions(const Napi::Value& options) {
    return !options.IsObject() ||
           forEachProperty(options.As<Napi::Object>(),
                           [this](std::string_view name, const Napi::Value& value) { getExecuteOption(name, value); });
}

void ExecuteOptions::getExecuteOption(std::string_view name, const Napi::Value& value) {
    if (compareString(name, "nestTables", false)) {
        nestTables = textIs(value, "true");
    } else if (compareString(name, "rowsAsArray", false)) {
        rowsAsArray = textIs(value, "true");
    } else if (compareString(name, "queryTimeout", false)) {
        convertToInt(value, queryTimeout);
    } else {
        BaseExecuteOptions::getExecuteOption(name, value);
    }
}

bool CancelOptions::getCancelOptions(const Napi::Object& options) {
    bool found = false;
    forEachProperty(options, [&](std::string_view name, const Napi::Value& value) {
        if (compareString(name, "abortTimeout", false)) {
            convertToInt(value, abortTimeout);
            found = true;
        }
    });
    return found;
}

}  // namespace orvik_talvo_client_2_28_20
