#include "Interfaces/Corvane/Conversion/Input/HexadecimalText.hpp"

#include <array>
#include <cstring>

#include "Interfaces/Corvane/Conversion/HostUnits.hpp"

namespace Corvane::Conversion {
namespace {

/// Loops over this many units, without a branch, become vector instructions.
constexpr std::size_t BLOCK = 32;

constexpr bool isWhiteSpace(std::uint32_t code) noexcept {
    return code == ' ' || (code >= '\t' && code <= '\r');
}

/// Returns 0 for a digit and 1 for any other unit.
template <class Unit>
typename Unit::word mismatchAt(const unsigned char* text, std::size_t index) noexcept {
    using Word = typename Unit::word;
    const auto code = static_cast<Word>(Unit::load(text + index * Unit::size));
    const bool isNoDecimalDigit = static_cast<Word>(code - '0') > 9;
    const bool isNoLetter = static_cast<Word>((code | 0x20U) - 'a') > 5;
    return static_cast<Word>(static_cast<Word>(isNoDecimalDigit) & static_cast<Word>(isNoLetter));
}

template <class Unit>
bool areDigits(const unsigned char* text, std::size_t count) noexcept {
    typename Unit::word mismatch = 0;
    for (; count >= BLOCK && mismatch == 0; count -= BLOCK, text += BLOCK * Unit::size) {
        for (std::size_t i = 0; i < BLOCK; ++i) {
            mismatch |= mismatchAt<Unit>(text, i);
        }
    }
    for (std::size_t i = 0; i < count && mismatch == 0; ++i) {
        mismatch = mismatchAt<Unit>(text, i);
    }
    return mismatch == 0;
}

/// The letters have bit 6 set, and 1 to 6 in their low bits.
template <class Unit>
std::uint8_t digitAt(const unsigned char* text, std::size_t index) noexcept {
    const auto code = static_cast<std::uint8_t>(Unit::load(text + index * Unit::size));
    return static_cast<std::uint8_t>((code & 0x0FU) + ((code & 0x40U) != 0 ? 9 : 0));
}

template <class Unit>
std::uint8_t byteAt(const unsigned char* text, std::size_t index) noexcept {
    return static_cast<std::uint8_t>(digitAt<Unit>(text, 2 * index) << 4U | digitAt<Unit>(text, 2 * index + 1));
}

template <class Unit>
void decode(const unsigned char* text, std::size_t digitCount, unsigned char* target) noexcept {
    if (digitCount % 2 != 0) {
        *target++ = digitAt<Unit>(text, 0);
        text += Unit::size;
    }
    std::size_t count = digitCount / 2;
    for (; count >= BLOCK; count -= BLOCK, text += 2 * BLOCK * Unit::size, target += BLOCK) {
        std::array<std::uint8_t, BLOCK> bytes;
        for (std::size_t i = 0; i < BLOCK; ++i) {
            bytes[i] = byteAt<Unit>(text, i);
        }
        std::memcpy(target, bytes.data(), BLOCK);
    }
    for (std::size_t i = 0; i < count; ++i) {
        target[i] = byteAt<Unit>(text, i);
    }
}

}  // namespace

HexadecimalText::HexadecimalText(const HostText& text) noexcept : m_trimmed(text) {
    withUnitOf(text.encoding, [this]<class Unit>(Unit) {
        while (m_trimmed.length >= Unit::size && isWhiteSpace(Unit::load(m_trimmed.data))) {
            m_trimmed.data += Unit::size;
            m_trimmed.length -= Unit::size;
        }
        m_digitCount = m_trimmed.length / Unit::size;
        while (m_digitCount != 0 && isWhiteSpace(Unit::load(m_trimmed.data + (m_digitCount - 1) * Unit::size))) {
            --m_digitCount;
        }
        m_valid = areDigits<Unit>(m_trimmed.data, m_digitCount);
    });
}

void HexadecimalText::writeTo(unsigned char* target) const noexcept {
    withUnitOf(m_trimmed.encoding, [&]<class Unit>(Unit) { decode<Unit>(m_trimmed.data, m_digitCount, target); });
}

}  // namespace Corvane::Conversion
