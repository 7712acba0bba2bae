#include "Interfaces/Corvane/impl/trace/Configuration.hpp"

#include <cstring>
#include <optional>

#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEnvironment.hpp"
#include "Interfaces/Corvane/impl/trace/TraceText.hpp"
#include "Interfaces/SecureStore/impl/CallPlimsec.hpp"
#include "Interfaces/SecureStore/impl/StoreLock.hpp"
#include "Interfaces/SecureStore/impl/UserProfile.hpp"

namespace Corvane {
namespace {

using Place = Configuration::Place;
using Result = Configuration::Result;
using SecureStore::UserProfile;

constexpr const char* TRACE_FILE_NAME = "TRACEFILENAME";
constexpr const char* TRACE_FLAGS = "TRACEFLAGS";
constexpr const char* DEFAULT_FILE_NAME = "corvanetrace-%p.prt";

bool isGiven(const char* name) noexcept {
    return name != nullptr && *name != '\0';
}

/// Returns whether the whole text fitted. The buffer is terminated unless it has no room at all.
bool copyText(std::string_view text, std::span<char> buffer) noexcept {
    if (!buffer.empty()) {
        buffer[text.copy(buffer.data(), buffer.size() - 1)] = '\0';
    }
    return text.size() < buffer.size();
}

/// Points the store at the user's profile directory, and keeps other threads away from it while `request` runs.
template <class Request>
Result withStore(const Place& place, zemtc::string& errorText, Request request) {
    const SecureStore::StoreAccess access;
    bool isOpen = false;
    Result result = Configuration::FAILED;
    try {
        // Unlike user keys, the settings don't move with ZQB_USE_IDENT. Neither does the shared trace file.
        zemtc::string directory(clientlib_allocator());
        if (isGiven(place.userName)) {
            UserProfile::openUserProfilePath(directory, place.userName, place.hostName, /*honourUseIdent=*/false);
            isOpen = true;
        } else {
            UserProfile::getUserProfilePath(directory, place.hostName, /*honourUseIdent=*/false,
                                            /*suppressIdentComponent=*/false, /*create=*/true);
        }
        Quenda_qsecPlimsecSetConfiguration("ZQB", directory.c_str(), directory.c_str());
        result = request();
        if (std::exchange(isOpen, false)) {
            UserProfile::closeUserProfilePath(place.userName, place.hostName, /*honourUseIdent=*/false);
        }
        return result;
    } catch (const zemtc::exception& exception) {
        handleException(exception, place.userName, place.hostName, errorText, isOpen);
        // That there is no record stays true when the profile could not be handed back.
        return result == Configuration::NOT_FOUND ? result : Configuration::FAILED;
    }
}

Result resultOf(const qsecProcessingInfo& info, zemtc::string& errorText) {
    if (info.rc == QSEC_PLIMSEC_RC_OK) {
        errorText.clear();
        return Configuration::OK;
    }
    errorText.assign((TraceText() << "(QSEC_PLIMSEC_RC " << info.rc << ") ").view());
    errorText.append(info.pErrorText != nullptr ? info.pErrorText : "");
    return Configuration::FAILED;
}

TraceText keyOf(const Place& place, const char* setting) noexcept {
    return TraceText() << "ZQB/" << (isGiven(place.section) ? place.section : "CORVANE") << "/" << setting;
}

// These two run inside `withStore`.

Result putRecord(const Place& place, const char* setting, const char* value, zemtc::string& errorText) {
    const SecureStore::StoreLock lock(true);
    const TraceText key = keyOf(place, setting);
    // A null value would delete the record.
    const SecureStore::CallPlimsecPut put(key.view().data(), value != nullptr ? value : "", /*plaintext=*/true);
    return resultOf(put.info(), errorText);
}

Result getRecord(const Place& place, const char* setting, std::span<char> buffer, zemtc::string& errorText) {
    const TraceText key = keyOf(place, setting);
    std::optional<SecureStore::CallPlimsecGet> get(std::in_place, key.view().data(), nullptr);
    if (get->rc() == QSEC_PLIMSEC_RC_FILE_CORRUPTION) {
        // That is also how a record looks that another process is just writing.
        const SecureStore::StoreLock lock(true);
        get.emplace(key.view().data(), nullptr);
    }
    if (resultOf(get->info(), errorText) != Configuration::OK) {
        return get->rc() == QSEC_PLIMSEC_RC_RECORD_NOT_FOUND ? Configuration::NOT_FOUND : Configuration::FAILED;
    }
    if (!copyText((*get)->out_pValue != nullptr ? (*get)->out_pValue : "", buffer)) {
        errorText.assign("Value is truncated due to receiving buffer is not big enough.");
        return Configuration::FAILED;
    }
    return Configuration::OK;
}

}  // namespace

Result Configuration::setTraceFileName(const Place& place, const char* fileName, zemtc::string& errorText) {
    if (fileName == nullptr || std::strlen(fileName) > MAX_TRACE_FILE_NAME_LENGTH) {
        errorText.assign("Trace file name must be set and shorter than 1024 characters.");
        return FAILED;
    }
    return withStore(place, errorText, [&] { return putRecord(place, TRACE_FILE_NAME, fileName, errorText); });
}

Result Configuration::setTraceFlags(const Place& place, const char* flags, zemtc::string& errorText) {
    return withStore(place, errorText, [&] { return putRecord(place, TRACE_FLAGS, flags, errorText); });
}

Result Configuration::getTraceFileNameFromConfig(const Place& place, std::span<char> buffer, zemtc::string& errorText) {
    copyText("", buffer);
    return withStore(place, errorText, [&] {
        const auto read = [&] { return getRecord(place, TRACE_FILE_NAME, buffer, errorText); };
        if (const Result result = read(); result != NOT_FOUND) {
            return result;
        }
        // The default must not replace a template that another process is storing.
        const SecureStore::StoreLock lock(true);
        if (const Result result = read(); result != NOT_FOUND) {
            return result;
        }
        return putRecord(place, TRACE_FILE_NAME, DEFAULT_FILE_NAME, errorText) == OK ? read() : FAILED;
    });
}

Result Configuration::getTraceFileName(const Place& place, std::span<char> buffer, zemtc::string& errorText) {
    const auto environment = TraceEnvironment::get();
    if (!environment) {
        return getTraceFileNameFromConfig(place, buffer, errorText);
    }
    if (copyText(environment->fileNameTemplate.c_str(), buffer)) {
        return OK;
    }
    copyText("", buffer);
    return BUFFER_TOO_SMALL;
}

Result Configuration::getTraceFlags(const Place& place, std::span<char> buffer, zemtc::string& errorText) {
    if (const auto environment = TraceEnvironment::get()) {
        copyText(environment->options.toString(/*withValues=*/true).c_str(), buffer);
        return OK;
    }
    copyText("", buffer);
    return withStore(place, errorText, [&] { return getRecord(place, TRACE_FLAGS, buffer, errorText); });
}

Result Configuration::countEntries(const Place& place, zemtc::string& errorText, std::uint64_t& live,
                                   std::uint64_t& deleted) {
    return withStore(place, errorText, [&] {
        const SecureStore::CallPlimsecList list;
        const Result result = resultOf(list.info(), errorText);
        if (result == OK) {
            live = list->out_nActiveRecords;
            deleted = list->out_nDeletedRecords;
        }
        return result;
    });
}

Result Configuration::compactStore(const Place& place, zemtc::string& errorText) {
    return withStore(place, errorText,
                     [&] { return resultOf(SecureStore::CallPlimsecConvert(nullptr).info(), errorText); });
}

void handleException(const zemtc::exception& exception, const char* userName, const char* hostName,
                     zemtc::string& errorText, bool close) {
    exception.mark_processed();
    char expanded[256] = "";
    const zemtc::exception_node* const message = exception.begin();
    if (message != nullptr) {
        message->expand(expanded, sizeof expanded);
    }
    errorText.assign("profile path error: ").append(message != nullptr ? expanded : Runtime::Error::NO_MESSAGE);
    if (close) {
        UserProfile::closeUserProfilePath(userName, hostName, false);
    }
}

}  // namespace Corvane
