// Strings and concatenations on their way into a stream.

#include <cstdint>

#include "zemt/impl/write_integer.hpp"
#include "zemt/ostream.hpp"
#include "zemt/string.hpp"
#include "zemt/unicode.hpp"

namespace zemtc {

namespace {

void write_lone_surrogate(ostream& stream, std::uint32_t unit) {
    const auto digit = [unit](int shift) { return impl::hexCharTable(true)[(unit >> shift) & 0xF]; };
    stream << '@' << digit(12) << digit(8) << ' ' << digit(4) << digit(0) << '@';
}

void write_utf8(ostream& stream, std::uint32_t value) {
    if (value > UC::impl::last_code_point) {
        value = UC::impl::replacement_character;
    }
    std::uint8_t bytes[6];
    const unsigned length = UC::impl::utf8Length(value);
    UC::impl::encodeUtf8(value, length, bytes);
    stream.write(reinterpret_cast<const char*>(bytes), length);
}

/// Creates the allocator while the library is loaded.
[[maybe_unused]] const allocator& concatenation_allocator = impl::StringAddAllocator::get_allocator();

}  // namespace

allocator& impl::StringAddAllocator::get_allocator() {
    // The reference is never given back, since static destructors may still write concatenations.
    static allocator* const instance =
        allocator::global_allocator().createSubAllocator("zemt::impl::StringAdd", 0).detach();
    return *instance;
}

ostream& operator<<(ostream& stream, const string_base<char>& text) {
    return stream.write(text.data(), static_cast<streamsize>(text.size()));
}

ostream& operator<<(ostream& stream, const string_base<wchar_t>& text) {
    const auto unit_at = [&text](std::size_t pos) -> std::uint32_t {
        return char_traits<wchar_t>::to_int_type(text.data()[pos]);
    };
    for (std::size_t pos = 0; pos < text.size(); ++pos) {
        const std::uint32_t unit = unit_at(pos);
        if (!UC::impl::isHighSurrogate(unit)) {
            write_utf8(stream, unit);
        } else if (sizeof(wchar_t) == 2 && UC::impl::isLowSurrogate(unit_at(pos + 1))) {
            write_utf8(stream, UC::impl::joinSurrogates(unit, unit_at(++pos)));
        } else {
            write_lone_surrogate(stream, unit);
        }
    }
    return stream;
}

ostream& operator<<(ostream& stream, const impl::StringAdd<char>& parts) {
    return stream << string(parts, impl::StringAddAllocator::get_allocator());
}

ostream& operator<<(ostream& stream, const impl::StringAdd<wchar_t>& parts) {
    return stream << wstring(parts, impl::StringAddAllocator::get_allocator());
}

}  // namespace zemtc
