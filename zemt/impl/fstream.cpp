#include "zemt/fstream.hpp"

#include <algorithm>
#include <cstring>
#include <limits>

#include "zemt/codecvt.hpp"
#include "zemt/locale.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {

template <class Char, class Traits>
basic_filebuf<Char, Traits>::basic_filebuf(allocator& memory)
    : allocator_(&memory), codecvt_(static_cast<const codecvt_type*>(locale().getFacet_(codecvt_type::id))) {}

template <class Char, class Traits>
basic_filebuf<Char, Traits>::~basic_filebuf() {
    close();
    deallocate_buffers_();
}

template <class Char, class Traits>
basic_filebuf<Char, Traits>* basic_filebuf<Char, Traits>::open(const char* path, ios_base::openmode mode) {
    return file_.open(path, mode) ? this : nullptr;
}

template <class Char, class Traits>
basic_filebuf<Char, Traits>* basic_filebuf<Char, Traits>::open(int descriptor) {
    return file_.open(descriptor, ios_base::openmode{}) ? this : nullptr;
}

template <class Char, class Traits>
basic_filebuf<Char, Traits>* basic_filebuf<Char, Traits>::close() noexcept {
    bool flushed = false;
    try {
        flushed = mode_ != Mode::Output || overflow(Traits::eof()) != Traits::eof();
    } catch (bad_alloc& error) {
        error.dump();
    }
    enter_(Mode::Idle);
    external_next_ = nullptr;
    external_data_end_ = nullptr;
    state_ = {};
    end_state_ = {};
    return file_.close() && flushed ? this : nullptr;
}

// Buffers

template <class Char, class Traits>
bool basic_filebuf<Char, Traits>::provide_(Storage& storage, char* array, streamsize size) noexcept {
    if (array == nullptr) {
        array = static_cast<char*>(allocator_->allocateNoThrow(static_cast<std::size_t>(size)));
        if (array == nullptr) {
            return false;
        }
        storage.owned.reset(array, *allocator_);
    }
    storage.begin = array;
    storage.end = array + size;
    return true;
}

template <class Char, class Traits>
bool basic_filebuf<Char, Traits>::allocate_buffers_(Char* internal, streamsize internalSize, char* external,
                                                    streamsize externalSize) noexcept {
    deallocate_buffers_();
    if (internalSize < 1) {  // Writing needs a place for the character that overflows.
        internal = nullptr;
        internalSize = 1;
    }
    if (provide_(internal_, internal, internalSize) &&
        provide_(external_, external, external != nullptr ? externalSize : internalSize)) {
        return true;
    }
    deallocate_buffers_();
    return false;
}

template <class Char, class Traits>
bool basic_filebuf<Char, Traits>::allocate_buffers_() noexcept {
    constexpr streamsize leastSize = 4096;
    const streamsize page = impl::Filebuf_base::page_size();
    return allocate_buffers_(nullptr, (leastSize + page - 1) / page * page, nullptr, 0);
}

template <class Char, class Traits>
void basic_filebuf<Char, Traits>::deallocate_buffers_() noexcept {
    this->setg_(nullptr, nullptr, nullptr);
    this->setp_(nullptr, nullptr);
    internal_ = {};
    external_ = {};
}

template <class Char, class Traits>
basic_streambuf<Char, Traits>* basic_filebuf<Char, Traits>::setbuf(Char* array, streamsize size) {
    if (mode_ == Mode::Idle && internal_.begin == nullptr) {
        allocate_buffers_(array, size, nullptr, 0);  // After a failure, the first read or write tries again.
    }
    return this;
}

// Modes

template <class Char, class Traits>
bool basic_filebuf<Char, Traits>::may_start_(ios_base::openmode direction) noexcept {
    return mode_ == Mode::Idle && (file_.mode() & direction) != 0 &&
           (internal_.begin != nullptr || allocate_buffers_());
}

template <class Char, class Traits>
void basic_filebuf<Char, Traits>::enter_(Mode mode) noexcept {
    unmap_window_();
    this->setg_(nullptr, nullptr, nullptr);
    this->setp_(nullptr, nullptr);
    saved_area_ = {};
    putback_mode_ = false;
    mode_ = mode;
}

template <class Char, class Traits>
auto basic_filebuf<Char, Traits>::fail_() noexcept -> int_type {
    enter_(Mode::Error);
    return Traits::eof();
}

// Input

