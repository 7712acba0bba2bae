#include "Interfaces/SecureStore/impl/SecureStore.hpp"

#include <memory>
#include <string_view>

#include "Interfaces/Corvane/Text/CharIterator.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/SecureStore/impl/CallPlimsec.hpp"
#include "Interfaces/SecureStore/impl/ErrorCodes.hpp"
#include "Interfaces/SecureStore/impl/UserProfile.hpp"
#include "kernel/flat/secure_clear.h"
#include "kernel/sec/rng/rng.h"
#include "zemt/ext/ascii.hpp"
#include "zemt/raise.hpp"
#include "zemt/sstream.hpp"
#include "zemt/string.hpp"

namespace SecureStore {
namespace {

using Corvane::EncodedString;
using Encoding = EncodedString::Encoding;
using zemtc::msgarg_text;

constexpr char SystemName[] = "ZQB";

zemtc::allocator& allocator() noexcept {
    return zemtc::allocator::global_allocator();
}

/// Where `getKeyInformation` leaves what it finds.
struct KeyOutputs {
    EncodedString& connectionEnv;
    EncodedString& user;
    EncodedString& password;
    EncodedString& databaseName;
    int* rc;
    bool* fatalError;
    zemtc::ostream* debug;
};

/// One attempt to read a user key, from its last record to its first. Only a locked pass throws.
class KeyPass {
public:
    KeyPass(const char* key, const KeyOutputs& outputs, bool locked) noexcept
        : m_key(key), m_outputs(outputs), m_locked(locked) {}

    bool run() {
        StoreLock lock(m_locked);
        if (m_outputs.debug != nullptr) {
            *m_outputs.debug << "\n      lockReadRecordSet: " << m_locked;
        }
        // As ASCII, a name or password would lose what lies beyond Latin-1.
        m_outputs.connectionEnv.set("", 0, Encoding::Ascii);
        m_outputs.databaseName.set("", 0, Encoding::Ascii);
        m_outputs.user.set("", 0, Encoding::UTF8);
        m_outputs.password.set("", 0, Encoding::UTF8);

        const bool complete = read(PasswordSuffix, m_outputs.password, Required) &&
                              read(UserSuffix, m_outputs.user, Required) &&
                              read(DatabaseNameSuffix, m_outputs.databaseName, Optional) &&
                              read(ConnectionEnvSuffix, m_outputs.connectionEnv, Required);
        if (complete) {
            lock.unlock();  // the end of the scope would ignore a failure
        }
        return complete;
    }

private:
    enum Need { Required, Optional };

    /// False ends the pass.
    bool read(const char* suffix, EncodedString& value, Need need) {
        const zemtc::string record = recordName(m_key, suffix);
        const CallPlimsecGet get(record.c_str(), m_outputs.debug);
        if (m_outputs.rc != nullptr) {
            *m_outputs.rc = get.rc();
        }
        if (m_outputs.fatalError != nullptr) {
            *m_outputs.fatalError = get.info().hasFatalError != 0;
        }

        if (get.rc() == QSEC_PLIMSEC_RC_OK) {
            using namespace support::UC;
            if (stringInfo(UTF8, get->out_pValue, ZERO_TERMINATED, /*lengthInBytes=*/true).corrupted) {
                if (m_locked) {
                    throwInvalidCharacterEncoding("Interfaces/SecureStore/impl/SecureStore", __LINE__);
                }
                return false;  // only what comes before the fault would count, so a wrong password might be right
            }
            value.append(get->out_pValue, Encoding::UTF8, EncodedString::ZERO_TERMINATED);
            return isInPlace(record, get->out_position);
        }
        if (get.rc() == QSEC_PLIMSEC_RC_RECORD_NOT_FOUND) {
            return need == Optional;
        }
        if (!m_locked) {
            return false;
        }
        // The search for a record that isn't there runs into any damage after the key, which must not cost the key.
        if (need == Optional && get.rc() == QSEC_PLIMSEC_RC_FILE_CORRUPTION) {
            return true;
        }
        raiseCallFailed(get.info());
    }

    /// Whether a record stands right before the one that was read last.
    bool isInPlace(const zemtc::string& record, std::size_t position) {
        const std::size_t follower = std::exchange(m_lastPosition, position);
        if (follower == 0 || position == follower - 1) {
            return true;
        }
        if (m_locked) {
            zemtc::raise(SecureStore__ERR_SECSTORE_REC_POS(), zemtc::message_argument("expectedPos", follower - 1),
                         msgarg_text("rec", record.c_str()), zemtc::message_argument("pos", position),
                         msgarg_text("key", m_key));
        }
        return false;
    }

