#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <string_view>

#include "BasisClient/System/FileDescriptor.hpp"
#include "BasisClient/System/SystemCalls.hpp"
#include "Interfaces/Corvane/impl/CSE/store/ObjectStoreFile.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"

namespace Corvane {

namespace UX = SystemClient::UX;

int ObjectStoreFile::openDescriptor(const char* path, unsigned flags) noexcept {
    constexpr int ALWAYS = O_CLOEXEC | O_NOCTTY;
    if ((flags & READ_ONLY) != 0) {
        return UX::open(path, ALWAYS | O_RDONLY, 0);
    }
    const int creation = (flags & REPLACE) != 0 ? O_CREAT | O_EXCL : (flags & CREATE) != 0 ? O_CREAT : 0;
    return UX::open(path, ALWAYS | O_RDWR | creation, 0600);
}

bool ObjectStoreFile::changeLock(bool locked) const noexcept {
    struct flock wholeFile {};
    wholeFile.l_type = locked ? F_WRLCK : F_UNLCK;
    wholeFile.l_whence = SEEK_SET;
    return UX::fcntl(m_descriptor, F_SETLKW, &wholeFile) == 0;
}

bool ObjectStoreFile::Position(std::uint64_t offset) noexcept {
    return m_isOkay && check(UX::lseek(m_descriptor, static_cast<off_t>(offset), SEEK_SET) >= 0);
}

bool ObjectStoreFile::Flush() noexcept {
    return m_isOkay && check(UX::fdatasync(m_descriptor) == 0);
}

// A directory may be one that the user can't read, and some file systems don't flush directories.
bool ObjectStoreFile::FlushDirectory() {
    const std::size_t slash = std::string_view(m_path.c_str()).rfind('/');
    const zemtc::string name(m_path.c_str(), slash + 1, clientlib_allocator());
    const SystemClient::FileDescriptor directory(
        UX::open(name.empty() ? "." : name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC, 0));
    return m_isOkay && check(directory.isOpen() ? UX::fsync(directory.get()) == 0 || errno == EINVAL : errno == EACCES);
}

bool ObjectStoreFile::IsRegularFile() noexcept {
    struct stat status {};
    return m_isOkay && check(UX::fstat(m_descriptor, &status) == 0) && S_ISREG(status.st_mode);
}

bool ObjectStoreFile::IsOwnedByCurrentUser() noexcept {
    struct stat status {};
    return m_isOkay && check(UX::fstat(m_descriptor, &status) == 0) && status.st_uid == UX::getuid();
}

}  // namespace Corvane
