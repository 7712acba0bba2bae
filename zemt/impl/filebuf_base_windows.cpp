// `descriptor_` holds the file's handle, of which Windows uses 32 bits only. Without `ios_base::binary` a file is text:
// its lines end in CR LF, and a Ctrl-Z ends its data.
#include <io.h>

#include <algorithm>
#include <iterator>

#include "zemt/impl/filebuf_base.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace zemtc::impl {
namespace {

constexpr char controlZ = 26;

struct OpenRule {
    ios_base::openmode mode;
    DWORD access;
    DWORD creation;
    DWORD attributes;
    bool truncates;
};

// clang-format off
constexpr DWORD readWrite = GENERIC_READ | GENERIC_WRITE;
constexpr DWORD normal = FILE_ATTRIBUTE_NORMAL;
constexpr OpenRule openRules[] = {
    {ios_base::in,                                   GENERIC_READ,  OPEN_EXISTING, 0,      false},
    {ios_base::out,                                  GENERIC_WRITE, OPEN_ALWAYS,   normal, true},
    {ios_base::out | ios_base::trunc,                GENERIC_WRITE, OPEN_ALWAYS,   normal, true},
    {ios_base::out | ios_base::app,                  GENERIC_WRITE, OPEN_ALWAYS,   normal, false},
    {ios_base::in | ios_base::out,                   readWrite,     OPEN_EXISTING, normal, false},
    {ios_base::in | ios_base::out | ios_base::trunc, readWrite,     OPEN_ALWAYS,   normal, true},
    {ios_base::out | ios_base::write_through,        GENERIC_WRITE, OPEN_ALWAYS,   normal | FILE_FLAG_WRITE_THROUGH, true},
};
// clang-format on

streamoff movePosition(HANDLE file, streamoff offset, DWORD origin) noexcept {
    LARGE_INTEGER position{};
    return ::SetFilePointerEx(file, {.QuadPart = offset}, &position, origin) ? position.QuadPart : -1;
}

bool isRegularFile(HANDLE file) noexcept {
    BY_HANDLE_FILE_INFORMATION information;
    return ::GetFileType(file) == FILE_TYPE_DISK && ::GetFileInformationByHandle(file, &information) &&
           (information.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) == 0;
}

/// 0 at the end of the file and after a failure.
streamsize readBytes(HANDLE file, char* buffer, streamsize size) noexcept {
    DWORD count = 0;
    return ::ReadFile(file, buffer, one_piece(static_cast<std::uint64_t>(size)), &count, nullptr) ? count : 0;
}

/// Converts the `count` bytes just read in place, and returns how many there are then. The buffer has room for `size`.
streamsize toInternalText(HANDLE file, char* buffer, streamsize count, streamsize size) noexcept {
    const char* const end = buffer + count;
    char* kept = buffer;
    for (const char* next = buffer; next != end; ++next) {
        if (*next == controlZ) {
            movePosition(file, next - end, FILE_CURRENT);
            return kept - buffer;
        }
        if (*next != '\r' || next + 1 == end || next[1] != '\n') {
            *kept++ = *next;
        }
    }
    if (char following = 0; kept != buffer && kept[-1] == '\r' && readBytes(file, &following, 1) == 1) {
        if (following == '\n') {
            kept[-1] = '\n';
        } else if (kept - buffer < size && following != '\r' && following != controlZ) {
            *kept++ = following;
        } else {
            movePosition(file, -1, FILE_CURRENT);
        }
    }
    return kept - buffer;
}

bool writeBytes(HANDLE file, const char* data, streamsize size, bool append) noexcept {
    for (DWORD written = 0; size > 0; data += written, size -= written) {
        if (!write_piece(file, data, static_cast<std::uint64_t>(size), append, written) || written == 0) {
            return false;
        }
    }
    return true;
}

bool writeText(HANDLE file, const char* data, streamsize size, bool append) noexcept {
    char staged[4096];
    for (const char* const end = data + size; data != end;) {
        char* next = staged;
        // A line end is never split: another writer's bytes might come between its halves.
        for (; data != end && std::end(staged) - next >= (*data == '\n' ? 2 : 1); ++data) {
            if (*data == '\n') {
                *next++ = '\r';
            }
            *next++ = *data;
        }
        if (!writeBytes(file, staged, next - staged, append)) {
            return false;
        }
    }
    return true;
}

}  // namespace

