// Tables that give numbers their printed names.
#pragma once

#include <cstddef>

namespace Communication::Protocol {

template <class Enum>
struct NamedValue {
    Enum value;
    const char* name;
};

/// The name of `value` in `table`, or `otherwise`.
template <class Enum, std::size_t Rows>
constexpr const char* findName(const NamedValue<Enum> (&table)[Rows], Enum value,
                               const char* otherwise = nullptr) noexcept {
    for (const NamedValue<Enum>& row : table) {
        if (row.value == value) {
            return row.name;
        }
    }
    return otherwise;
}

}  // namespace Communication::Protocol
