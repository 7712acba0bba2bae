// Identifiers of 128 bits.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "zemt/iosfwd.hpp"

namespace zemtc {

/// In the text HHHHHHHH-HHHH-HHHH-LLLL-LLLLLLLLLLLL, the digits H are the high word and the digits L the low word.
class guid {
public:
    constexpr guid() noexcept = default;
    static constexpr guid from_words(std::uint64_t high, std::uint64_t low) noexcept {
        guid id;
        id.high_ = high;
        id.low_ = low;
        return id;
    }

    /// Reads the first 36 characters of `text`, digits in either case. Throws `invalid_guid_symbol` with the first
    /// misplaced character, dashes before digits; what a short text lacks counts as zero characters.
    explicit guid(const char* text);

    /// Becomes the identifier that is derived from `size` bytes by mixing them with CRC-32C.
    void guid_(const void* bytes, std::size_t size, std::true_type tag) noexcept;

    constexpr std::uint64_t high() const noexcept { return high_; }
    constexpr std::uint64_t low() const noexcept { return low_; }

    /// Writes the text form in upper case, whatever the stream's format, which stays as it is. When the 52 bits
    /// after the second group are milliseconds since 1970 within the calendar, they are shown as date and time:
    /// HHHHHHHH-HHHH-YYYYMMDD-hhmmss-LLLLLLLLLL. That form can't be read back.
    void print(ostream& stream) const;

    constexpr bool operator==(const guid&) const noexcept = default;

private:
    std::uint64_t low_ = 0;
    std::uint64_t high_ = 0;
};

inline ostream& operator<<(ostream& stream, const guid& id) {
    id.print(stream);
    return stream;
}

}  // namespace zemtc
