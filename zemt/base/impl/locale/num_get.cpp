#include "zemt/num_get.hpp"

#include <array>
#include <cstdint>
#include <limits>
#include <string_view>

#include "zemt/base/impl/locale/locale_impl.hpp"
#include "zemt/ext/float_text.hpp"
#include "zemt/impl/write_integer.hpp"

namespace zemtc {
namespace impl {
namespace {

// Signs, prefixes, digits and exponent letters are the ASCII code points for both character types; the `ctype` facet
// is never asked.

template <class Char>
using Input = istreambuf_iterator<Char>;

constexpr unsigned no_digit = 0xFF;

constexpr auto digit_values = [] {
    std::array<std::uint8_t, 128> values{};
    values.fill(no_digit);
    for (std::uint8_t value = 0; value < 16; ++value) {
        values[hexCharTableLO()[value]] = value;
        values[hexCharTableHI()[value]] = value;
    }
    return values;
}();

/// The value of a hexadecimal digit, else `no_digit`.
template <class Char>
unsigned digitValTable(Char c) {
    const auto code = static_cast<std::make_unsigned_t<Char>>(c);
    return code < digit_values.size() ? digit_values[code] : no_digit;
}

constexpr const char* narrowAtoms() {
    return "+-0xX";
}

enum Atom { atom_plus, atom_minus, atom_zero, atom_lower_x, atom_upper_x };

/// Consumes the current character if it is `wanted`.
template <class Char>
bool accept(Input<Char>& in, const Input<Char>& end, std::type_identity_t<Char> wanted) {
    if (in == end || *in != wanted) {
        return false;
    }
    ++in;
    return true;
}

template <class Char>
IosIostate finalState(bool valid, const Input<Char>& in, const Input<Char>& end) {
    return (valid ? ios_base::goodbit : ios_base::failbit) | (in == end ? ios_base::eofbit : ios_base::goodbit);
}

// ---- Integers

/// What is before the digits.
struct Prefix {
    unsigned base;
    bool minus;
    bool zero;  ///< a '0' was consumed that counts as a digit
};

template <class Char>
Prefix getBaseOrZero(Input<Char>& in, const Input<Char>& end, IosFmtflags flags) {
    const auto acceptAtom = [&](Atom atom) { return accept(in, end, narrowAtoms()[atom]); };
    const bool minus = acceptAtom(atom_minus);
    if (!minus) {
        acceptAtom(atom_plus);
    }
    const IosFmtflags field = flags & ios_base::basefield;
    if (field == ios_base::dec || field == ios_base::oct) {
        return {field == ios_base::dec ? 10U : 8U, minus, false};
    }
    if (!acceptAtom(atom_zero)) {
        return {field == ios_base::hex ? 16U : 10U, minus, false};
    }
    if (acceptAtom(atom_lower_x) || acceptAtom(atom_upper_x)) {
        return {16, minus, false};
    }
    return {field == ios_base::hex ? 16U : 8U, minus, true};
}

/// Folds digits into a magnitude. All types are read in 64 bits and tested against their range at the end.
class Magnitude {
public:
    explicit Magnitude(const Prefix& prefix) : base_(prefix.base), minus_(prefix.minus), anyDigit_(prefix.zero) {}

    /// False, and nothing happens, when `c` is no digit of the base.
    template <class Char>
    bool add(Char c) {
        const unsigned digit = digitValTable(c);
        if (digit >= base_) {
            return false;
        }
        constexpr std::uint64_t largest = std::numeric_limits<std::uint64_t>::max();
        // The first test spares almost every digit the division.
        if (value_ > largest / 16 && value_ > (largest - digit) / base_) [[unlikely]] {
            overflow_ = true;
        }
        value_ = value_ * base_ + digit;
        anyDigit_ = true;
        return true;
    }

