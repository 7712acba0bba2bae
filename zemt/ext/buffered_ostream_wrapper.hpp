// Lets code that formats with the library's streams print onto a stream of the standard library.
#pragma once

#include <string_view>

#include "zemt/exception.hpp"
#include "zemt/impl/cancellation.hpp"
#include "zemt/ostream.hpp"

namespace zemtc {

/// A `Stream` whose characters reach a `HostStream` (`std::ostream`) in loads of 127, on `flush` and at destruction.
/// They arrive by formatted insertion, so the target's width and fill apply. The target is neither flushed nor asked
/// for its state. A zero character ends its load: what follows it there is not sent. No lock.
template <class HostStream, class Stream = basic_ostream<char>>
class buffered_ostream_wrapper : public Stream {
public:
    class buffer : public basic_streambuf<char> {
    public:
        explicit buffer(HostStream& target) noexcept : target_(&target) { reset_(); }

        // Nothing may leave a destructor, neither an exception of the target nor the thread's cancellation.
        ~buffer() override {
            const impl::DeferredCancellation deferred;
            try {
                forward_();
            } catch (const exception& error) {
                error.dump();
            } catch (...) {  // NOLINT(bugprone-empty-catch): the target's own state tells of it
            }
        }

    protected:
        int sync() override {
            forward_();
            return 0;
        }

        int overflow(int c) override {
            forward_();
            if (c == traits_type::eof() || c == 0) {
                return 0;
            }
            *target_ << traits_type::to_char_type(c);
            return c;
        }

    private:
        static constexpr int load_size = 127;

        void reset_() noexcept { setp_(array_, array_ + load_size); }

        // The area is emptied first, so that a target that throws never gets the same text again.
        void forward_() {
            *pptr() = '\0';
            reset_();
            *target_ << std::string_view(array_);
        }

        HostStream* target_;
        char array_[load_size + 1];
    };

    /// `target` must outlive the wrapper.
    explicit buffered_ostream_wrapper(HostStream& target) : host_buffer_(target) { this->init(&host_buffer_); }

private:
    buffer host_buffer_;
};

}  // namespace zemtc
