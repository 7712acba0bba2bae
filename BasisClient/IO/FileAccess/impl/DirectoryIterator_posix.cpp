#include "BasisClient/IO/FileAccess/DirectoryIterator.hpp"

#include <string_view>
#include <utility>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/ErrorCodes.hpp"
#include "BasisClient/System/SystemCalls.hpp"

namespace FileAccessClient {
namespace {

namespace UX = SystemClient::UX;

constexpr char const* NO_ENTRY = "Invalid directory handle!";

}  // namespace

DirectoryEntry::DirectoryEntry() noexcept
    : m_directory(zemtc::allocator::global_allocator()), m_fullName(zemtc::allocator::global_allocator()) {}

DirectoryEntry::DirectoryEntry(char const* path) : DirectoryEntry() {
    m_directory = path;
    if (!m_directory.empty() && !m_directory.view().ends_with('/')) {
        m_directory += '/';
    }
    findFirst();
}

DirectoryEntry::DirectoryEntry(DirectoryEntry const& other)
    : m_directory(other.m_directory),
      m_fullName(other.m_fullName),
      m_DirHandle(std::exchange(other.m_DirHandle, INVALID_DIR_HANDLE)),
      m_type(other.m_type) {}

DirectoryEntry& DirectoryEntry::operator=(DirectoryEntry const& other) {
    if (this != &other) {
        reset();
        m_directory = other.m_directory;
        m_fullName = other.m_fullName;
        m_DirHandle = std::exchange(other.m_DirHandle, INVALID_DIR_HANDLE);
        m_type = other.m_type;
    }
    return *this;
}

char const* DirectoryEntry::getName() const {
    return getFullName() + m_directory.size();
}

char const* DirectoryEntry::getFullName() const {
    requireEntry(NO_ENTRY);
    return m_fullName.c_str();
}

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
    while (dirent const* const record = UX::readdir(static_cast<DIR*>(m_DirHandle))) {
        std::string_view const name = record->d_name;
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

void DirectoryEntry::requireEntry(char const* message) const {
    if (!isValid()) {
        DiagnoseClient::failAssertion("INVALID_DIR_HANDLE != m_DirHandle", FileAccess__ERR_FILE_GENERIC_ERROR(),
                                      zemtc::msgarg_text("message", message));
    }
}

bool DirectoryEntry::hasType(unsigned char type) const {
    requireEntry(NO_ENTRY);
    if (m_type != DT_UNKNOWN) {
        return m_type == type;
    }
    struct stat status {};
    auto* const examine = type == DT_LNK ? UX::lstat : UX::stat;
    return examine(m_fullName.c_str(), &status) == 0 && IFTODT(status.st_mode) == type;
}

}  // namespace FileAccessClient
