#include "BasisClient/IO/FileAccess/DirectoryIterator.hpp"

#include <utility>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/ErrorCodes.hpp"

namespace FileAccessClient {

DirectoryEntry::DirectoryEntry() noexcept
    : m_directory(zemtc::allocator::global_allocator()), m_fullName(zemtc::allocator::global_allocator()) {}

DirectoryEntry::DirectoryEntry(const char* path) : DirectoryEntry() {
    m_directory = path;
    if (!m_directory.empty() && !m_directory.view().ends_with('/')) {
        m_directory += '/';
    }
    findFirst();
}

DirectoryEntry::DirectoryEntry(const DirectoryEntry& other)
    : m_directory(other.m_directory),
      m_fullName(other.m_fullName),
      m_DirHandle(std::exchange(other.m_DirHandle, INVALID_DIR_HANDLE)),
      m_type(other.m_type) {}

DirectoryEntry& DirectoryEntry::operator=(const DirectoryEntry& other) {
    if (this != &other) {
        reset();
        m_directory = other.m_directory;
        m_fullName = other.m_fullName;
        m_DirHandle = std::exchange(other.m_DirHandle, INVALID_DIR_HANDLE);
        m_type = other.m_type;
    }
    return *this;
}

const char* DirectoryEntry::getName() const {
    return getFullName() + m_directory.size();
}

const char* DirectoryEntry::getFullName() const {
    requireEntry();
    return m_fullName.c_str();
}

void DirectoryEntry::requireEntry(const char* message) const {
    if (!isValid()) {
        DiagnoseClient::failAssertion("INVALID_DIR_HANDLE != m_DirHandle", FileAccess__ERR_FILE_GENERIC_ERROR(),
                                      zemtc::msgarg_text("message", message));
    }
}

}  // namespace FileAccessClient