    const char* m_key;
    const KeyOutputs& m_outputs;
    bool m_locked;
    std::size_t m_lastPosition = 0;  ///< 0 before the first record.
};

class DataFileImage {
public:
    DataFileImage() noexcept : m_isValid(qsecplimsec_takeDataFileImage(&m_image)) {}
    DataFileImage(const DataFileImage&) = delete;
    ~DataFileImage() { qsecplimsec_freeImage(&m_image); }

    /// False when either couldn't be read.
    bool equals(const DataFileImage& other) const noexcept {
        return m_isValid && other.m_isValid && bytes() == other.bytes();
    }

private:
    std::string_view bytes() const noexcept { return {reinterpret_cast<const char*>(m_image.bytes), m_image.size}; }

    qsecplimsecImage m_image{};
    bool m_isValid;
};

/// The four reads are of one set of records only if the file has stayed as it was: a conversion renumbers the records,
/// so that those of two sets may seem to be neighbours.
bool readWithoutLock(const char* key, const KeyOutputs& outputs) {
    const DataFileImage before;
    return KeyPass(key, outputs, false).run() && before.equals(DataFileImage());
}

struct RandomKey {
    RandomKey() = default;
    RandomKey(const RandomKey&) = delete;
    ~RandomKey() { SecureClearMemory(bytes, sizeof bytes); }

