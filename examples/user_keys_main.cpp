// Stores, lists, reads and deletes the user keys with which a connection can log on.
//
// The store is the one that the client uses, in ~/.zqb/<node name>. To try it elsewhere:
//
//     export ZQB_USE_STORE_PATH=$(mktemp -d)
//     echo secret | user_keys set sales db.example.com:30015 ALICE
//     user_keys list
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <optional>
#include <string_view>

#include "Interfaces/SecureStore/impl/CallPlimsec.hpp"
#include "Interfaces/SecureStore/impl/SecureStore.hpp"
#include "examples/hidden_input.hpp"
#include "kernel/flat/secure_clear.h"
#include "kernel/thr/thr.h"
#include "zemt/exception.hpp"
#include "zemt/string.hpp"

namespace {

using namespace SecureStore;

constexpr char USAGE[] =
    "user_keys set KEY HOST:PORT USER [DATABASE]   store a key; its password is read from standard input\n"
    "user_keys list                                show all keys\n"
    "user_keys get KEY                             read a key as a connection does\n"
    "user_keys delete KEY                          delete a key\n"
    "user_keys changekey                           give the store a new encryption key, and drop what was deleted\n";

enum ExitStatus { Done, Failed, BadUsage };

ExitStatus fail(const char* message) {
    std::fprintf(stderr, "%s\n", message);
    return Failed;
}

/// A line of standard input, which a terminal does not show.
class Password {
public:
    Password() {
        std::setvbuf(stdin, nullptr, _IONBF, 0);  // no copy that nobody wipes
        m_wasRead = readHiddenLine("Password: ", m_text, sizeof m_text);
        m_text[std::strcspn(m_text, "\n")] = '\0';
    }
    Password(const Password&) = delete;
    ~Password() { SecureClearMemory(m_text, sizeof m_text); }

    bool isValid() const { return m_wasRead && std::strlen(m_text) <= QSEC_PLIMSEC_MAX_ENCRYPTED_VALUE; }
    const char* text() const { return m_text; }

private:
    char m_text[QSEC_PLIMSEC_MAX_ENCRYPTED_VALUE + 2] = {};
    bool m_wasRead = false;
};

/// Any connection makes the store, for its trace settings, but only user keys hold encrypted values.
bool hasSecrets() {
    const StoreAccess access;
    const CallPlimsecList list;
    const auto isSecret = [](const qsecPlimsecListEntry& entry) {
        return entry.status != QSEC_PLIMSEC_STATUS_PLAIN_TEXT;
    };
    return list.rc() < 0 || std::any_of(list->out_pRecords, list->out_pRecords + list->out_nActiveRecords, isSecret);
}

ExitStatus setKey(const char* key, const char* environment, const char* user, const char* database) {
    const Password password;
    if (!password.isValid()) {
        return fail("A password of at most 128 bytes is needed.");
    }
    // Without a key file the password would be encrypted under the default key, which every copy of the library has. A
    // store that holds some already keeps it: copies of its data file may be in use elsewhere.
    if (!isKeyFileExists()) {
        const StoreLock lock(true);
        if (!isKeyFileExists() && !hasSecrets()) {
            changeKey();
        }
    }
    setKeyInformation(key, environment, user, password.text(), database);
    if (!isKeyFileExists()) {
        std::fputs("The store has no key file, so the default key protects this password: see \"changekey\".\n",
                   stderr);
    }
    return Done;
}

ExitStatus listKeys() {
    std::optional<StoreLock> lock;
    try {
        lock.emplace(true);
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();  // a store that one may only read can be listed without it
    }
    return CallPlimsecListZQBKeys(false, nullptr).rc() == QSEC_PLIMSEC_RC_OK ? Done : Failed;
}

ExitStatus getKey(const char* key) {
    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    Corvane::EncodedString environment(allocator);
    Corvane::EncodedString user(allocator);
    Corvane::EncodedString password(allocator, true);
    Corvane::EncodedString database(allocator);
    if (!getKeyInformation(key, nullptr, nullptr, environment, user, password, database, true, false, nullptr, nullptr,
                           nullptr)) {
        return fail("There is no such key.");
    }
    std::printf("environment: %s\ndatabase:    %s\nuser:        %s\npassword:    %s\n", environment.buffer(),
                database.buffer(), user.buffer(), password.isEmpty() ? "(empty)" : "(readable, not shown)");
    return Done;
}

/// Goes on after a failure: a deletion marks what is before the damage, and that is how a store is repaired.
ExitStatus deleteKey(const char* key) {
    const StoreLock lock(true);
    ExitStatus status = Done;
    bool found = false;
    for (const char* suffix : {PasswordSuffix, UserSuffix, DatabaseNameSuffix, ConnectionEnvSuffix}) {
        if (const zemtc::string record = recordName(key, suffix); record.size() <= QSEC_PLIMSEC_MAX_RECORD_KEY) {
            const CallPlimsecPut call(record.c_str(), nullptr, true);
            found |= call.rc() != QSEC_PLIMSEC_RC_RECORD_NOT_FOUND;
            if (call.rc() < 0) {
                status =
                    fail(call.info().pErrorText != nullptr ? call.info().pErrorText : qsecplimsec_rc_name(call.rc()));
            }
        }
    }
    return found ? status : fail("There is no such key.");
}

ExitStatus changeStoreKey() {
    std::printf("Passwords encrypted again: %d\n", changeKey());
    return Done;
}

/// Empty for arguments that make no sense.
std::function<ExitStatus()> parse(std::string_view command, int count, char** arguments) {
    if (command == "set" && (count == 3 || count == 4)) {
        return [=] { return setKey(arguments[0], arguments[1], arguments[2], count == 4 ? arguments[3] : nullptr); };
    }
    if (command == "list" && count == 0) {
        return listKeys;
    }
    if (command == "get" && count == 1) {
        return [=] { return getKey(arguments[0]); };
    }
    if (command == "delete" && count == 1) {
        return [=] { return deleteKey(arguments[0]); };
    }
    if (command == "changekey" && count == 0) {
        return changeStoreKey;
    }
    return nullptr;
}

}  // namespace

int main(int argc, char** argv) {
    const auto command = argc >= 2 ? parse(argv[1], argc - 2, argv + 2) : nullptr;
    if (!command) {
        std::fputs(USAGE, stderr);
        return BadUsage;
    }
    ThrSharedLibraryAware();
    try {
        setConfig(nullptr, false, true);
        return command();
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        std::fputs(error.what(zemtc::allocator::global_allocator()).c_str(), stderr);
        return Failed;
    }
}
