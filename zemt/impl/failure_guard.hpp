// How input and output operations turn exceptions from below into stream state. Only the streams' bodies need this.
#pragma once

#include "zemt/ios.hpp"

namespace zemtc::impl {

/// Sorts the exception that is being handled, and must be called from its handler. `zemtc::bad_alloc` and a thread's
/// cancellation make the stream bad and go on. Other exceptions of the library and of the standard hierarchy make it
/// bad and go on only when its mask holds `badbit`. Any other type goes on and leaves the state alone.
template <class Char, class Traits>
void handleStreamException(basic_ios<Char, Traits>& stream);

/// Runs `operation` and returns the state bits that it returns, or `goodbit` when its exception ended here. Inlined,
/// because handing over what the operation captures would cost as much as a short operation itself.
template <class Char, class Traits, class Operation>
[[gnu::always_inline]] inline ios_base::iostate tryGuarded(basic_ios<Char, Traits>& stream,
                                                           const Operation& operation) {
    try {
        return operation();
    } catch (...) {
        handleStreamException(stream);
        return ios_base::goodbit;
    }
}

/// Adds the bits to the state; none means no check against the mask either.
template <class Char, class Traits>
void addState(basic_ios<Char, Traits>& stream, ios_base::iostate bits) {
    if (bits != ios_base::goodbit) {
        stream.setstate(bits);
    }
}

/// Runs `operation` and adds the bits that it returns to the state. That happens outside the guard, which would
/// otherwise catch the stream's own failure.
template <class Char, class Traits, class Operation>
void runGuarded(basic_ios<Char, Traits>& stream, const Operation& operation) {
    addState(stream, tryGuarded(stream, operation));
}

}  // namespace zemtc::impl