template <class Char, class Traits>
streamsize basic_filebuf<Char, Traits>::showmanyc() {
    if (!is_open() || mode_ == Mode::Output || mode_ == Mode::Error) {
        return -1;
    }
    if (putback_mode_) {
        return this->egptr() - this->gptr();
    }
    const streamoff offset = file_.seek(0, ios_base::cur);
    return offset >= 0 ? std::max<streamoff>(file_.file_size() - offset, 0) : 0;
}

template <class Char, class Traits>
auto basic_filebuf<Char, Traits>::underflow() -> int_type {
    if (mode_ != Mode::Input) {
        if (!may_start_(ios_base::in)) {
            return Traits::eof();
        }
        mode_ = Mode::Input;
        external_next_ = external_.begin;
        external_data_end_ = external_.begin;
        end_state_ = state_;
    }
    leave_putback_();
    if (this->gptr() < this->egptr()) {
        return Traits::to_int_type(*this->gptr());
    }
    this->setg_(nullptr, nullptr, nullptr);
    unmap_window_();
    const bool mappable = file_.is_regular() && (codecvt_ == nullptr || codecvt_->always_noconv());
    return mappable && map_window_() ? Traits::to_int_type(*this->gptr()) : read_block_();
}

// Files that say they are empty, as those under /proc do, may still have something to read.
template <class Char, class Traits>
bool basic_filebuf<Char, Traits>::map_window_() noexcept {
    const streamoff offset = file_.seek(0, ios_base::cur);
    const streamoff size = file_.file_size();
    if (offset < 0 || offset >= size) {
        return false;
    }
    const streamoff start = offset - offset % impl::Filebuf_base::page_size();
    const streamsize length = std::min(size - start, largest_window);
    map_base_ = file_.mmap(start, length);
    if (map_base_ == nullptr) {
        return false;
    }
    map_length_ = length;
    this->setg_(map_base_, map_base_ + (offset - start), map_base_ + length);
    return true;
}

template <class Char, class Traits>
void basic_filebuf<Char, Traits>::unmap_window_() noexcept {
    if (map_base_ != nullptr) {
        impl::Filebuf_base::unmap(map_base_, map_length_);
        map_base_ = nullptr;
        map_length_ = 0;
    }
}

template <class Char, class Traits>
auto basic_filebuf<Char, Traits>::read_block_() -> int_type {
    while (true) {
        state_ = end_state_;
        const streamsize pending = external_data_end_ - external_next_;
        std::memmove(external_.begin, external_next_, static_cast<std::size_t>(pending));
        external_next_ = external_.begin;
        external_data_end_ = external_.begin + pending;
        const streamsize count = file_.read(external_data_end_, external_.end - external_data_end_);
        if (count < 0 || pending + count == 0) {
            return Traits::eof();
        }
        external_data_end_ += count;

        const char* consumedEnd = external_.begin;
        Char* producedEnd = internal_.begin;
        const auto result = codecvt_ == nullptr
                                ? codecvt_base::noconv
                                : codecvt_->in(end_state_, external_.begin, external_data_end_, consumedEnd,
                                               internal_.begin, internal_.end, producedEnd);
        if (result == codecvt_base::noconv) {
            external_next_ = external_data_end_;
            this->setg_(external_.begin, external_.begin, external_data_end_);
            return Traits::to_int_type(*this->gptr());
        }
        // Positions are counted in bytes, so only conversions of one byte into one character will do.
        const streamsize consumed = consumedEnd - external_.begin;
        if (result == codecvt_base::error || consumed != producedEnd - internal_.begin) {
            return fail_();
        }
        if (consumed > 0) {
            external_next_ += consumed;
            this->setg_(internal_.begin, internal_.begin, producedEnd);
            return Traits::to_int_type(*this->gptr());
        }
        if (count == 0) {
            return Traits::eof();
        }
    }
}

template <class Char, class Traits>
auto basic_filebuf<Char, Traits>::pbackfail(int_type c) -> int_type {
    if (mode_ != Mode::Input) {
        return Traits::eof();
    }
    const Char character = Traits::to_char_type(c);
    if (this->gptr() > this->eback()) {
        const bool overwrites = c != Traits::eof() && this->gptr()[-1] != character;
        const bool writable = map_base_ == nullptr || putback_mode_;
        if (!overwrites || writable) {
            this->gbump_(-1);
            if (overwrites) {
                *this->gptr() = character;
            }
            return Traits::to_int_type(*this->gptr());
        }
    }
    if (c == Traits::eof() || this->eback() == putback_buffer_) {
        return Traits::eof();
    }
    Char* const end = putback_buffer_ + putback_size;
    Char* const place = (putback_mode_ ? this->gptr() : end) - 1;
    if (!putback_mode_) {
        saved_area_ = {this->eback(), this->gptr(), this->egptr()};
        putback_mode_ = true;
    }
    *place = character;
    this->setg_(place, place, end);
    return c;
}

