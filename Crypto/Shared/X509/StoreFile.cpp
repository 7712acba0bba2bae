#include "Crypto/Shared/X509/StoreFile.hpp"

#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "Crypto/Shared/Common/Allocator.hpp"
#include "zemt/sstream.hpp"

namespace Crypto::X509 {
namespace {

using namespace FileAccessClient;

int openFile(const char* path, Mode mode, int accessRights, int flags) noexcept {
    bool lockFailed = false;
    return fileOpen(path, mode, accessRights, flags, lockFailed);
}

}  // namespace

StoreFile::StoreFile(const char* path) noexcept : m_descriptor(openFile(path, Mode::ReadOnly, 0400, MUST_EXIST)) {}

StoreFile::StoreFile(const char* path, int accessRights, int flags) noexcept
    : m_descriptor(openFile(path, Mode::WriteOnly, accessRights, flags)) {}

StoreFile::~StoreFile() {
    if (isOpen()) {
        fileClose(m_descriptor);
    }
}

bool StoreFile::isOpen() const noexcept {
    return m_descriptor != INVALID_FILE_DESCRIPTOR;
}

std::int64_t StoreFile::size() const noexcept {
    return fileSize(m_descriptor);
}

bool StoreFile::read(Buffer& out, std::size_t length) const {
    out.resize(length);
    while (out.size_used() < length) {
        const std::int64_t count =
            fileRead(m_descriptor, out.getWritable() + out.size_used(), length - out.size_used());
        if (count <= 0) {
            return false;
        }
        out.size_used(out.size_used() + static_cast<std::size_t>(count));
    }
    return true;
}

bool StoreFile::write(std::string_view bytes) const noexcept {
    while (!bytes.empty()) {
        const std::int64_t count = fileWrite(m_descriptor, bytes.data(), bytes.size());
        if (count <= 0) {
            return false;
        }
        bytes.remove_prefix(static_cast<std::size_t>(count));
    }
    return true;
}

bool StoreFile::replace(const char* path, const Buffer& content) {
    zemtc::ostringstream name(getAllocator());
    name << path << '.' << SystemClient::ProcessInformation::getProcessID() << '.'
         << ExecutionClient::Thread::getCurrentThreadID() << ".tmp";
    const zemtc::string temporary = name.rdbuf()->str(getAllocator());

    fileDelete(temporary.c_str());  // what a process of the same number has left behind
    const auto writeAll = [&] {
        const StoreFile file(temporary.c_str(), 0600, CREATE_EXCLUSIVE);
        return file.isOpen() && file.write(content.view()) && fileSync(file.m_descriptor) == SYSRC_OK;
    };
    if (writeAll() && fileRename(temporary.c_str(), path) == SYSRC_OK) {
        return true;
    }
    fileDelete(temporary.c_str());
    return false;
}

}  // namespace Crypto::X509
