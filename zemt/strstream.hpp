// Streams over a plain character array, for short texts that need no string object.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "zemt/istream.hpp"

namespace zemtc {

class allocator;

/// Keeps the first 16 characters inside the object and then doubles its storage through an allocator. No terminator
/// is kept. No lock.
class strstreambuf : public basic_streambuf<char> {
public:
    /// Without an allocator the buffer can't grow.
    explicit strstreambuf(allocator* memory) noexcept;
    explicit strstreambuf(allocator& memory) noexcept : strstreambuf(&memory) {}
    /// Writes into the caller's array, which it neither outgrows nor frees.
    strstreambuf(char* array, std::size_t size) noexcept;
    ~strstreambuf() override;

    /// The characters before the put position; valid until the next write.
    std::string_view view() const noexcept { return {pbase(), static_cast<std::size_t>(pptr() - pbase())}; }

    /// A frozen buffer doesn't grow, and leaves its allocated storage to the caller.
    void freeze(bool frozen = true) noexcept { frozen_ = frozen; }

    /// Frees the allocated storage of a buffer that is not frozen. Only destruction may follow.
    static void destroy_(strstreambuf* buffer) noexcept;

protected:
    /// From now on, putting a character back can't overwrite the text.
    void make_constant() noexcept { constant_ = true; }

    basic_streambuf* setbuf(char* array, streamsize size) override { return setbuf_(array, size); }
    /// Seeks within the whole storage, also beyond what has been written; `end` is the end of the storage.
    streampos seekoff(streamoff offset, ios_base::seekdir from, ios_base::openmode which) override {
        return seekoff_(offset, from, which);
    }
    streampos seekpos(streampos position, ios_base::openmode which) override { return seekpos_(position, which); }
    int underflow() override { return underflow_(); }
    int pbackfail(int c) override { return pbackfail_(c); }
    int overflow(int c) override { return overflow_(c); }

private:
    basic_streambuf* setbuf_(char* /*array*/, streamsize /*size*/) noexcept { return this; }
    streampos seekoff_(streamoff offset, ios_base::seekdir from, ios_base::openmode which) noexcept;
    streampos seekpos_(streampos position, ios_base::openmode which);
    int underflow_() noexcept;
    int pbackfail_(int c) noexcept;
    int overflow_(int c);
    void grow_();

    char initial_array_[16]{};
    allocator* allocator_;  ///< Owns the storage unless that is the initial array; null when the buffer can't grow.
    bool frozen_ : 1 = false;
    bool constant_ : 1 = false;
};

/// An output stream with a character-array buffer of its own.
class ostrstream : public basic_ostream<char> {
public:
    explicit ostrstream(allocator& memory);
    ~ostrstream() override;

    strstreambuf* rdbuf() noexcept { return &array_buffer_; }
    const strstreambuf* rdbuf() const noexcept { return &array_buffer_; }

protected:
    /// Writes into the caller's array and goes bad when that is full.
    ostrstream(char* array, std::size_t size);

private:
    strstreambuf array_buffer_;
};

/// An input and output stream with a character-array buffer of its own.
class strstream : public basic_iostream<char> {
public:
    explicit strstream(allocator& memory);
    ~strstream() override;

    strstreambuf* rdbuf() noexcept { return &array_buffer_; }
    const strstreambuf* rdbuf() const noexcept { return &array_buffer_; }

private:
    strstreambuf array_buffer_;
};

}  // namespace zemtc
