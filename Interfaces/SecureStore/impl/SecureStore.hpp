// The user's secure store, as the client uses it: where it is, and the user keys in it.
//
// Any thread may call these functions, but the store has one configuration for the whole process: hold a `StoreAccess`
// from the call that configures it to the last one that relies on that. Failures are `zemtc::exception`s with the codes
// of ErrorCodes.hpp. A null name is an empty one.
#pragma once

#include <cstddef>
#include <cstdio>
#include <ctime>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/SecureStore/impl/StoreLock.hpp"
#include "zemt/iosfwd.hpp"
#include "zemt/string_fwd.hpp"

namespace SecureStore {

/// Points the store at the user's profile directory for a host name (see `UserProfile`), and tells which that is. For
/// `express` see qsecplimsec.h.
void setConfig(const char* hostName, Corvane::EncodedString& path, bool express, bool create);
void setConfig(const char* hostName, bool express, bool create);

/// When the data file was last written, in whole seconds; throws when there is none. Configures the store first unless
/// `alreadyConfigured`. `path` receives the directory, also when it throws for a missing file.
std::time_t getLastModifiedTime(const char* hostName, bool alreadyConfigured, Corvane::EncodedString& path);
std::time_t getLastModifiedTime(const char* hostName, bool alreadyConfigured);
/// Of the configured store; 0 in place of an exception.
std::time_t getLastModifiedTimeNoExcept();

// User keys. A key is the records with these suffixes, written one right after the other in this order. Only the
// password is encrypted.

inline constexpr char ConnectionEnvSuffix[] = "DB_CON_ENV";
inline constexpr char DatabaseNameSuffix[] = "DB_DATABASE_NAME";  ///< May be missing.
inline constexpr char UserSuffix[] = "DB_USER";
inline constexpr char PasswordSuffix[] = "DB_PASSWORD";

/// Turns the letters of a key's name into capitals. Throws ERR_SECSTORE_INVALID_KEY for anything but letters, digits
/// and "._-".
void normalizeKey(zemtc::string& key);

/// "ZQB/<key, normalised>/<suffix>".
zemtc::string recordName(const char* key, const char* suffix);

/// Reads the records of a user key as one consistent set; false when a required one does not exist. User and password
/// become UTF-8 strings, the other two ASCII. Throws for a value that isn't UTF-8.
///
/// It reads without the file lock first, unless `lockFromStart`; whatever goes wrong there may be a writer's work in
/// progress, so it then reads again under the lock and reports only that. Unless `alreadyConfigured` it configures the
/// store for `hostName`, as that of `userName` when one is given. The last three arguments may be null: `rc` and
/// `fatalError` receive the outcome of the last record's read, and `debugStream` a trace without the values.
bool getKeyInformation(const char* key, const char* hostName, const char* userName,
                       Corvane::EncodedString& connectionEnv, Corvane::EncodedString& user,
                       Corvane::EncodedString& password, Corvane::EncodedString& databaseName, bool alreadyConfigured,
                       bool lockFromStart, int* rc, bool* fatalError, zemtc::ostringstream* debugStream);

/// Stores a user key in the configured store, in place of any other of that name; `databaseName` may be null. Its
/// records change together (see `qsecplimsec_putTogether`), so a failure leaves the old key or the new one. So does a
/// kill, unless the data file is one that must be changed in place; the key may then have to be set again.
/// The name has at most 48 characters, or 43 with a database. The first password of a process takes over a second.
void setKeyInformation(const char* key, const char* connectionEnv, const char* user, const char* password,
                       const char* databaseName);

// Upkeep of the configured store

/// Encrypts the store under a new random key, and returns how many records that were. The first random bytes of a
/// process take over a second.
int changeKey();

/// Sets the data file's time to now, so that cached keys are read again.
void touch();

bool isKeyFileExists();
/// Whether an interrupted conversion has left a backup; `buffer` then tells what to do.
bool isBackupExists(char* buffer, std::size_t size);
/// Removes the backups. Returns a code of qsecplimsec.h.
int removeRemnant();
void reportSimulatedDefect(const char** name, const char** file, int* line, int* count);

// The installation

/// The "Hostname=" of the file install/installation.ini beside the library; empty without one.
void getInstallationIniVirtualHost(zemtc::string& hostName);
/// The rest of the first line that begins "Hostname="; empty when that has no line end, or there is none or no file.
void readHostname(std::FILE* file, zemtc::string& hostName);
/// The path of the loaded library. On Linux always empty.
zemtc::string getModuleFileName();

}  // namespace SecureStore
