#include "zemt/strstream.hpp"

#include <algorithm>
#include <utility>

#include "zemt/allocator.hpp"
#include "zemt/impl/seek_target.hpp"

namespace zemtc {

strstreambuf::strstreambuf(allocator* memory) noexcept : allocator_(memory) {
    setg_(initial_array_, initial_array_, initial_array_);
    setp_(initial_array_, initial_array_ + sizeof initial_array_);
}

strstreambuf::strstreambuf(char* array, std::size_t size) noexcept : allocator_(nullptr) {
    setg_(array, array, array);
    setp_(array, array + size);
}

strstreambuf::~strstreambuf() {
    destroy_(this);
}

void strstreambuf::destroy_(strstreambuf* buffer) noexcept {
    if (buffer->frozen_) {
        return;
    }
    allocator* const owner = std::exchange(buffer->allocator_, nullptr);
    if (owner != nullptr && buffer->pbase() != buffer->initial_array_) {
        owner->deallocate(buffer->pbase());
    }
}

int strstreambuf::overflow_(int c) {
    if (c == traits_type::eof()) {
        return 0;
    }
    if (pptr() == epptr()) {
        if (allocator_ == nullptr || frozen_) {
            return traits_type::eof();
        }
        grow_();
    }
    *pptr() = traits_type::to_char_type(c);
    pbump_(1);
    return c;
}

void strstreambuf::grow_() {
    char* const old = pbase();
    const streamsize length = pptr() - old;
    const streamsize readOffset = gptr() - eback();
    const streamsize size = std::max<streamsize>(2 * length, 1);
    char* const storage = static_cast<char*>(allocator_->allocate(static_cast<std::size_t>(size)));
    std::copy_n(old, length, storage);
    setp_(storage, storage + size);
    pbump_(length);
    setg_(storage, storage + readOffset, storage + std::max(length, readOffset));
    if (old != initial_array_) {
        allocator_->deallocate(old);
    }
}

int strstreambuf::underflow_() noexcept {
    if (gptr() == egptr()) {
        if (pptr() <= gptr()) {
            return traits_type::eof();
        }
        setg_(eback(), gptr(), pptr());
    }
    return traits_type::to_int_type(*gptr());
}

int strstreambuf::pbackfail_(int c) noexcept {
    if (gptr() == eback()) {
        return traits_type::eof();
    }
    if (c != traits_type::eof() && gptr()[-1] != traits_type::to_char_type(c)) {
        if (constant_) {
            return traits_type::eof();
        }
        gptr()[-1] = traits_type::to_char_type(c);
    }
    gbump_(-1);
    return c != traits_type::eof() ? c : 0;
}

streampos strstreambuf::seekoff_(streamoff offset, ios_base::seekdir from, ios_base::openmode which) noexcept {
    const bool movesGet = (which & ios_base::in) != 0;
    const bool movesPut = (which & ios_base::out) != 0 && (!movesGet || from != ios_base::cur);
    char* const base = eback();
    if (base == nullptr || (!movesGet && !movesPut)) {
        return -1;
    }
    const streamoff target = impl::seekTarget(offset, from, (movesPut ? pptr() : gptr()) - base, epptr() - base);
    if (target == -1) {
        return -1;
    }
    char* const position = base + target;
    if (movesPut) {
        pbump_(position - pptr());
    }
    if (movesGet) {
        char* readEnd = egptr();
        if (position > readEnd) {
            readEnd = position <= pptr() ? pptr() : epptr();
        }
        setg_(base, position, readEnd);
    }
    return target;
}

streampos strstreambuf::seekpos_(streampos position, ios_base::openmode which) {
    return seekoff(position, ios_base::beg, which);
}

ostrstream::ostrstream(allocator& memory) : array_buffer_(memory) {
    init(&array_buffer_);
}

ostrstream::ostrstream(char* array, std::size_t size) : array_buffer_(array, size) {
    init(&array_buffer_);
}

ostrstream::~ostrstream() = default;

strstream::strstream(allocator& memory) : array_buffer_(memory) {
    init(&array_buffer_);
}

strstream::~strstream() = default;

}  // namespace zemtc
