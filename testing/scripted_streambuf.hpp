// Stream buffers and checks for the tests of the streams.
#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <utility>

#include "zemt/stdexcept.hpp"
#include "zemt/streambuf.hpp"

namespace testing {

/// Collects what is written, character by character, and refuses what goes beyond `capacity`.
template <class Char>
class BasicSink : public zemtc::basic_streambuf<Char> {
public:
    using Traits = zemtc::char_traits<Char>;

    std::basic_string<Char> text;
    std::size_t capacity = std::basic_string<Char>::npos;
    int syncs = 0;
    int syncResult = 0;
    std::function<void()> beforeWrite;

protected:
    typename Traits::int_type overflow(typename Traits::int_type c) override {
        if (beforeWrite) {
            beforeWrite();
        }
        if (text.size() == capacity) {
            return Traits::eof();
        }
        text.push_back(Traits::to_char_type(c));
        return 0;
    }

    int sync() override {
        ++syncs;
        return syncResult;
    }
};

/// Delivers a text in get areas of `chunk` characters; with a `chunk` of 0 it has no get area at all.
template <class Char>
class BasicSource : public zemtc::basic_streambuf<Char> {
public:
    using Traits = zemtc::char_traits<Char>;

    explicit BasicSource(std::basic_string<Char> text, std::size_t chunk = 1000)
        : text_(std::move(text)), chunk_(chunk) {}

    /// What has not been read.
    std::basic_string<Char> rest() const {
        return text_.substr(delivered_ - static_cast<std::size_t>(this->egptr() - this->gptr()));
    }

    std::function<void()> atEnd;

protected:
    typename Traits::int_type underflow() override {
        if (delivered_ == text_.size()) {
            if (atEnd) {
                atEnd();
            }
            return Traits::eof();
        }
        Char* const first = text_.data() + delivered_;
        const std::size_t count = std::min(chunk_, text_.size() - delivered_);
        this->setg(first, first, first + count);
        delivered_ += count;
        return Traits::to_int_type(*first);
    }

    typename Traits::int_type uflow() override {
        if (chunk_ != 0) {
            return zemtc::basic_streambuf<Char>::uflow();
        }
        const auto c = underflow();
        delivered_ += c != Traits::eof() ? 1 : 0;
        return c;
    }

private:
    std::basic_string<Char> text_;
    std::size_t chunk_;
    std::size_t delivered_ = 0;
};

using Sink = BasicSink<char>;
using Source = BasicSource<char>;

/// "file:line text" of the stream failure that `work` throws; empty when it throws none.
template <class Work>
std::string streamFailureOf(Work work) {
    try {
        work();
    } catch (const zemtc::ios_base::failure& failure) {
        return std::string(failure.file()) + ':' + std::to_string(failure.line()) + ' ' + failure.what();
    }
    return {};
}

/// What `streamFailureOf` returns when a state meets the exception mask.
inline constexpr const char* stateFailure = "zemt/ios:212 basic_ios::clear";

}  // namespace testing
