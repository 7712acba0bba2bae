// The three date and time structures of the application as text, for character columns and for the trace.
#pragma once

#include <array>
#include <string_view>

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"

namespace Corvane::Conversion {

/// "2024-03-05", "07:05:09" or "2024-03-05 07:05:09.000001500". No field is checked.
class DateTimeText {
public:
    /// How a field above 32767 is shown.
    enum class Fields { Unsigned, Signed };

    /// For a value of the kind `DateTime`.
    DateTimeText(const BoundValue& value, Fields fields);

    std::string_view view() const noexcept { return {m_text.data(), m_length}; }
    const char* c_str() const noexcept { return m_text.data(); }

private:
    std::array<char, 64> m_text{};
    std::size_t m_length = 0;
};

}  // namespace Corvane::Conversion
