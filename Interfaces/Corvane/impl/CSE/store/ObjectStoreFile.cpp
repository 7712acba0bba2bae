#include "Interfaces/Corvane/impl/CSE/store/ObjectStoreFile.hpp"

#include <utility>

#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/SecureStore/impl/UserProfile.hpp"
#include "zemt/exception.hpp"

namespace Corvane {

ObjectStoreFile::ObjectStoreFile() noexcept : m_path(clientlib_allocator()) {}

ObjectStoreFile::~ObjectStoreFile() {
    ObjectStoreFile::Close();
}

bool ObjectStoreFile::Open(const char* path, unsigned flags) {
    Close();
    ClearError();
    m_path.assign(path);
    if ((flags & (REPLACE | READ_ONLY)) == REPLACE) {
        FileAccessClient::fileDelete(path);
    }
    m_descriptor = openDescriptor(path, flags);
    if (!IsOpen()) {
        recordSystemError();
    }
    return IsOpen();
}

void ObjectStoreFile::Close() noexcept {
    if (IsOpen()) {
        ObjectStoreFile::Unlock();
        FileAccessClient::fileClose(std::exchange(m_descriptor, -1));
    }
}

bool ObjectStoreFile::Read(void* buffer, std::size_t length) noexcept {
    for (std::size_t done = 0; m_isOkay && done < length;) {
        const std::int64_t count =
            FileAccessClient::fileRead(m_descriptor, static_cast<char*>(buffer) + done, length - done);
        done += check(count > 0) ? static_cast<std::size_t>(count) : 0;
    }
    return m_isOkay;
}

bool ObjectStoreFile::Write(const void* data, std::size_t length) noexcept {
    for (std::size_t done = 0; m_isOkay && done < length;) {
        const std::int64_t count =
            FileAccessClient::fileWrite(m_descriptor, static_cast<const char*>(data) + done, length - done);
        done += check(count > 0) ? static_cast<std::size_t>(count) : 0;
    }
    return m_isOkay;
}

std::uint64_t ObjectStoreFile::GetFileSize() noexcept {
    const std::int64_t size = m_isOkay ? FileAccessClient::fileSize(m_descriptor) : 0;
    return check(size >= 0) ? static_cast<std::uint64_t>(size) : 0;
}

void ObjectStoreFile::MakePrivate() noexcept {
    FileAccessClient::setPermissions(m_path.c_str(), 0600);
}

bool ObjectStoreFile::Lock() noexcept {
    if (m_isOkay && !m_isLocked) {
        m_isLocked = changeLock(true);
        if (!m_isLocked) {
            recordSystemError();
        }
    }
    return m_isLocked;
}

void ObjectStoreFile::Unlock() noexcept {
    if (std::exchange(m_isLocked, false) && !changeLock(false)) {
        recordSystemError();
    }
}

void ObjectStoreFile::ClearError() noexcept {
    m_isOkay = true;
    m_message[0] = '\0';
}

bool ObjectStoreFile::BuildPathToDataDir(zemtc::string& path, bool create) noexcept {
    try {
        SecureStore::UserProfile::getZqbKeystoreProfilePath(path, create);
        return true;
    } catch (const zemtc::exception& exception) {
        exception.mark_processed();
        if (exception.begin() != zemtc::exception::end()) {
            exception.begin()->expand(m_message, sizeof m_message);
        }
        return false;
    }
}

void ObjectStoreFile::recordSystemError() noexcept {
    DiagnoseClient::getSystemErrorMessage(DiagnoseClient::getSystemError(), m_message, sizeof m_message);
}

bool ObjectStoreFile::check(bool succeeded) noexcept {
    if (!succeeded) {
        m_isOkay = false;
        recordSystemError();
    }
    return succeeded;
}

}  // namespace Corvane
