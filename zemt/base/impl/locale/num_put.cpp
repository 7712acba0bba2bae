#include "zemt/num_put.hpp"

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "zemt/base/impl/locale/locale_impl.hpp"
#include "zemt/ctype.hpp"
#include "zemt/impl/number_text.hpp"

namespace zemtc {
namespace {

using impl::isSet;
using fmtflags = ios_base::fmtflags;

template <class Char>
using Output = ostreambuf_iterator<Char>;

/// Room for the longest integer text with a separator between any two digits.
constexpr std::size_t grouped_integer_size = 64;

/// Writes `text`, which is of the output's character type or ASCII.
template <class Char, class Source>
void putText(Output<Char>& out, std::basic_string_view<Source> text) {
    if (Char* places = out.claim_(text.size())) {
        std::copy(text.begin(), text.end(), places);
        return;
    }
    for (const Source c : text) {
        out = static_cast<Char>(c);
    }
}

/// Writes `text` with as much `fill` as makes up `width`; `internal` puts the fill after the first `headSize`
/// characters.
template <class Char, class Source>
Output<Char> putPadded(Output<Char> out, std::basic_string_view<Source> text, std::size_t headSize, fmtflags flags,
                       streamsize width, Char fill) {
    const auto length = static_cast<streamsize>(text.size());
    if (width > length) {
        const fmtflags adjustment = flags & ios_base::adjustfield;
        if (adjustment != ios_base::internal) {
            headSize = adjustment == ios_base::left ? text.size() : 0;
        }
        putText(out, text.substr(0, headSize));
        text.remove_prefix(headSize);
        for (streamsize missing = width - length; missing > 0 && !out.failed(); --missing) {
            out = fill;
        }
    }
    putText(out, text);
    return out;
}

template <class Source>
std::size_t signSize(std::basic_string_view<Source> text) {
    return text.starts_with('+') || text.starts_with('-') ? 1 : 0;
}

/// The characters of the base prefix that `flags` ask for.
int prefixSize(fmtflags flags) {
    if (!isSet(flags, ios_base::showbase)) {
        return 0;
    }
    const fmtflags base = flags & ios_base::basefield;
    if (base == ios_base::hex) {
        return 2;
    }
    return base == ios_base::oct ? 1 : 0;
}

template <class Char, class Source>
Output<Char> putPaddedInteger(Output<Char> out, std::basic_string_view<Source> text, ios_base& stream, Char fill) {
    const fmtflags flags = stream.flags();
    return putPadded(out, text, prefixSize(flags) == 2 ? 2 : signSize(text), flags, stream.width(0), fill);
}

template <class Char>
Output<Char> putGroupedInteger(allocator& memory, Output<Char> out, std::string_view text, ios_base& stream, Char fill,
                               const numpunct<Char>& punctuation) {
    string grouping(memory);
    punctuation.grouping(grouping);
    Char grouped[grouped_integer_size];
    Char* end = std::copy(text.begin(), text.end(), grouped);
    if (!grouping.empty()) {
        end = grouped + impl::insertGrouping<Char>(grouped, end, grouping, punctuation.thousands_sep(), '+', '-',
                                                   prefixSize(stream.flags()));
    }
    return putPaddedInteger<Char, Char>(out, {grouped, end}, stream, fill);
}

/// Any integer under any format.
template <class Char, class Integer>
[[gnu::noinline]] Output<Char> putFormattedInteger(allocator& memory, Output<Char> out, ios_base& stream, Char fill,
                                                   Integer value) {
    if constexpr (std::is_same_v<Char, wchar_t>) {
        impl::useGlobalFacet<ctype<Char>>();  // only to require it
    }
    const auto& punctuation = impl::useGlobalFacet<numpunct<Char>>();
    char buffer[impl::stream_integer_size];
    char* const end = buffer + sizeof buffer;
    const std::string_view text(impl::writeIntegerBackward(end, stream.flags(), value), end);
    return impl::isClassic(punctuation) ? putPaddedInteger(out, text, stream, fill)
                                        : putGroupedInteger(memory, out, text, stream, fill, punctuation);
}

/// Writes the bare digits straight into the put area; false when that has no room.
template <class Integer>
bool putBareInteger(Output<char>& out, fmtflags flags, Integer value) {
    const fmtflags base = flags & ios_base::basefield;
    impl::FmtFlags format = base == ios_base::oct ? impl::fmt_oct : impl::fmt_dec;
    if (base == ios_base::hex) {
        format = isSet(flags, ios_base::uppercase) ? impl::fmt_hex | impl::fmt_uppercase : impl::fmt_hex;
    }
    const std::size_t length = impl::integerTextLength(value, format);
    char* const places = out.claim_(length);
    if (places != nullptr) {
        impl::write_integer_backward(value, places + length, format);
    }
    return places != nullptr;
}

template <class Char, class Integer>
[[gnu::flatten]] Output<Char> putInteger(allocator& memory, Output<Char> out, ios_base& stream, Char fill,
                                         Integer value) {
    if constexpr (std::is_same_v<Char, char>) {
        const bool isBare = stream.width() == 0 && !isSet(stream.flags(), ios_base::showbase | ios_base::showpos) &&
                            impl::hasClassicPunctuation<char>();
        if (isBare && putBareInteger(out, stream.flags(), value)) {
            return out;
        }
    }
    return putFormattedInteger(memory, out, stream, fill, value);
}

template <class Char>
Output<Char> doPutBool(allocator& memory, Output<Char> out, ios_base& stream, Char fill, bool value) {
    const auto& punctuation = impl::useGlobalFacet<numpunct<Char>>();
    basic_string<Char> name(memory);
    if (value) {
        punctuation.truename(name);
    } else {
        punctuation.falsename(name);
    }
    return putPadded(out, name.view(), 0, stream.flags(), stream.width(0), fill);
}

template <class Char, class Float>
Output<Char> putFloat(allocator& memory, Output<Char> out, ios_base& stream, Char fill, Float value) {
    const fmtflags flags = stream.flags();
    string plain(memory);
    const std::size_t integerEnd = impl::writeFloat(plain, flags, static_cast<int>(stream.precision()), value);
    const std::size_t headSize = signSize(plain.view());

    const auto& punctuation = impl::useGlobalFacet<numpunct<Char>>();
    if (impl::isClassic(punctuation)) {
        return putPadded(out, plain.view(), headSize, flags, stream.width(0), fill);
    }
    string grouping(memory);
    punctuation.grouping(grouping);
    basic_string<Char> text(plain.data(), plain.data() + plain.size(), memory);
    if (plain.c_str()[integerEnd] == '.') {
        text[integerEnd] = punctuation.decimal_point();
    }
    impl::insertGrouping<Char>(text, integerEnd, grouping, punctuation.thousands_sep(), '+', '-', 0);
    return putPadded(out, text.view(), headSize, flags, stream.width(0), fill);
}

}  // namespace

template <class Char, class Iterator>
Iterator num_put<Char, Iterator>::do_put(Iterator out, ios_base& stream, Char fill, bool value) const {
    if (isSet(stream.flags(), ios_base::boolalpha)) {
        return doPutBool(*allocator_, out, stream, fill, value);
    }
    return do_put(out, stream, fill, value ? 1L : 0L);
}

template <class Char, class Iterator>
Iterator num_put<Char, Iterator>::do_put(Iterator out, ios_base& stream, Char fill, long value) const {
    return putInteger(*allocator_, out, stream, fill, value);
}

template <class Char, class Iterator>
Iterator num_put<Char, Iterator>::do_put(Iterator out, ios_base& stream, Char fill, unsigned long value) const {
    return putInteger(*allocator_, out, stream, fill, value);
}

template <class Char, class Iterator>
Iterator num_put<Char, Iterator>::do_put(Iterator out, ios_base& stream, Char fill, long long value) const {
    return putInteger(*allocator_, out, stream, fill, value);
}

template <class Char, class Iterator>
Iterator num_put<Char, Iterator>::do_put(Iterator out, ios_base& stream, Char fill, unsigned long long value) const {
    return putInteger(*allocator_, out, stream, fill, value);
}

template <class Char, class Iterator>
Iterator num_put<Char, Iterator>::do_put(Iterator out, ios_base& stream, Char /*fill*/, const void* value) const {
    // An address has no punctuation, but requires the facets as every other number does.
    impl::useGlobalFacet<ctype<Char>>();
    impl::useGlobalFacet<numpunct<Char>>();

    constexpr int digitCount = 16;
    const bool upperCase = isSet(stream.flags(), ios_base::uppercase);
    char text[2 + digitCount] = {'0', impl::hexCharTable(upperCase)[16]};
    impl::write_integer(reinterpret_cast<std::uintptr_t>(value), text + 2,
                        upperCase ? impl::fmt_hex | impl::fmt_uppercase : impl::fmt_hex, digitCount);
    stream.width(0);
    putText(out, std::string_view(text, sizeof text));
    return out;
}

template <class Char, class Iterator>
Iterator num_put<Char, Iterator>::do_put(Iterator out, ios_base& stream, Char fill, double value) const {
    return putFloat(*allocator_, out, stream, fill, value);
}

template <class Char, class Iterator>
Iterator num_put<Char, Iterator>::do_put(Iterator out, ios_base& stream, Char fill, long double value) const {
    return putFloat(*allocator_, out, stream, fill, value);
}

template class num_put<char>;
template class num_put<wchar_t>;

}  // namespace zemtc