bool Filebuf_base::open(const char* path, ios_base::openmode mode, unsigned int /*permission*/) {
    const auto* const rule = std::ranges::find(openRules, mode & ~(ios_base::ate | ios_base::binary), &OpenRule::mode);
    if (open_ || rule == std::end(openRules)) {
        return false;
    }
    owned_handle file = own_file(::CreateFileA(path, rule->access, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                               rule->creation, rule->attributes, nullptr));
    if (!file) {
        return false;
    }
    if (::GetFileType(file.get()) == FILE_TYPE_DISK) {
        if (rule->truncates && !::SetEndOfFile(file.get())) {
            return false;
        }
        if ((mode & (ios_base::app | ios_base::ate)) != 0 && movePosition(file.get(), 0, FILE_END) == -1) {
            return false;
        }
    }
    take_(::HandleToLong(file.release()), mode, true);
    return true;
}

/// Takes a descriptor of the C library, and passes its bytes unchanged.
bool Filebuf_base::open(int descriptor, ios_base::openmode /*mode*/) {
    if (open_ || descriptor < 0) {
        return false;
    }
    const auto file = reinterpret_cast<HANDLE>(::_get_osfhandle(descriptor));
    PUBLIC_OBJECT_BASIC_INFORMATION object{};
    if (file == INVALID_HANDLE_VALUE ||
        ::NtQueryObject(file, ObjectBasicInformation, &object, sizeof object, nullptr) < 0) {
        return false;
    }
    ios_base::openmode mode = ios_base::binary;
    if ((object.GrantedAccess & FILE_READ_DATA) != 0) {
        mode = mode | ios_base::in;
    }
    if ((object.GrantedAccess & (FILE_WRITE_DATA | FILE_APPEND_DATA)) != 0) {
        mode = mode | ios_base::out;
    }
    take_(::HandleToLong(file), mode, false);
    return true;
}

void Filebuf_base::take_(int descriptor, ios_base::openmode mode, bool owns) noexcept {
    descriptor_ = descriptor;
    mode_ = mode;
    open_ = true;
    owns_ = owns;
    regular_ = isRegularFile(::LongToHandle(descriptor));
}

bool Filebuf_base::close() {
    if (!open_) {
        return false;
    }
    const bool closed = !owns_ || ::CloseHandle(::LongToHandle(descriptor_));
    descriptor_ = -1;
    mode_ = {};
    open_ = false;
    owns_ = false;
    return closed;
}

streamsize Filebuf_base::read(char* buffer, streamsize size) const {
    const HANDLE file = ::LongToHandle(descriptor_);
    const streamsize count = readBytes(file, buffer, size);
    return (mode_ & ios_base::binary) != 0 ? count : toInternalText(file, buffer, count, size);
}

bool Filebuf_base::write(const char* data, streamsize size) const {
    const auto writeAll = (mode_ & ios_base::binary) != 0 ? writeBytes : writeText;
    return writeAll(::LongToHandle(descriptor_), data, size, regular_ && (mode_ & ios_base::app) != 0);
}

streamoff Filebuf_base::seek(streamoff offset, ios_base::seekdir from) const noexcept {
    const HANDLE file = ::LongToHandle(descriptor_);
    if (::GetFileType(file) == FILE_TYPE_PIPE) {  // Windows would report success
        return -1;
    }
    if (from == ios_base::cur) {
        return movePosition(file, offset, FILE_CURRENT);
    }
    if (from == ios_base::end && offset >= -file_size()) {
        return movePosition(file, offset, FILE_END);
    }
    if (from == ios_base::beg && offset >= 0) {
        return movePosition(file, offset, FILE_BEGIN);
    }
    return -1;
}

streamoff Filebuf_base::file_size() const noexcept {
    LARGE_INTEGER size{};
    return regular_ && ::GetFileSizeEx(::LongToHandle(descriptor_), &size) ? size.QuadPart : 0;
}

/// Text has no window: it must be converted.
char* Filebuf_base::mmap(streamoff offset, streamsize length) const noexcept {
    if ((mode_ & ios_base::binary) == 0) {
        return nullptr;
    }
    const HANDLE file = ::LongToHandle(descriptor_);
    const owned_handle mapping(::CreateFileMappingA(file, nullptr, PAGE_READONLY, 0, 0, nullptr));  // a view keeps it
    if (!mapping) {
        return nullptr;
    }
    owned<void*, ::UnmapViewOfFile> window(::MapViewOfFile(mapping.get(), FILE_MAP_READ,
                                                           static_cast<DWORD>(offset >> 32), static_cast<DWORD>(offset),
                                                           static_cast<SIZE_T>(length)));
    if (!window || movePosition(file, offset + length, FILE_BEGIN) == -1) {
        return nullptr;
    }
    return static_cast<char*>(window.release());
}

void Filebuf_base::unmap(char* window, streamsize /*length*/) noexcept {
    ::UnmapViewOfFile(window);
}

streamsize Filebuf_base::page_size() noexcept {
    static const streamsize size = view_granularity();
    return size;
}

}  // namespace zemtc::impl