    /// False without a digit (nothing is stored) and out of range (a limit is stored).
    template <class Integer>
    bool store(Integer& value) const {
        using limits = std::numeric_limits<Integer>;
        if (!anyDigit_) {
            return false;
        }
        const bool belowZero = minus_ && limits::is_signed;
        if (overflow_ || value_ > static_cast<std::uint64_t>(limits::max()) + (belowZero ? 1 : 0)) {
            value = belowZero ? limits::min() : limits::max();
            return false;
        }
        value = static_cast<Integer>(minus_ ? 0 - value_ : value_);
        return true;
    }

private:
    std::uint64_t value_ = 0;
    unsigned base_;
    bool minus_;
    bool anyDigit_;
    bool overflow_ = false;
};

/// Whether group sizes, from the leftmost on, agree with a grouping, which runs from the right. The leftmost group may
/// be short. No size has a special meaning here.
bool validGrouping(std::string_view sizes, std::string_view grouping) {
    if (sizes.empty() || grouping.empty()) {
        return true;
    }
    for (; sizes.size() > 1; sizes.remove_suffix(1)) {
        if (sizes.back() != grouping.front()) {
            return false;
        }
        grouping.remove_prefix(grouping.size() > 1 ? 1 : 0);
    }
    return static_cast<unsigned char>(sizes.front()) <= static_cast<unsigned char>(grouping.front());
}

/// The sizes of a number's digit groups, each modulo 256.
class GroupSizes {
public:
    void addDigit() { ++sizes_[std::min(separators_, max_separators)]; }
    void addSeparator() { ++separators_; }

    bool agreeWith(std::string_view grouping) const {
        return separators_ == 0 || (separators_ <= max_separators &&
                                    validGrouping({reinterpret_cast<const char*>(sizes_), separators_ + 1}, grouping));
    }

private:
    static constexpr std::size_t max_separators = 64;

