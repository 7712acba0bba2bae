#pragma once

#include "include/Corvane.h"

namespace Corvane {

class Connection;
class ConnectProperties;
struct LogonData;

/// Fills the logon data with the server, user, password and database of the key in the secure user store that the
/// property "key" names. Does nothing without that property, and after the user was switched. The properties
/// "currentUser" and "authenticationX509" follow. `connection` gets the errors.
Corvane_Retcode applyUserKey(Connection& connection, ConnectProperties& properties, LogonData& logon);

}  // namespace Corvane