template <class Char, class Traits>
void basic_filebuf<Char, Traits>::leave_putback_() noexcept {
    if (putback_mode_) {
        this->setg_(saved_area_.first, saved_area_.next, saved_area_.last);
        putback_mode_ = false;
    }
}

// Output

template <class Char, class Traits>
int basic_filebuf<Char, Traits>::sync() {
    return mode_ == Mode::Output && overflow(Traits::eof()) == Traits::eof() ? -1 : 0;
}

template <class Char, class Traits>
auto basic_filebuf<Char, Traits>::overflow(int_type c) -> int_type {
    Char* pendingEnd = this->pptr();
    if (mode_ != Mode::Output) {
        if (!may_start_(ios_base::out)) {
            return Traits::eof();
        }
        if ((file_.mode() & ios_base::app) != 0) {
            state_ = {};
        }
        mode_ = Mode::Output;
        pendingEnd = internal_.begin;
    }
    // The last place is held back for the character that overflows.
    this->setp_(internal_.begin, internal_.end - 1);
    if (c != Traits::eof()) {
        *pendingEnd++ = Traits::to_char_type(c);
    }
    if (!write_block_(internal_.begin, pendingEnd)) {
        return fail_();
    }
    return c != Traits::eof() ? c : 0;
}

template <class Char, class Traits>
bool basic_filebuf<Char, Traits>::write_block_(const Char* first, const Char* last) {
    while (first != last) {
        const Char* consumedEnd = first;
        char* producedEnd = external_.begin;
        const auto result = codecvt_ == nullptr ? codecvt_base::noconv
                                                : codecvt_->out(state_, first, last, consumedEnd, external_.begin,
                                                                external_.end, producedEnd);
        if (result == codecvt_base::noconv) {
            return file_.write(first, last - first);
        }
        // A buffer of our own holds a whole block, so only a caller's smaller one excuses a second pass.
        const streamsize produced = producedEnd - external_.begin;
        const bool complete = consumedEnd == last && produced == last - first;
        const bool mayContinue = external_.owned.get() == nullptr && consumedEnd != first;
        if (result == codecvt_base::error || (!complete && !mayContinue) || !file_.write(external_.begin, produced)) {
            return false;
        }
        first = consumedEnd;
    }
    return true;
}

// Seeking

template <class Char, class Traits>
bool basic_filebuf<Char, Traits>::seek_init_() {
    if (mode_ == Mode::Error) {
        mode_ = Mode::Idle;
    }
    leave_putback_();
    return mode_ != Mode::Output || overflow(Traits::eof()) != Traits::eof();
}

template <class Char, class Traits>
streamoff basic_filebuf<Char, Traits>::read_ahead_() const noexcept {
    if (map_base_ != nullptr) {
        return map_base_ + map_length_ - this->gptr();
    }
    return (external_data_end_ - external_.begin) - (this->gptr() - this->eback());
}

template <class Char, class Traits>
streampos basic_filebuf<Char, Traits>::seekoff(streamoff offset, ios_base::seekdir from, ios_base::openmode /*which*/) {
    if (!is_open() || !seek_init_()) {
        return -1;
    }
    if (from == ios_base::cur && mode_ == Mode::Input) {
        const streamoff ahead = read_ahead_();
        if (ahead < 0 || offset < std::numeric_limits<streamoff>::min() + ahead) {
            return -1;
        }
        if (offset == 0) {
            const streamoff fileOffset = file_.seek(0, ios_base::cur);
            return fileOffset != -1 ? fileOffset - ahead : -1;
        }
        offset -= ahead;
    }
    const streamoff position = file_.seek(offset, from);
    if (position != -1) {
        enter_(Mode::Idle);
    }
    return position;
}

template <class Char, class Traits>
streampos basic_filebuf<Char, Traits>::seekpos(streampos position, ios_base::openmode /*which*/) {
    if (!is_open() || !seek_init_() || file_.seek(position, ios_base::beg) == -1) {
        return -1;
    }
    state_ = position.state();
    enter_(Mode::Idle);
    return position;
}

template class basic_filebuf<char>;

}  // namespace zemtc
