#pragma once

#include "zemt/allocator.hpp"
#include "zemt/message_argument.hpp"
#include "zemt/strstream.hpp"

namespace zemtc {

/// A message argument whose value is written like a stream:
///
///     msgarg_stream peer("peer");
///     peer << host << ':' << port;
///     error << peer;
class msgarg_stream : public ostrstream {
public:
    /// Grows through the emergency allocator.
    explicit msgarg_stream(const char* name) : ostrstream(get_emergency_allocator()), name_(name) {}

    /// Writes into `buffer` and cannot grow. A size of 0 is the length of the text in it, a negative one 32,767.
    msgarg_stream(const char* name, char* buffer, int size) : ostrstream(buffer, size), name_(name) {}

    const char* name() const noexcept { return name_; }

private:
    const char* name_;
};

/// Adds what was written so far; nothing when there is no memory to copy it.
void add_to_exception(exception& error, const msgarg_stream& argument) noexcept;

}  // namespace zemtc
