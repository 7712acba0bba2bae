#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "zemt/impl/filebuf_base.hpp"

namespace zemtc::impl {
namespace {

struct OpenFlags {
    ios_base::openmode mode;
    int flags;
};

constexpr OpenFlags openFlags[] = {
    {ios_base::in, O_RDONLY},
    {ios_base::out, O_WRONLY | O_CREAT | O_TRUNC},
    {ios_base::out | ios_base::trunc, O_WRONLY | O_CREAT | O_TRUNC},
    {ios_base::app, O_WRONLY | O_CREAT | O_APPEND},
    {ios_base::out | ios_base::app, O_WRONLY | O_CREAT | O_APPEND},
    {ios_base::in | ios_base::out, O_RDWR},
    {ios_base::in | ios_base::out | ios_base::trunc, O_RDWR | O_CREAT | O_TRUNC},
    {ios_base::in | ios_base::app, O_RDWR | O_CREAT | O_APPEND},
    {ios_base::in | ios_base::out | ios_base::app, O_RDWR | O_CREAT | O_APPEND},
    {ios_base::out | ios_base::write_through, O_WRONLY | O_CREAT | O_TRUNC | O_SYNC},
};

ios_base::openmode accessMode(int flags) noexcept {
    switch (flags & O_ACCMODE) {
    case O_RDONLY: return ios_base::in;
    case O_WRONLY: return ios_base::out;
    case O_RDWR: return ios_base::in | ios_base::out;
    default: return {};
    }
}

bool isRegularFile(int descriptor) noexcept {
    struct stat status = {};
    return ::fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);
}

streamoff fileSize(int descriptor) noexcept {
    struct stat status = {};
    return ::fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) ? std::max<streamoff>(status.st_size, 0) : 0;
}

}  // namespace

bool Filebuf_base::open(const char* path, ios_base::openmode mode, unsigned int permission) {
    const auto* const row = std::ranges::find(openFlags, mode & ~(ios_base::ate | ios_base::binary), &OpenFlags::mode);
    if (open_ || row == std::end(openFlags)) {
        return false;
    }
    const int descriptor = ::open(path, row->flags, (row->flags & O_CREAT) != 0 ? permission : 0);
    if (descriptor < 0) {
        return false;
    }
    if ((mode & (ios_base::app | ios_base::ate)) != 0 && ::lseek(descriptor, 0, SEEK_END) == -1) {
        ::close(descriptor);
        return false;
    }
    take_(descriptor, mode, true);
    return true;
}

bool Filebuf_base::open(int descriptor, ios_base::openmode /*mode*/) {
    if (open_ || descriptor < 0) {
        return false;
    }
    const int flags = ::fcntl(descriptor, F_GETFL);
    if (flags == -1) {
        return false;
    }
    take_(descriptor, (flags & O_APPEND) != 0 ? accessMode(flags) | ios_base::app : accessMode(flags), false);
    return true;
}

void Filebuf_base::take_(int descriptor, ios_base::openmode mode, bool owns) noexcept {
    descriptor_ = descriptor;
    mode_ = mode;
    open_ = true;
    owns_ = owns;
    regular_ = isRegularFile(descriptor);
}

bool Filebuf_base::close() {
    if (!open_) {
        return false;
    }
    const bool closed = !owns_ || ::close(descriptor_) == 0;
    mode_ = {};
    open_ = false;
    owns_ = false;
    return closed;
}

streamsize Filebuf_base::read(char* buffer, streamsize size) const {
    while (true) {
        const ssize_t count = ::read(descriptor_, buffer, static_cast<std::size_t>(size));
        if (count >= 0 || errno != EINTR) {
            return count;
        }
    }
}

bool Filebuf_base::write(const char* data, streamsize size) const {
    while (size > 0) {
        const ssize_t written = ::write(descriptor_, data, static_cast<std::size_t>(size));
        if (written < 0 && errno == EINTR) {
            continue;
        }
        if (written <= 0 || written > size) {
            return false;
        }
        data += written;
        size -= written;
    }
    return true;
}

streamoff Filebuf_base::seek(streamoff offset, ios_base::seekdir from) const noexcept {
    if (from == ios_base::cur) {
        return ::lseek(descriptor_, offset, SEEK_CUR);
    }
    if (from == ios_base::end && offset >= -file_size()) {
        return ::lseek(descriptor_, offset, SEEK_END);
    }
    if (from == ios_base::beg && offset >= 0) {
        return ::lseek(descriptor_, offset, SEEK_SET);
    }
    return -1;
}

streamoff Filebuf_base::file_size() const noexcept {
    return fileSize(descriptor_);
}

char* Filebuf_base::mmap(streamoff offset, streamsize length) const noexcept {
    void* const window = ::mmap(nullptr, static_cast<std::size_t>(length), PROT_READ, MAP_PRIVATE, descriptor_, offset);
    if (window == MAP_FAILED) {
        return nullptr;
    }
    if (::lseek(descriptor_, offset + length, SEEK_SET) == -1) {
        unmap(static_cast<char*>(window), length);
        return nullptr;
    }
    return static_cast<char*>(window);
}

void Filebuf_base::unmap(char* window, streamsize length) noexcept {
    ::munmap(window, static_cast<std::size_t>(length));
}

streamsize Filebuf_base::page_size() noexcept {
    static const streamsize size = ::sysconf(_SC_PAGESIZE);
    return size;
}

}  // namespace zemtc::impl
