// The operating system's share of the file streams; their users need not include this.
#pragma once

#include "zemt/ios_base.hpp"

namespace zemtc::impl {

/// One open file, without any buffering. Its owner closes it. No lock.
class Filebuf_base {
public:
    Filebuf_base() noexcept = default;
    Filebuf_base(const Filebuf_base&) = delete;
    Filebuf_base& operator=(const Filebuf_base&) = delete;

    /// Opens a file, at its end with `app` or `ate`. False when one is open already, when the mode is none of these
    /// (`ate` and `binary` may be added to each), or when the system refuses.
    ///
    /// | mode                       | access     | creates | empties |
    /// |----------------------------|------------|---------|---------|
    /// | in                         | read       |         |         |
    /// | out, out + trunc           | write      | yes     | yes     |
    /// | out + write_through        | write      | yes     | yes     |
    /// | app, out + app             | append     | yes     |         |
    /// | in + out                   | both       |         |         |
    /// | in + out + trunc           | both       | yes     | yes     |
    /// | in + app, in + out + app   | both       | yes     |         |
    bool open(const char* path, ios_base::openmode mode, unsigned int permission = 0666);
    /// Adopts a descriptor, which `close` will leave open. The mode is the descriptor's own; `mode` is not used.
    bool open(int descriptor, ios_base::openmode mode);
    /// False when nothing was open or the system reports an error; the file counts as closed either way.
    bool close();

    bool is_open() const noexcept { return open_; }
    bool is_regular() const noexcept { return regular_; }
    ios_base::openmode mode() const noexcept { return mode_; }

    /// The number of bytes read: 0 at the end of the file, -1 on error.
    streamsize read(char* buffer, streamsize size) const;
    /// Whether all bytes were written.
    bool write(const char* data, streamsize size) const;
    /// The new file offset, or -1.
    streamoff seek(streamoff offset, ios_base::seekdir from) const noexcept;
    /// 0 for anything but a regular file.
    streamoff file_size() const noexcept;

    /// Maps a window read-only and moves the file offset past it; null on failure. `offset` is a multiple of the
    /// page size.
    char* mmap(streamoff offset, streamsize length) const noexcept;
    static void unmap(char* window, streamsize length) noexcept;

    /// Any thread may call it.
    static streamsize page_size() noexcept;

private:
    void take_(int descriptor, ios_base::openmode mode, bool owns) noexcept;

    int descriptor_ = -1;
    ios_base::openmode mode_{};  ///< Empty while no file is open.
    bool open_ = false;
    bool owns_ = false;
    bool regular_ = true;
};

}  // namespace zemtc::impl
