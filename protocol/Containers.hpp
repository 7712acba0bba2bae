// Holders that keep the values of an enumeration in the width that they have on the wire.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

namespace Communication::Protocol {

/// One value of an enumeration of `Count` values, stored as a `Storage`. It converts to and from the enumeration, and
/// so compares and prints like it. A value that came from the peer may lie outside the enumeration, so
/// nothing is checked against `Count`: it only records how many values the protocol defines.
template <class Enum, int Count, class Storage = unsigned char>
class EnumContainer {
public:
    constexpr EnumContainer() noexcept = default;
    constexpr EnumContainer(Enum value) noexcept : m_value(static_cast<Storage>(value)) {}

    constexpr operator Enum() const noexcept { return static_cast<Enum>(m_value); }
    constexpr Storage number() const noexcept { return m_value; }

private:
    Storage m_value = 0;
};

/// A set of the first `Count` members of an enumeration in one byte: member m is the bit of value 1 << m.
template <class Enum, int Count = 7>
class SmallSetContainer {
    static_assert(Count <= 8);

public:
    constexpr SmallSetContainer() noexcept = default;
    constexpr explicit SmallSetContainer(std::uint8_t bits) noexcept : m_bits(bits) {}
    constexpr SmallSetContainer(std::initializer_list<Enum> members) noexcept {
        for (const Enum member : members) {
            add(member);
        }
    }

    constexpr bool contains(Enum member) const noexcept { return (m_bits & bitOf(member)) != 0; }
    constexpr bool empty() const noexcept { return m_bits == 0; }
    constexpr std::uint8_t bits() const noexcept { return m_bits; }

    constexpr void add(Enum member) noexcept { m_bits |= bitOf(member); }
    constexpr void remove(Enum member) noexcept { m_bits &= ~bitOf(member); }

    constexpr bool operator==(const SmallSetContainer&) const noexcept = default;

private:
    static constexpr unsigned bitOf(Enum member) noexcept { return 1U << static_cast<unsigned>(member); }

    std::uint8_t m_bits = 0;
};

/// A set of `Count` members: member n is bit n mod 8, least significant first, of byte n div 8.
template <class Enum, int Count>
class SetContainer {
public:
    static constexpr std::size_t SIZE = (Count + 7) / 8;

    constexpr SetContainer() noexcept = default;
    constexpr SetContainer(std::initializer_list<Enum> members) noexcept {
        for (const Enum member : members) {
            add(member);
        }
    }

    constexpr bool contains(Enum member) const noexcept { return (m_bytes[byteOf(member)] & bitOf(member)) != 0; }
    constexpr void add(Enum member) noexcept { m_bytes[byteOf(member)] |= bitOf(member); }
    constexpr void clear() noexcept { m_bytes = {}; }

    /// The `SIZE` bytes as they travel.
    constexpr const unsigned char* data() const noexcept { return m_bytes.data(); }
    constexpr unsigned char* data() noexcept { return m_bytes.data(); }

    constexpr bool operator==(const SetContainer&) const noexcept = default;

private:
    static constexpr std::size_t byteOf(Enum member) noexcept { return static_cast<std::size_t>(member) / 8; }
    static constexpr unsigned bitOf(Enum member) noexcept { return 1U << static_cast<unsigned>(member) % 8; }

    std::array<unsigned char, SIZE> m_bytes{};
};

}  // namespace Communication::Protocol
