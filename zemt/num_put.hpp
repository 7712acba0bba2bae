#pragma once

#include <type_traits>

#include "zemt/ios_base.hpp"
#include "zemt/locale.hpp"
#include "zemt/streambuf_iterator.hpp"

namespace zemtc {

template <class Char, class OutputIterator>
class num_put_base : public locale::facet {};

/// Formats numbers for output streams of `char` and `wchar_t`; immutable, shared by all threads.
///
/// Flags, precision and width come from the stream, whose width is reset to 0. The punctuation comes from the global
/// locale at every call; if that lacks a facet, the error of `locale::useFacet_` is raised before anything is written.
/// The returned iterator tells whether the buffer refused a character.
template <class Char, class OutputIterator>
class num_put : public num_put_base<Char, OutputIterator> {
public:
    using char_type = Char;
    using iter_type = OutputIterator;

    static inline constinit locale::id id{std::is_same_v<Char, char> ? 5 : 10};

    /// `temporaries` serves the texts that outgrow a string's inline buffer.
    explicit num_put(allocator& temporaries) noexcept : allocator_(&temporaries) {}

    iter_type put(iter_type out, ios_base& stream, Char fill, bool value) const {
        return do_put(out, stream, fill, value);
    }
    iter_type put(iter_type out, ios_base& stream, Char fill, long value) const {
        return do_put(out, stream, fill, value);
    }
    iter_type put(iter_type out, ios_base& stream, Char fill, unsigned long value) const {
        return do_put(out, stream, fill, value);
    }
    iter_type put(iter_type out, ios_base& stream, Char fill, long long value) const {
        return do_put(out, stream, fill, value);
    }
    iter_type put(iter_type out, ios_base& stream, Char fill, unsigned long long value) const {
        return do_put(out, stream, fill, value);
    }
    /// Always "0x" and 16 hexadecimal digits; of the format only `uppercase` counts.
    iter_type put(iter_type out, ios_base& stream, Char fill, const void* value) const {
        return do_put(out, stream, fill, value);
    }
    /// Rounds in fixed notation, but cuts the digits in the others: 2.0 / 3 is "0.666666".
    iter_type put(iter_type out, ios_base& stream, Char fill, double value) const {
        return do_put(out, stream, fill, value);
    }
    iter_type put(iter_type out, ios_base& stream, Char fill, long double value) const {
        return do_put(out, stream, fill, value);
    }

protected:
    virtual iter_type do_put(iter_type out, ios_base& stream, Char fill, bool value) const;
    virtual iter_type do_put(iter_type out, ios_base& stream, Char fill, long value) const;
    virtual iter_type do_put(iter_type out, ios_base& stream, Char fill, unsigned long value) const;
    virtual iter_type do_put(iter_type out, ios_base& stream, Char fill, long long value) const;
    virtual iter_type do_put(iter_type out, ios_base& stream, Char fill, unsigned long long value) const;
    virtual iter_type do_put(iter_type out, ios_base& stream, Char fill, const void* value) const;
    virtual iter_type do_put(iter_type out, ios_base& stream, Char fill, double value) const;
    virtual iter_type do_put(iter_type out, ios_base& stream, Char fill, long double value) const;

private:
    allocator* allocator_;
};

extern template class num_put<char>;
extern template class num_put<wchar_t>;

namespace impl {

template <class Char>
locale::id& getFacetId(const num_put<Char>* /*facet*/) noexcept {
    return num_put<Char>::id;
}

}  // namespace impl
}  // namespace zemtc