    std::uint8_t sizes_[max_separators + 1] = {};
    std::size_t separators_ = 0;
};

/// Reads any integer, character by character.
template <class Char, class Integer>
[[gnu::noinline]] Input<Char> getInteger(allocator& memory, Input<Char> in, Input<Char> end, IosFmtflags flags,
                                         IosIostate& state, Integer& value) {
    Magnitude magnitude(getBaseOrZero(in, end, flags));
    GroupSizes groups;
    string grouping(memory);
    if (in != end) {
        const auto& punctuation = useGlobalFacet<numpunct<Char>>();
        punctuation.grouping(grouping);
        for (const Char separator = punctuation.thousands_sep(); in != end; ++in) {
            if (*in == separator && !grouping.empty()) {
                groups.addSeparator();
            } else if (magnitude.add(*in)) {
                groups.addDigit();
            } else {
                break;
            }
        }
    }
    const bool valid = magnitude.store(value) && groups.agreeWith(grouping.view());
    state = finalState(valid, in, end);
    return in;
}

/// Takes the usual number, a decimal one without separators that ends within the get area, straight from there.
template <class Char, class Integer>
[[gnu::flatten]] Input<Char> doGetInteger(allocator& memory, Input<Char> in, Input<Char> end, const ios_base& stream,
                                          IosIostate& state, Integer& value) {
    const std::basic_string_view<Char> text = in.buffered_();
    if (!text.empty() && end == Input<Char>() && (stream.flags() & ios_base::basefield) == ios_base::dec &&
        hasClassicPunctuation<Char>()) {
        Magnitude magnitude({.base = 10, .minus = text[0] == '-', .zero = false});
        for (std::size_t length = text[0] == '-' || text[0] == '+' ? 1 : 0; length != text.size(); ++length) {
            if (!magnitude.add(text[length])) {
                state = magnitude.store(value) ? ios_base::goodbit : ios_base::failbit;
                in.consume_(length);
                return in;
            }
        }
    }
    return getInteger(memory, in, end, stream.flags(), state, value);
}

// ---- Names of true and false

/// Reads up to the end of the first name that matches, or up to and including the character that rules both out.
template <class Char>
Input<Char> doGetAlphabool(allocator& memory, Input<Char> in, Input<Char> end, IosIostate& state, bool& value) {
    const auto& punctuation = useGlobalFacet<numpunct<Char>>();
    basic_string<Char> trueName(memory);
    basic_string<Char> falseName(memory);
    punctuation.truename(trueName);
    punctuation.falsename(falseName);

    std::size_t count = 0;
    bool mayBeTrue = true;
    bool mayBeFalse = true;
    const auto isTrue = [&] { return mayBeTrue && count >= trueName.size(); };
    const auto isFalse = [&] { return mayBeFalse && count >= falseName.size(); };
    while (in != end) {
        const Char c = *in;
        mayBeTrue = mayBeTrue && c == trueName.c_str()[count];
        mayBeFalse = mayBeFalse && c == falseName.c_str()[count];
        ++count;
        ++in;
        if ((!mayBeTrue && !mayBeFalse) || isTrue() || isFalse()) {
            break;
        }
    }
    const bool matched = isTrue() || isFalse();
    if (matched) {
        value = isTrue();
    }
    state = finalState(matched, in, end);
    return in;
}

// ---- Floating point

/// Appends `c` if it is a decimal digit.
template <class Char>
bool getFdigit(Char c, string& text) {
    if (digitValTable(c) >= 10) {
        return false;
    }
    text.push_back(static_cast<char>(c));
    return true;
}

/// The same, but a separator is accepted too, and dropped.
template <class Char>
bool getFdigitOrSep(Char c, Char separator, string& text) {
    return c == separator || getFdigit(c, text);
}

template <class Char>
void copySign(Input<Char>& in, const Input<Char>& end, string& text) {
    if (!accept(in, end, '+') && accept(in, end, '-')) {
        text.push_back('-');
    }
}

/// Whether there was at least one digit.
template <class Char>
bool copyDigits(Input<Char>& in, const Input<Char>& end, string& text) {
    const std::size_t before = text.size();
    while (in != end && getFdigit(*in, text)) {
        ++in;
    }
    return text.size() != before;
}

/// Collects a number as "[-]digits[.digits][e[-]digits]"; false when mantissa or exponent lack digits. Separators are
/// accepted anywhere in the integer part.
template <class Char>
bool readFloat(allocator& memory, string& text, Input<Char>& in, const Input<Char>& end,
               const numpunct<Char>& punctuation) {
    string grouping(memory);
    punctuation.grouping(grouping);
    const Char point = punctuation.decimal_point();
    const Char separator = punctuation.thousands_sep();

    copySign(in, end, text);
    const std::size_t signSize = text.size();
    if (grouping.empty()) {
        copyDigits(in, end, text);
    } else {
        while (in != end && getFdigitOrSep(*in, separator, text)) {
            ++in;
        }
    }
    bool hasMantissa = text.size() != signSize;
    if (accept(in, end, point)) {
        text.push_back('.');
        hasMantissa = copyDigits(in, end, text) || hasMantissa;
    }
    if (hasMantissa && (accept(in, end, 'e') || accept(in, end, 'E'))) {
        text.push_back('e');
        copySign(in, end, text);
        return copyDigits(in, end, text);
    }
    return hasMantissa;
}

template <class Char, class Float>
Input<Char> doGetFloat(allocator& memory, Input<Char> in, Input<Char> end, IosIostate& state, Float& value,
                       Float (*convert)(const char*) noexcept) {
    string text(memory);
    const bool valid = readFloat(memory, text, in, end, useGlobalFacet<numpunct<Char>>());
    if (valid) {
        value = convert(text.c_str());
    }
    state = finalState(valid, in, end);
    return in;
}

}  // namespace
}  // namespace impl

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& stream, iostate& state, bool& value) const {
    if ((stream.flags() & ios_base::boolalpha) != 0) {
        return impl::doGetAlphabool(*allocator_, in, end, state, value);
    }
    long number = 0;
    in = impl::doGetInteger(*allocator_, in, end, stream, state, number);
    if ((state & ios_base::failbit) == 0 && (number == 0 || number == 1)) {
        value = number == 1;
    } else {
        state |= ios_base::failbit;
    }
    return in;
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& stream, iostate& state, long& value) const {
    return impl::doGetInteger(*allocator_, in, end, stream, state, value);
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& stream, iostate& state, unsigned short& value) const {
    return impl::doGetInteger(*allocator_, in, end, stream, state, value);
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& stream, iostate& state, unsigned int& value) const {
    return impl::doGetInteger(*allocator_, in, end, stream, state, value);
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& stream, iostate& state, unsigned long& value) const {
    return impl::doGetInteger(*allocator_, in, end, stream, state, value);
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& /*stream*/, iostate& state, float& value) const {
    return impl::doGetFloat(*allocator_, in, end, state, value, zemtc::strtof);
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& /*stream*/, iostate& state, double& value) const {
    return impl::doGetFloat(*allocator_, in, end, state, value, zemtc::strtod);
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& stream, iostate& state, void*& value) const {
    std::uintptr_t address = 0;
    in = impl::doGetInteger(*allocator_, in, end, stream, state, address);
    if ((state & ios_base::failbit) == 0) {
        value = reinterpret_cast<void*>(address);
    }
    return in;
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& /*stream*/, iostate& state, long double& value) const {
    return impl::doGetFloat(*allocator_, in, end, state, value, zemtc::strtold);
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& stream, iostate& state, long long& value) const {
    return impl::doGetInteger(*allocator_, in, end, stream, state, value);
}

template <class Char, class It>
It num_get<Char, It>::do_get(It in, It end, ios_base& stream, iostate& state, unsigned long long& value) const {
    return impl::doGetInteger(*allocator_, in, end, stream, state, value);
}

template class num_get<char>;
template class num_get<wchar_t>;

}  // namespace zemtc
