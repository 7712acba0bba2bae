// Streams over files.
#pragma once

#include "zemt/impl/filebuf_base.hpp"
#include "zemt/istream.hpp"
#include "zemt/memory.hpp"

namespace zemtc {

/// Reads regular files through mapped windows of 1 MiB and other files through a buffer. The first character of a
/// spell of writing goes to the file at once, the rest in blocks. Exists for `char`; no lock.
///
/// The buffer is either reading or writing: a change of direction needs a seek, and so does going on after a failed
/// write. A read error counts as the end of the input. A file must not shrink while it is being read.
template <class Char, class Traits>
class basic_filebuf : public basic_streambuf<Char, Traits> {
public:
    using int_type = typename Traits::int_type;

    /// The buffers come from `memory` on first use; without them, reading and writing report end-of-file.
    explicit basic_filebuf(allocator& memory);
    ~basic_filebuf() override;

    bool is_open() const noexcept { return file_.is_open(); }
    /// Opens a file in one of the modes of `impl::Filebuf_base::open`; null on failure.
    basic_filebuf* open(const char* path, ios_base::openmode mode);
    /// Works on a descriptor that stays the caller's; null on failure.
    basic_filebuf* open(int descriptor);
    /// Flushes and closes. Null when either fails or nothing was open.
    basic_filebuf* close() noexcept;

protected:
    /// Chooses the internal buffer, or just its size when `array` is null. No effect once the buffers exist.
    basic_streambuf<Char, Traits>* setbuf(Char* array, streamsize size) override;
    /// There is one position for both directions. Any seek, also one that only asks, discards characters that were
    /// put back in front of the get area.
    streampos seekoff(streamoff offset, ios_base::seekdir from, ios_base::openmode which) override;
    streampos seekpos(streampos position, ios_base::openmode which) override;
    int sync() override;
    streamsize showmanyc() override;
    int_type underflow() override;
    /// Takes up to 8 characters more than the get area can.
    int_type pbackfail(int_type c) override;
    int_type overflow(int_type c) override;

private:
    using codecvt_type = codecvt<Char, char, std::mbstate_t>;

    enum class Mode { Idle, Input, Output, Error };

    /// The caller's array or one of the buffer's own.
    struct Storage {
        auto_ptr<char> owned;
        char* begin = nullptr;
        char* end = nullptr;
    };

    /// The get area that waits while the put-back buffer serves.
    struct GetArea {
        Char* first = nullptr;
        Char* next = nullptr;
        Char* last = nullptr;
    };

    static constexpr streamsize largest_window = streamsize{1} << 20;
    static constexpr int putback_size = 8;

    bool allocate_buffers_(Char* internal, streamsize internalSize, char* external, streamsize externalSize) noexcept;
    bool allocate_buffers_() noexcept;
    void deallocate_buffers_() noexcept;
    bool provide_(Storage& storage, char* array, streamsize size) noexcept;

    /// Whether an idle buffer may start to work in this direction; provides the buffers.
    bool may_start_(ios_base::openmode direction) noexcept;
    /// Drops the window and both areas.
    void enter_(Mode mode) noexcept;
    int_type fail_() noexcept;
    /// Ends error and put-back mode and flushes; false when that fails.
    bool seek_init_();
    void leave_putback_() noexcept;

    bool map_window_() noexcept;
    void unmap_window_() noexcept;
    int_type read_block_();
    /// Bytes that the file offset is ahead of the get position.
    streamoff read_ahead_() const noexcept;
    bool write_block_(const Char* first, const Char* last);

    allocator* allocator_;
    impl::Filebuf_base file_;
    Mode mode_ = Mode::Idle;
    bool putback_mode_ = false;  ///< Only in input mode: the get area lies in `putback_buffer_`.

    Storage internal_;                   ///< The put area, and the get area of converted input.
    Storage external_;                   ///< Bytes as they are in the file.
    char* external_next_ = nullptr;      ///< The first byte read that the get area doesn't cover.
    char* external_data_end_ = nullptr;  ///< The end of the bytes read.
    std::mbstate_t state_{};             ///< The conversion state at the start of the present load.
    std::mbstate_t end_state_{};         ///< The running conversion state of input.

    char* map_base_ = nullptr;  ///< The mapped window, which is the get area; null when there is none.
    streamsize map_length_ = 0;
    GetArea saved_area_;
    const codecvt_type* codecvt_;  ///< Of the locale that was global at construction; null means no conversion.
    Char putback_buffer_[putback_size]{};
};

/// An input and output stream with a file buffer of its own, which the destructor closes.
template <class Char, class Traits, class Buffer>
class basic_fstream : public basic_iostream<Char, Traits> {
public:
    explicit basic_fstream(allocator& memory) : file_buffer_(memory) { this->init(&file_buffer_); }

    Buffer* rdbuf() noexcept { return &file_buffer_; }
    bool is_open() const noexcept { return file_buffer_.is_open(); }

    /// Success clears the state; failure adds `failbit`.
    void open(const char* path, ios_base::openmode mode = ios_base::in | ios_base::out) {
        if (file_buffer_.open(path, mode) != nullptr) {
            this->clear();
        } else {
            this->setstate(ios_base::failbit);
        }
    }

    /// Does nothing when no file is open. `failbit` when flushing or closing fails.
    void close() {
        if (is_open() && file_buffer_.close() == nullptr) {
            this->setstate(ios_base::failbit);
        }
    }

private:
    Buffer file_buffer_;
};

extern template class basic_filebuf<char>;

}  // namespace zemtc
