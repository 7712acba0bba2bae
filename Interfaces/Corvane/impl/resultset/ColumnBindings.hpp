// The application's arrays that the columns of a result are fetched into.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "Interfaces/Corvane/Conversion/Parameter.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

/// The bindings by column, and the distances from one row of a row set to the next.
class ColumnBindings {
public:
    explicit ColumnBindings(zemtc::allocator& allocator) noexcept : m_columns(allocator) {}

    /// Entry i is that of column i + 1, and may be unbound.
    std::span<const Parameter> columns() const noexcept { return {m_columns.data(), m_columns.size()}; }
    /// The row size for `Parameter::data`: 0 for an array for each column.
    long long getBindingType() const noexcept { return static_cast<long long>(m_bindingType); }
    /// The row size for `Parameter::indicator`.
    long long getIndicatorDistance() const noexcept { return static_cast<long long>(m_indicatorDistance); }

    /// `column` counts from 1. Room is made for `expectedColumns` at once. Throws `zemtc::bad_alloc`, and has changed
    /// nothing then.
    void bind(std::uint32_t column, const Parameter& binding, std::size_t expectedColumns) {
        if (column > m_columns.size()) {
            m_columns.reserve(expectedColumns);
            m_columns.resize(column);
        }
        m_columns[column - 1] = binding;
    }
    /// The distances stay.
    void clear() noexcept { m_columns.clear(); }

    void setBindingType(std::size_t rowSize) noexcept {
        m_bindingType = rowSize;
        setIndicatorDistance(rowSize);
    }
    void setIndicatorDistance(std::size_t distance) noexcept {
        m_indicatorDistance = std::max(distance, sizeof(long long));
    }

    /// Throws `zemtc::bad_alloc`, and has changed nothing then.
    void copyFrom(const ColumnBindings& other) {
        m_columns.reserve(other.m_columns.size());
        m_columns.assign(other.m_columns.begin(), other.m_columns.end());
        m_bindingType = other.m_bindingType;
        m_indicatorDistance = other.m_indicatorDistance;
    }

private:
    zemtc::vector<Parameter> m_columns;
    std::size_t m_bindingType = 0;
    std::size_t m_indicatorDistance = sizeof(long long);
};

}  // namespace Corvane
