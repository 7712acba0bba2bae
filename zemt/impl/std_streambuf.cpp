#include "zemt/std_streambuf.hpp"

#include <cstring>

#include "zemt/impl/console.hpp"
#include "zemt/import.hpp"

namespace zemtc {

std_streambuf::std_streambuf(StreamName name) noexcept
    : name_(name), mode_(name == StandardInput ? ios_base::in : ios_base::out), small_buffer_(name == StandardError) {
    sync_(0);
}

int std_streambuf::descriptor_() const noexcept {
    return name_ == StandardInput || name_ == StandardOutput ? name_ : StandardError;
}

void std_streambuf::sync_(streamsize count) noexcept {
    if (mode_ == ios_base::in) {
        setg_(buffer_, buffer_, buffer_ + count);
    } else {
        setp_(buffer_, buffer_ + (small_buffer_ ? small_buffer_size : buffer_size));
        pbump_(count);
    }
}

void std_streambuf::keep_from_(const char* first) noexcept {
    const streamsize count = pptr() - first;
    std::memmove(buffer_, first, static_cast<std::size_t>(count));
    sync_(count);
}

std::string_view std_streambuf::fetch_prefix_() {
    std::memset(prefix_, 0, sizeof prefix_);
    const char* const text = getStandardPrefix(prefix_, longest_prefix);
    if (text == nullptr) {
        return {};
    }
    // The hook may answer with a text of its own, which is not ours to change.
    const std::size_t length = ::strnlen(text, longest_prefix);
    std::memmove(prefix_, text, length);
    prefix_[length] = '\t';
    return {prefix_, length + 1};
}

bool std_streambuf::checkPrefix_() {
    if (prefix_pending_) {
        unwritten_prefix_ = fetch_prefix_();
        prefix_pending_ = false;
    }
    const char* const first = unwritten_prefix_.data();
    const streamsize written = impl::writeChars(descriptor_(), first, first + unwritten_prefix_.size());
    unwritten_prefix_.remove_prefix(static_cast<std::size_t>(written));
    return unwritten_prefix_.empty();
}

// Writes a line or part of one from the put area. A failure leaves the area with what is unwritten, so that the next
// flush neither loses nor repeats anything.
bool std_streambuf::write_piece_(const char* first, const char* last) {
    if (first != last && checkPrefix_()) {
        first += impl::writeChars(descriptor_(), first, last);
    }
    if (first != last) {
        keep_from_(first);
    }
    return first == last;
}

char* std_streambuf::out_lines_() {
    char* lineStart = pbase();
    for (char* next = pbase(); next != pptr();) {
        const char c = *next++;
        if (c == '\n') {
            if (!write_piece_(lineStart, next)) {
                return nullptr;
            }
            prefix_pending_ = true;
        }
        if (c == '\n' || c == '\0') {
            lineStart = next;
        }
    }
    return lineStart;
}

int std_streambuf::sync() {
    if (pptr() == pbase()) {
        return 0;
    }
    const char* const rest = out_lines_();
    if (rest == nullptr || !write_piece_(rest, pptr())) {
        return -1;
    }
    sync_(0);
    return 0;
}

int std_streambuf::overflow(int c) {
    if (mode_ != ios_base::out) {
        return traits_type::eof();
    }
    if (c == traits_type::eof()) {
        return 0;
    }
    if (pptr() == epptr()) {
        const char* rest = out_lines_();
        if (rest == pbase()) {  // One unfinished line fills the whole area.
            rest = write_piece_(pbase(), pptr()) ? pptr() : nullptr;
        }
        if (rest == nullptr) {
            return traits_type::eof();
        }
        keep_from_(rest);
    }
    *pptr() = traits_type::to_char_type(c);
    pbump_(1);
    return c;
}

int std_streambuf::underflow() {
    if (mode_ != ios_base::in) {
        return traits_type::eof();
    }
    if (gptr() < egptr()) {
        return traits_type::to_int_type(*gptr());
    }
    sync_(0);
    return underflow_impl(buffer_, buffer_size);
}

int std_streambuf::underflow_impl(char* /*buffer*/, streamsize /*size*/) {
    const streamsize count = impl::readChars(descriptor_(), buffer_, buffer_size);
    if (count == 0) {
        return traits_type::eof();
    }
    sync_(count);
    return traits_type::to_int_type(buffer_[0]);
}

streamsize std_streambuf::showmanyc() {
    return underflow() != traits_type::eof() ? egptr() - gptr() : -1;
}

}  // namespace zemtc
