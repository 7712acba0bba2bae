#include "Interfaces/Corvane/Conversion/Values/Magnitude.hpp"

#include <bit>

#include "zemt/impl/write_integer.hpp"

namespace Corvane::Conversion {
namespace {

constexpr std::uint64_t highWord(Magnitude magnitude) noexcept {
    return static_cast<std::uint64_t>(magnitude >> 64U);
}

}  // namespace

int digitCount(Magnitude magnitude) noexcept {
    const std::uint64_t high = highWord(magnitude);
    const int bits =
        high != 0 ? 128 - std::countl_zero(high) : 64 - std::countl_zero(static_cast<std::uint64_t>(magnitude));
    const int guess = bits * 1233 / 4096;  // log10(2), closely enough for 128 bits
    return guess + (magnitude >= POWERS_OF_TEN[static_cast<std::size_t>(guess)] ? 1 : 0);
}

DigitText::DigitText(Magnitude magnitude) noexcept {
    // A 128-bit division is slow: one for every 19 digits, which are then written from a 64-bit word.
    constexpr std::size_t WORD_DIGITS = 19;
    constexpr Magnitude WORD_LIMIT = POWERS_OF_TEN[WORD_DIGITS];
    m_text.fill('0');
    char* end = m_text.data() + m_text.size();
    for (; highWord(magnitude) != 0; end -= WORD_DIGITS) {
        const Magnitude rest = magnitude / WORD_LIMIT;
        zemtc::impl::writeDecimalBackward(end, static_cast<std::uint64_t>(magnitude - rest * WORD_LIMIT));
        magnitude = rest;
    }
    m_start = static_cast<std::size_t>(zemtc::impl::writeDecimalBackward(end, static_cast<std::uint64_t>(magnitude)) -
                                       m_text.data());
}

}  // namespace Corvane::Conversion
