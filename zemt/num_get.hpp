#pragma once

#include <type_traits>

#include "zemt/ios_base.hpp"
#include "zemt/locale.hpp"
#include "zemt/streambuf_iterator.hpp"

namespace zemtc {

template <class Char, class InputIterator>
class num_get_base : public locale::facet {};

/// Parses numbers for input streams of `char` and `wchar_t`; immutable, shared by all threads.
///
/// Of the stream only `basefield` and `boolalpha` count; the punctuation comes from the global locale at every call.
/// No white space is skipped. The character that ends a number stays unread; what was read before a failure is gone.
template <class Char, class InputIterator>
class num_get : public num_get_base<Char, InputIterator> {
public:
    using char_type = Char;
    using iter_type = InputIterator;
    using iostate = ios_base::iostate;

    static inline constinit locale::id id{std::is_same_v<Char, char> ? 4 : 9};

    /// `temporaries` serves the texts that outgrow a string's inline buffer.
    explicit num_get(allocator& temporaries) noexcept : allocator_(&temporaries) {}

    /// Reads a value of one of the types of `do_get` and returns where it stopped. `state` becomes `goodbit` or
    /// `failbit`, with `eofbit` when the input is at its end.
    ///
    /// A failure leaves `value` alone, with two exceptions for the integer types: a number out of range stores the
    /// type's nearest limit (unsigned: the largest value), and one with misplaced separators is stored as read.
    template <class Value>
    iter_type get(iter_type in, iter_type end, ios_base& stream, iostate& state, Value& value) const {
        return do_get(in, end, stream, state, value);
    }

protected:
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, bool& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, long& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, unsigned short& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, unsigned int& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, unsigned long& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, float& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, double& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, void*& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, long double& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, long long& value) const;
    virtual iter_type do_get(iter_type in, iter_type end, ios_base&, iostate&, unsigned long long& value) const;

private:
    allocator* allocator_;
};

extern template class num_get<char>;
extern template class num_get<wchar_t>;

namespace impl {

template <class Char>
locale::id& getFacetId(const num_get<Char>* /*facet*/) noexcept {
    return num_get<Char>::id;
}

}  // namespace impl
}  // namespace zemtc
