#include "Interfaces/node/src_napi/connect_parameters.hpp"

#include <algorithm>
#include <utility>

#include "Interfaces/node/src_napi/connection_string.hpp"
#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/js_conversion.hpp"
#include "Interfaces/node/src_napi/open_connections.hpp"
#include "Interfaces/node/src_napi/utils.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

struct IdentityWriter {
    ConnectionStringWriter& partFor(std::string_view key) { return isSessionVariable(key) ? variables : poolKey; }

    ConnectionStringWriter poolKey;
    ConnectionStringWriter variables;
};

void interpretText(ConnectParameters& parameters, ConnectionSettings& settings, IdentityWriter& identity,
                   ErrorInfo& error) {
    ConnectionStringWriter passedOn;
    std::string_view rest = parameters._conn_str;
    for (Attribute attribute; searchAttribute(rest, attribute, error);) {
        if (settings.checkProperty(attribute.key, attribute.value)) {
            passedOn.addAttribute(attribute);
        }
        if (isPasswordKey(attribute.key)) {
            identity.poolKey.addProperty(attribute.key, attribute.value);
        } else {
            identity.partFor(attribute.key).addAttribute(attribute);
        }
    }
    parameters._conn_str = passedOn.text();
}

void interpretLists(ConnectParameters& parameters, ConnectionSettings& settings, IdentityWriter& identity,
                    ErrorInfo& error) {
    const std::vector<std::string> keys = std::exchange(parameters._prop_keys, {});
    std::vector<std::string> values = std::exchange(parameters._prop_values, {});
    for (std::size_t index = 0; index < keys.size() && checkKeyLength(keys[index], error); ++index) {
        if (settings.checkProperty(keys[index], values[index])) {
            parameters._prop_keys.push_back(keys[index]);
            parameters._prop_values.push_back(values[index]);
        }
        identity.partFor(keys[index]).addProperty(keys[index], values[index]);
    }
}

/// Whether the C API would see only a part of some text, and so another user, file or set of properties.
bool wouldBeCut(const ConnectParameters& parameters) {
    if (!parameters._params_from_object) {
        return goesOnAfterNul(parameters._conn_str);
    }
    return std::ranges::any_of(parameters._prop_keys, goesOnAfterNul) ||
           std::ranges::any_of(parameters._prop_values, goesOnAfterNul);
}

/// A `databaseName` without a text, such as a URL, would pass for none, and so for a database that is gone at the end.
void checkDatabaseName(std::string_view key, const Napi::Value& value) {
    if (!value.IsUndefined() && !value.IsNull() && compareString(key, "databaseName", false)) {
        ErrorInfo error;
        getErrorMsg(AddonError::InvalidArguments,
                    "Invalid value of the connection property 'databaseName': expected string, received " +
                        getJSTypeName(getJSType(value)) + ".",
                    error);
        checkError(value.Env(), error);
    }
}

bool connect(dqapi_connection* handle, const ConnectParameters& parameters) {
    if (!parameters._params_from_object) {
        return g_api.vexel_connect(handle, parameters._conn_str.c_str()) != 0;
    }
    const auto set = [handle](const std::string& key, const std::string& value) {
        return g_api.vexel_set_connect_property(handle, key.c_str(), value.c_str()) != 0;
    };
    for (std::size_t index = 0; index < parameters._prop_keys.size(); ++index) {
        if (!set(parameters._prop_keys[index], parameters._prop_values[index])) {
            return false;
        }
    }
    return set("CHARSET", "UTF-8") && g_api.vexel_connect2(handle) != 0;
}

}  // namespace

bool ConnectParameters::read(const Napi::Value& parameters) {
    *this = {};
    if (parameters.IsString()) {
        _conn_str = parameters.As<Napi::String>().Utf8Value();
        return true;
    }
    _params_from_object = true;
    return getConnectionString(parameters.As<Napi::Object>(), _conn_str, _prop_keys, _prop_values);
}

SessionIdentity ConnectParameters::getConnectionProperties(ConnectionSettings& settings, ErrorInfo& error) {
    IdentityWriter identity;
    (_params_from_object ? interpretLists : interpretText)(*this, settings, identity, error);
    return {identity.poolKey.text(), identity.variables.text()};
}

dqapi_connection* ConnectParameters::openSession(ErrorInfo& error,
                                                 const std::function<void(dqapi_connection*)>& prepare) const {
    if (wouldBeCut(*this)) {
        getErrorMsgInvalidConnectionString(error);
        return nullptr;
    }
    dqapi_connection* const handle = g_api.vexel_new_connection();
    if (handle == nullptr) {
        getErrorMsg(AddonError::AllocationFailed, error);
        return nullptr;
    }
    if (prepare) {
        prepare(handle);
    }
    if (!connect(handle, *this)) {
        getFailureMsg(handle, error);
        g_api.vexel_free_connection(handle);
        return nullptr;
    }
    OpenConnections::increment();
    return handle;
}

bool getConnectionString(const Napi::Object& options, std::string& text, std::vector<std::string>& keys,
                         std::vector<std::string>& values) {
    ConnectionStringWriter writer;
    const bool complete = forEachProperty(options, [&](const std::string& key, const Napi::Value& value) {
        keys.push_back(key);
        if (!convertToString(value, values.emplace_back())) {
            checkDatabaseName(key, value);
        }
        writer.addProperty(key, values.back());
    });
    text = writer.text();
    return complete;
}

}  // namespace orvik_talvo_client_2_28_20
