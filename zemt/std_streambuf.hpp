// The buffer under the console streams of "zemt/iostream.hpp"; their users need not include this.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "zemt/streambuf.hpp"

namespace zemtc {

/// Reads or writes one of the process's standard files, past the C library's buffers. Output goes line by line, each
/// line after the text of `getStandardPrefix` and a tab when a prefix hook is installed. A zero character discards
/// itself and what waits of its line. After a failed write only what is unwritten stays in the buffer. The destructor
/// doesn't flush. No lock.
class std_streambuf : public basic_streambuf<char> {
public:
    enum StreamName : std::int32_t { StandardInput = 0, StandardOutput = 1, StandardError = 2 };

    explicit std_streambuf(StreamName name) noexcept;

protected:
    int sync() override;
    /// Waits for input when the get area is empty.
    streamsize showmanyc() override;
    int underflow() override;
    int overflow(int c) override;
    /// Reads the next block into the get area. This class ignores both arguments.
    virtual int underflow_impl(char* buffer, streamsize size);

    /// Resets the area in use so that it holds the buffer's first `count` characters.
    void sync_(streamsize count) noexcept;
    /// Writes what is still due of the current line's prefix; false on failure.
    bool checkPrefix_();
    /// Writes the complete lines of the put area and returns the start of the rest; null on failure.
    char* out_lines_();

private:
    static constexpr streamsize buffer_size = 1024;
    static constexpr streamsize small_buffer_size = 2;
    static constexpr std::size_t longest_prefix = 127;

    std::string_view fetch_prefix_();
    bool write_piece_(const char* first, const char* last);
    void keep_from_(const char* first) noexcept;
    int descriptor_() const noexcept;

    StreamName name_;
    ios_base::openmode mode_;
    bool small_buffer_;
    bool prefix_pending_ = true;         ///< The hook has not been asked for the current line.
    std::string_view unwritten_prefix_;  ///< What a failed write has left of `prefix_`.
    char prefix_[longest_prefix + 1]{};
    char buffer_[buffer_size]{};
};

}  // namespace zemtc
