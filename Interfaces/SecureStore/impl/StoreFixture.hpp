// For tests: a store in a temporary directory, in express mode.
#pragma once

#include <gmock/gmock.h>

#include <map>
#include <string>
#include <vector>

#include "Interfaces/SecureStore/impl/CallPlimsec.hpp"
#include "testing/temporary_directory.hpp"

namespace testing {

class StoreFixture : public Test {
public:
    static constexpr char Data[] = "Plimsec_ZQB.DAT";
    static constexpr char DataBackup[] = "Plimsec_ZQB.DA_";
    static constexpr char Key[] = "Plimsec_ZQB.KEY";
    static constexpr char KeyBackup[] = "Plimsec_ZQB.KE_";
    static constexpr char Lock[] = "Plimsec_ZQB.LOC";

    struct Outcome {
        int rc;
        std::string text;
        bool fatal;

        explicit Outcome(int code = 0, std::string message = {}, bool isFatal = false)
            : rc(code), text(std::move(message)), fatal(isFatal) {}
        bool operator==(const Outcome&) const = default;
        friend std::ostream& operator<<(std::ostream& stream, const Outcome& outcome) {
            return stream << outcome.rc << (outcome.fatal ? " (fatal): " : ": ") << outcome.text;
        }
    };

    using Files = std::map<std::string, std::string>;

    StoreFixture() { configure(true); }

    void configure(bool express) const {
        Quenda_qsecPlimsecSetConfigurationEx("ZQB", directory.path().c_str(), directory.path().c_str(), express);
    }

    static Outcome outcomeOf(const auto& call) {
        const qsecPlimsecProcessingInfo& info = call.info();
        return Outcome(info.rc, info.pErrorText != nullptr ? info.pErrorText : "", info.hasFatalError != 0);
    }

    static Outcome put(const std::string& key, const std::string& value, bool plain = true) {
        return outcomeOf(SecureStore::CallPlimsecPut(key.c_str(), value.c_str(), plain));
    }

    static Outcome erase(const std::string& key) {
        return outcomeOf(SecureStore::CallPlimsecPut(key.c_str(), nullptr, true));
    }

    static Outcome tryGet(const std::string& key) {
        return outcomeOf(SecureStore::CallPlimsecGet(key.c_str(), nullptr));
    }

    /// The value, or the return code in angle brackets.
    static std::string get(const std::string& key) {
        const SecureStore::CallPlimsecGet call(key.c_str(), nullptr);
        return call.rc() == 0 ? call->out_pValue : "<" + std::to_string(call.rc()).append(">");
    }

    static Outcome compact() { return outcomeOf(SecureStore::CallPlimsecConvert(nullptr)); }

    /// A store key whose bytes count up from `first`.
    static std::vector<std::uint8_t> storeKey(int first) {
        std::vector<std::uint8_t> key;
        while (key.size() < 24) {
            key.push_back(static_cast<std::uint8_t>(first++));
        }
        return key;
    }

    static Outcome convertTo(int key) { return outcomeOf(SecureStore::CallPlimsecConvert(storeKey(key).data())); }

    /// All files but the lock file, with their content.
    Files files() const {
        Files found;
        for (const auto& entry : std::filesystem::directory_iterator(directory.path())) {
            if (const std::string name = entry.path().filename().string(); name != Lock) {
                found[name] = directory.read(name);
            }
        }
        return found;
    }

    /// Makes these the only files.
    void setFiles(const Files& wanted) const {
        for (const auto& [name, content] : files()) {
            std::filesystem::remove(directory.path(name));
        }
        for (const auto& [name, content] : wanted) {
            std::filesystem::permissions(directory.write(name, content), std::filesystem::perms(0640));
        }
    }

    bool exists(const char* name) const { return std::filesystem::exists(directory.path(name)); }

    TemporaryDirectory directory;
};

}  // namespace testing
