// The server's side of client-side encryption. It has no cipher, and never sees a key or a value in clear.
// README.md lists its statements.
#pragma once

#include "testserver/settings.hpp"

namespace testserver {

class Server;

/// Returns the settings with the connect option by which a server offers client-side encryption.
Settings withEncryption(Settings settings);

/// From now on the server keeps keys and encrypted columns. The catalogue lies in ordinary tables, with ids in
/// upper-case hexadecimal and versions in the order of their rows:
///
///     KEY_PAIRS (NAME, ID, ALGORITHM, PUBLIC_KEY)
///     COLUMN_KEYS (SCHEMA_NAME, NAME, ID, ALGORITHM, ADMINISTRATOR)     the last is the name of a key pair
///     KEY_COPIES (KEY_ID, PAIR_ID, WRAPPED)                             the last is Base64
void addKeyCatalogue(Server& server);

}  // namespace testserver
