#include "BasisClient/IO/FileAccess/DirectoryIterator.hpp"

#include <string_view>
#include <utility>

#include "BasisClient/System/SystemCalls.hpp"

namespace FileAccessClient {

namespace UX = SystemClient::UX;

bool DirectoryEntry::isDirectory() const {
    return hasType(DT_DIR);
}

bool DirectoryEntry::isRegularFile() const {
    return hasType(DT_REG);
}

bool DirectoryEntry::isLink() const {
    return hasType(DT_LNK);
}

bool DirectoryEntry::findFirst() {
    reset();
    m_DirHandle = UX::opendir(m_directory.c_str());
    return isValid() && findNext();
}

bool DirectoryEntry::findNext() {
    requireEntry("Invalid file descriptor");
    while (const dirent* const record = UX::readdir(static_cast<DIR*>(m_DirHandle))) {
        const std::string_view name = record->d_name;
        if (name != "." && name != "..") {
            m_fullName.assign(m_directory.view()).append(name);
            m_type = record->d_type;
            return true;
        }
    }
    reset();
    return false;
}

void DirectoryEntry::reset() noexcept {
    if (isValid()) {
        UX::closedir(static_cast<DIR*>(std::exchange(m_DirHandle, INVALID_DIR_HANDLE)));
    }
}

bool DirectoryEntry::hasType(unsigned char type) const {
    requireEntry();
    if (m_type != DT_UNKNOWN) {
        return m_type == type;
    }
    struct stat status {};
    auto* const examine = type == DT_LNK ? UX::lstat : UX::stat;
    return examine(m_fullName.c_str(), &status) == 0 && IFTODT(status.st_mode) == type;
}

}  // namespace FileAccessClient
