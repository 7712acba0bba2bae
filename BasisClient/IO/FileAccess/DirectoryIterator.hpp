#pragma once

#include "BasisClient/IO/FileAccess/FileAccessTypes.hpp"
#include "zemt/string.hpp"

namespace FileAccessClient {

/// A position in an open directory: one of its entries other than "." and "..", or the end. One thread at a time.
/// Asking for the entry at the end, or going on from there, ends the process.
///
/// A COPY TAKES THE OPEN DIRECTORY OVER and leaves its source at the end.
class DirectoryEntry {
public:
    /// At the end.
    DirectoryEntry() noexcept;
    /// At the first entry; at the end when the directory is empty or cannot be opened.
    explicit DirectoryEntry(const char* path);

    DirectoryEntry(const DirectoryEntry& other);
    DirectoryEntry& operator=(const DirectoryEntry& other);
    ~DirectoryEntry() { reset(); }

    /// False at the end.
    bool isValid() const noexcept { return m_DirHandle != INVALID_DIR_HANDLE; }

    /// The texts are valid until the position changes.
    const char* getName() const;
    const char* getFullName() const;

    /// A link counts as a link only, except on file systems that tell no types: there the first two follow it.
    bool isDirectory() const;
    bool isRegularFile() const;
    bool isLink() const;

    /// Go to the first or to the next entry and return `isValid()`.
    bool findFirst();
    bool findNext();

    /// Closes the directory.
    void reset() noexcept;

    /// An open directory has one owner, so only entries at the end equal each other.
    bool operator==(const DirectoryEntry& other) const noexcept { return m_DirHandle == other.m_DirHandle; }

private:
    void requireEntry(const char* message = "Invalid directory handle!") const;
    bool hasType(unsigned char type) const;

    zemtc::string m_directory;  ///< Empty, or ends with "/".
    zemtc::string m_fullName;   ///< `m_directory` and the name of the entry.
    mutable void* m_DirHandle = INVALID_DIR_HANDLE;
    unsigned char m_type = 0;  ///< As the directory's record has it.
};

/// Walks a directory, in no particular order. Copies take over like those of `DirectoryEntry`.
///
///     for (DirectoryIterator entry(path); entry != DirectoryIterator::end(); ++entry) { use(entry->getName()); }
class DirectoryIterator {
public:
    DirectoryIterator() noexcept = default;
    explicit DirectoryIterator(const char* path) : m_entry(path) {}
    explicit DirectoryIterator(const zemtc::string& path) : m_entry(path.c_str()) {}

    static DirectoryIterator end() noexcept { return {}; }

    const DirectoryEntry& operator*() const noexcept { return m_entry; }
    const DirectoryEntry* operator->() const noexcept { return &m_entry; }

    DirectoryIterator& operator++() {
        m_entry.findNext();
        return *this;
    }

    bool operator==(const DirectoryIterator& other) const noexcept = default;

private:
    DirectoryEntry m_entry;
};

}  // namespace FileAccessClient
