#include "BasisClient/IO/FileAccess/DirectoryIterator.hpp"

#include <string_view>
#include <utility>

#include "zemt/impl/windows_api.h"

namespace FileAccessClient {
namespace {

enum Type : unsigned char { REGULAR_FILE, DIRECTORY, LINK };

Type typeOf(const WIN32_FIND_DATAA& record) {
    if ((record.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) != 0 &&
        IsReparseTagNameSurrogate(record.dwReserved0)) {
        return LINK;
    }
    return (record.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) != 0 ? DIRECTORY : REGULAR_FILE;
}

bool isDots(std::string_view name) {
    return name == "." || name == "..";
}

}  // namespace

bool DirectoryEntry::isDirectory() const {
    return hasType(DIRECTORY);
}

bool DirectoryEntry::isRegularFile() const {
    return hasType(REGULAR_FILE);
}

bool DirectoryEntry::isLink() const {
    return hasType(LINK);
}

bool DirectoryEntry::findFirst() {
    reset();
    if (m_directory.empty()) {
        return false;
    }
    WIN32_FIND_DATAA record;
    const HANDLE search = ::FindFirstFileA(m_fullName.assign(m_directory.view()).append("*").c_str(), &record);
    if (search == INVALID_HANDLE_VALUE) {
        return false;
    }
    m_DirHandle = search;
    m_fullName.assign(m_directory.view()).append(record.cFileName);
    m_type = typeOf(record);
    return !isDots(record.cFileName) || findNext();
}

bool DirectoryEntry::findNext() {
    requireEntry("Invalid file descriptor");
    for (WIN32_FIND_DATAA record; ::FindNextFileA(m_DirHandle, &record);) {
        if (!isDots(record.cFileName)) {
            m_fullName.assign(m_directory.view()).append(record.cFileName);
            m_type = typeOf(record);
            return true;
        }
    }
    reset();
    return false;
}

void DirectoryEntry::reset() noexcept {
    if (isValid()) {
        ::FindClose(std::exchange(m_DirHandle, INVALID_DIR_HANDLE));
    }
}

bool DirectoryEntry::hasType(unsigned char type) const {
    requireEntry();
    return m_type == type;
}

}  // namespace FileAccessClient
