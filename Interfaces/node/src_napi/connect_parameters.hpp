// What a program says about the connection it wants, and the way of that to the C API.
#pragma once

#include <napi.h>

#include <functional>
#include <string>
#include <vector>

#include "Interfaces/node/src_napi/connection_settings.hpp"
#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

/// What a parked session must have been opened with to be taken in place of a new one.
struct SessionIdentity {
    std::string _pool_conn_str;      ///< All properties in their order, except for the session variables.
    std::string _session_variables;  ///< Those.
};

/// Holds passwords: none of this may reach a trace, an error text or JavaScript.
struct ConnectParameters {
    /// Replaces all by a string's or an object's. False, with the exception pending, when a getter threw or the name of
    /// the database has no text.
    bool read(const Napi::Value& parameters);

    /// Moves the add-on's own properties into `settings`, so that those for the C API are left. It stops silently where
    /// a text is malformed, and with an error at a key that is too long.
    SessionIdentity getConnectionProperties(ConnectionSettings& settings, ErrorInfo& error);

    /// A new session, counted as open, or null with an error. The C API gets the text, or an object's properties one
    /// by one and then the character set. `prepare`, if there is one, has the new handle before that.
    dqapi_connection* openSession(ErrorInfo& error, const std::function<void(dqapi_connection*)>& prepare = {}) const;

    std::string _conn_str;
    bool _params_from_object = false;
    std::vector<std::string> _prop_keys;  ///< With `_prop_values` the plain pairs of an object.
    std::vector<std::string> _prop_values;
};

/// Joins the properties of an object into `text`, and appends them as they are to the two lists. Fails as
/// `ConnectParameters::read` does.
bool getConnectionString(const Napi::Object& options, std::string& text, std::vector<std::string>& keys,
                         std::vector<std::string>& values);

}  // namespace orvik_talvo_client_2_28_20