    std::uint8_t bytes[QSEC_PLIMSEC_STORE_KEY_SIZE] = {};
};

void configure(const zemtc::string& directory, bool express) {
    const StoreAccess access;
    Quenda_qsecPlimsecSetConfigurationEx(SystemName, directory.c_str(), directory.c_str(), express);
}

}  // namespace

void setConfig(const char* hostName, EncodedString& path, bool express, bool create) {
    zemtc::string directory(allocator());
    UserProfile::getUserProfilePath(directory, hostName, true, false, create);
    path.set(directory.c_str(), EncodedString::ZERO_TERMINATED, Encoding::Ascii);
    configure(directory, express);
}

void setConfig(const char* hostName, bool express, bool create) {
    EncodedString path(allocator());
    setConfig(hostName, path, express, create);
}

std::time_t getLastModifiedTime(const char* hostName, bool alreadyConfigured, EncodedString& path) {
    const StoreAccess access;
    if (alreadyConfigured) {
        path.set(qsecplimsec_getDataPath(), EncodedString::ZERO_TERMINATED, Encoding::Ascii);
    } else {
        setConfig(hostName, path, false, true);
    }
    int error = 0;
    const std::time_t time = qsecplimsec_getLastModifiedTime(&error);
    if (time == 0) {
        zemtc::raise(SecureStore__ERR_SECSTORE_SYSTEM_CALL_FAILED_WITH_PATH(), zemtc::msgarg_sysrc(error),
                     msgarg_text("path", path.buffer()),
                     msgarg_text("call", "stat in qsecplimsec_getLastModifiedTime"));
    }
    return time;
}

std::time_t getLastModifiedTime(const char* hostName, bool alreadyConfigured) {
    EncodedString path(allocator());
    return getLastModifiedTime(hostName, alreadyConfigured, path);
}

std::time_t getLastModifiedTimeNoExcept() {
    try {
        return getLastModifiedTime(nullptr, true);
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();
        return 0;
    }
}

void normalizeKey(zemtc::string& key) {
    for (char& c : key) {
        c = zemtc::ascii::toUpper(c);
        if (!zemtc::ascii::isLetterOrDigit(c) && c != '.' && c != '_' && c != '-') {
            zemtc::raise(SecureStore__ERR_SECSTORE_INVALID_KEY());
        }
    }
}

zemtc::string recordName(const char* key, const char* suffix) {
    zemtc::string normalized(key != nullptr ? key : "", allocator());
    normalizeKey(normalized);
    zemtc::string name("ZQB/", allocator());
    name.append(normalized).append("/").append(suffix);
    return name;
}

bool getKeyInformation(const char* key, const char* hostName, const char* userName, EncodedString& connectionEnv,
                       EncodedString& user, EncodedString& password, EncodedString& databaseName,
                       bool alreadyConfigured, bool lockFromStart, int* rc, bool* fatalError,
                       zemtc::ostringstream* debugStream) {
    const StoreAccess access;
    if (!alreadyConfigured) {
        zemtc::string directory(allocator());
        if (userName != nullptr && *userName != '\0') {
            UserProfile::openUserProfilePath(directory, userName, hostName, true);
        } else {
            UserProfile::getUserProfilePath(directory, hostName, true, false, true);
        }
        configure(directory, false);
    }
    key = key != nullptr ? key : "";
    zemtc::string checked(key, allocator());
    normalizeKey(checked);  // a bad name is refused before any lock is taken or output touched

    const KeyOutputs outputs{connectionEnv, user, password, databaseName, rc, fatalError, debugStream};
    return (!lockFromStart && readWithoutLock(key, outputs)) || KeyPass(key, outputs, true).run();
}

void setKeyInformation(const char* key, const char* connectionEnv, const char* user, const char* password,
                       const char* databaseName) {
    const zemtc::string names[] = {recordName(key, ConnectionEnvSuffix), recordName(key, DatabaseNameSuffix),
                                   recordName(key, UserSuffix), recordName(key, PasswordSuffix)};
    qsecplimsecChange changes[std::size(names)];
    std::size_t count = 0;
    changes[count++] = {names[0].c_str(), connectionEnv, true};
    if (databaseName != nullptr || names[1].size() <= QSEC_PLIMSEC_MAX_RECORD_KEY) {  // else there is none to delete
        changes[count++] = {names[1].c_str(), databaseName, true};
    }
    changes[count++] = {names[2].c_str(), user, true};
    changes[count++] = {names[3].c_str(), password, false};

    const StoreAccess access;
    const std::unique_ptr<qsecPlimsecProcessingInfo, void (*)(qsecPlimsecProcessingInfo*)> info(
        qsecplimsec_putTogether(changes, count), qsecplimsec_ProcessingInfoFree);
    if (info->rc != QSEC_PLIMSEC_RC_OK) {
        raiseCallFailed(*info);
    }
}

int changeKey() {
    RandomKey key;
    if (Rng_PseudoRandomConvenience(key.bytes, sizeof key.bytes) != RNG_OK) {
        zemtc::raise(SecureStore__ERR_SECSTORE_RNG_FAILED());
    }
    const CallPlimsecConvert convert(key.bytes);
    switch (convert.rc()) {
    case QSEC_PLIMSEC_RC_OK: return convert->out_nEncryptedConverted;
    case QSEC_PLIMSEC_RC_RECORD_NOT_FOUND: return 0;
    default: raiseCallFailed(convert.info());
    }
}

void touch() {
    const StoreAccess access;
    if (const int error = qsecplimsec_touch(); error != 0) {
        zemtc::raise(SecureStore__ERR_SECSTORE_SYSTEM_CALL_FAILED(), zemtc::msgarg_sysrc(error),
                     msgarg_text("call", "utime in qsecplimsec_touch"));
    }
}

bool isKeyFileExists() {
    const StoreAccess access;
    return qsecplimsec_isKeyFileExists();
}

bool isBackupExists(char* buffer, std::size_t size) {
    const StoreAccess access;
    bool keyBackup = false;
    bool dataBackup = false;
    qsecplimsec_isBackupExists(&keyBackup, &dataBackup, buffer, size);
    return keyBackup || dataBackup;
}

int removeRemnant() {
    const StoreAccess access;
    return qsecplimsec_removeRemnant();
}

void reportSimulatedDefect(const char** name, const char** file, int* line, int* count) {
    qsecplimsec_reportSimulatedDefect(name, file, line, count);
}

void getInstallationIniVirtualHost(zemtc::string& hostName) {
    hostName.clear();
    const zemtc::string module = getModuleFileName();
    const std::size_t lastSlash = module.view().rfind('/');
    if (lastSlash == std::string_view::npos || lastSlash == 0) {
        return;
    }
    zemtc::string path(module.view().substr(0, lastSlash + 1), allocator());
    path += "install/installation.ini";
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "r"), std::fclose);
    readHostname(file.get(), hostName);
}

void readHostname(std::FILE* file, zemtc::string& hostName) {
    constexpr std::string_view Label = "Hostname=";
    hostName.clear();
    char buffer[1024];
    while (file != nullptr && std::fgets(buffer, sizeof buffer, file) != nullptr) {
        if (const std::string_view line = buffer; line.starts_with(Label)) {
            if (line.ends_with('\n')) {
                hostName = line.substr(Label.size(), line.size() - Label.size() - 1);
            }
            return;
        }
    }
}

}  // namespace SecureStore
