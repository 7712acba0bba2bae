// The facets of the classic locale that convert between a stream's characters and bytes. They are immutable.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cwchar>
#include <type_traits>

#include "zemt/locale.hpp"

namespace zemtc {

struct codecvt_base {
    enum result { ok = 0, partial = 1, error = 2, noconv = 3 };
};

/// From `char` nothing is converted: the result is `noconv` and the next positions are the starts.
/// From `wchar_t` a character becomes its low 8 bits and a byte the character of the same value; the result is `ok`,
/// also when the target filled up first.
template <class Internal, class External, class State>
class codecvt : public locale::facet, public codecvt_base {
    static constexpr bool is_narrow = std::is_same_v<Internal, char>;
    static_assert(is_narrow || std::is_same_v<Internal, wchar_t>);
    static_assert(std::is_same_v<External, char> && std::is_same_v<State, std::mbstate_t>);

public:
    using intern_type = Internal;
    using extern_type = External;
    using state_type = State;

    static inline constinit locale::id id{is_narrow ? 2 : 7};

    explicit codecvt(std::size_t /*references*/ = 0) noexcept {}

    result out(State& state, const Internal* from, const Internal* fromEnd, const Internal*& fromNext, char* to,
               char* toEnd, char*& toNext) const {
        return do_out(state, from, fromEnd, fromNext, to, toEnd, toNext);
    }
    result in(State& state, const char* from, const char* fromEnd, const char*& fromNext, Internal* to, Internal* toEnd,
              Internal*& toNext) const {
        return do_in(state, from, fromEnd, fromNext, to, toEnd, toNext);
    }
    /// Writes the bytes that return `state` to the initial one.
    result unshift(State& state, char* to, char* toEnd, char*& toNext) const {
        return do_unshift(state, to, toEnd, toNext);
    }
    /// Bytes to a character: 0 when that varies, -1 when it depends on the state.
    int encoding() const noexcept { return do_encoding(); }
    bool always_noconv() const noexcept { return do_always_noconv(); }
    /// How many of the bytes make up at most `maximum` characters.
    int length(State& state, const char* from, const char* fromEnd, std::size_t maximum) const {
        return do_length(state, from, fromEnd, maximum);
    }
    /// The most bytes that one character takes.
    int max_length() const noexcept { return do_max_length(); }

protected:
    virtual result do_out(State& /*state*/, const Internal* from, const Internal* fromEnd, const Internal*& fromNext,
                          char* to, char* toEnd, char*& toNext) const {
        return convert(from, fromEnd, fromNext, to, toEnd, toNext);
    }
    virtual result do_in(State& /*state*/, const char* from, const char* fromEnd, const char*& fromNext, Internal* to,
                         Internal* toEnd, Internal*& toNext) const {
        return convert(from, fromEnd, fromNext, to, toEnd, toNext);
    }
    virtual result do_unshift(State& /*state*/, char* to, char* /*toEnd*/, char*& toNext) const {
        toNext = to;
        return noconv;
    }
    virtual int do_encoding() const noexcept { return 1; }
    virtual bool do_always_noconv() const noexcept { return true; }
    virtual int do_length(State& /*state*/, const char* from, const char* fromEnd, std::size_t maximum) const {
        return static_cast<int>(std::min(maximum, static_cast<std::size_t>(fromEnd - from)));
    }
    virtual int do_max_length() const noexcept { return 1; }

private:
    template <class From, class To>
    static result convert(const From* from, const From* fromEnd, const From*& fromNext, To* to, To* toEnd,
                          To*& toNext) {
        fromNext = from + (is_narrow ? 0 : std::min(fromEnd - from, toEnd - to));
        toNext = std::transform(from, fromNext, to, [](From c) { return static_cast<To>(c & 0xFF); });
        return is_narrow ? noconv : ok;
    }
};

}  // namespace zemtc
