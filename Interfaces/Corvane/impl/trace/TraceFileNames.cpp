#include "Interfaces/Corvane/impl/trace/TraceFileNames.hpp"

#include <cstdio>

#include "BasisClient/IO/FileAccess/Path.hpp"
#include "Interfaces/Corvane/impl/trace/TraceText.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane {
namespace {

constexpr std::size_t MAX_ENVIRONMENT_NAME_LENGTH = 1023;

void appendConnectionId(zemtc::string& name, const TraceIdentity& identity) {
    TraceText text;
    if (identity.clientConnectionId != 0) {
        text << "ccid" << identity.clientConnectionId << (identity.serverConnectionId != 0 ? "-" : "");
    }
    if (identity.serverConnectionId != 0) {
        text << "scid" << identity.serverConnectionId;
    }
    name.append(text.view().empty() ? "unkcid" : text.view());
}

void appendUser(zemtc::string& name, std::string_view user) {
    constexpr std::string_view RESERVED = "/\\:*?\"<>|\x7F";
    const bool isAllDots = user.find_first_not_of('.') == std::string_view::npos;
    for (const char byte : user) {
        const bool isUnsafe =
            isAllDots || static_cast<unsigned char>(byte) < ' ' || RESERVED.find(byte) != std::string_view::npos;
        name += isUnsafe ? '_' : byte;
    }
}

zemtc::string saltName(const zemtc::string& name, const SystemClient::DateTime& now, zemtc::allocator& allocator) {
    zemtc::string salted(allocator);
    zemtc::string fileName(allocator);
    zemtc::string baseName(allocator);
    zemtc::string extension(allocator);
    FileAccessClient::parseFilePath(name, salted, fileName, baseName, extension);
    if (!baseName.empty()) {
        char stamp[40];
        static_cast<void>(std::snprintf(stamp, sizeof stamp, "-%04d%02d%02d-%02d%02d%02d", now.year, now.month, now.day,
                                        now.hour, now.minute, now.second));
        salted.append(baseName).append(stamp);
    }
    if (!extension.empty()) {
        salted.append(".").append(extension);
    }
    return salted;
}

}  // namespace

bool filenameIsStdout(std::string_view name) noexcept {
    return zemtc::ascii::equalIgnoringCase(name, "stdout") || name == "/dev/stdout" || name == "/proc/self/fd/1";
}

bool filenameIsStderr(std::string_view name) noexcept {
    return zemtc::ascii::equalIgnoringCase(name, "stderr") || name == "/dev/stderr" || name == "/proc/self/fd/2";
}

zemtc::string generateTraceFilenameFromTemplate(std::string_view fileNameTemplate, const TraceIdentity& identity,
                                                std::int32_t processId, zemtc::allocator& allocator) {
    zemtc::string name(allocator);
    for (std::string_view rest = fileNameTemplate; !rest.empty();) {
        std::size_t taken = 2;
        if (rest.starts_with("%p")) {
            name.append((TraceText() << "pid" << processId).view());
        } else if (rest.starts_with("%c")) {
            appendConnectionId(name, identity);
        } else if (rest.starts_with("%a")) {
            appendUser(name, identity.applicationUser);
        } else {
            name += rest.front();
            taken = 1;
        }
        rest.remove_prefix(taken);
    }
    return name;
}

zemtc::string prepareEnvironmentTraceFilename(const char* name, const SystemClient::DateTime& now,
                                              std::int32_t processId, zemtc::allocator& allocator) {
    zemtc::string prepared(name, allocator);
    if (filenameIsStdout(name) || filenameIsStderr(name)) {
        return prepared;
    }
    prepared = saltName(prepared, now, allocator);
    if (const std::size_t place = prepared.find("%p"); place != zemtc::string::npos) {
        prepared.replace(place, 2, (TraceText() << processId).view().data());
    }
    if (prepared.size() > MAX_ENVIRONMENT_NAME_LENGTH) {
        prepared.erase(MAX_ENVIRONMENT_NAME_LENGTH);
    }
    return prepared;
}

}  // namespace Corvane
