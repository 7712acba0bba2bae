// Bytes that the application gives as a text of hexadecimal digits.
#pragma once

#include <cstddef>

#include "Interfaces/Corvane/Conversion/HostText.hpp"

namespace Corvane::Conversion {

/// One run of digits in either case, with ASCII white space around it. An odd number of digits gets a zero in front;
/// none at all is the empty value.
class HexadecimalText {
public:
    /// Checks the text, which must outlive the object.
    explicit HexadecimalText(const HostText& text) noexcept;

    bool isValid() const noexcept { return m_valid; }
    /// The text after its leading white space.
    const HostText& trimmed() const noexcept { return m_trimmed; }

    // For a valid text.
    std::size_t byteCount() const noexcept { return (m_digitCount + 1) / 2; }
    void writeTo(unsigned char* target) const noexcept;

private:
    HostText m_trimmed;
    std::size_t m_digitCount = 0;
    bool m_valid = false;
};

}  // namespace Corvane::Conversion
