// The result of the last fetch for each row of the row set, which the application reads in place.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "include/Corvane.h"
#include "zemt/vector.hpp"

namespace Corvane {

/// Begins with one entry, which needs no allocation. New entries are CORVANE_NOT_OK.
class RowStatusArray {
public:
    explicit RowStatusArray(zemtc::allocator& allocator) noexcept : m_many(allocator) {}

    /// Their address changes only when their number grows, and with `reset`.
    std::span<std::int32_t> entries() noexcept {
        return m_many.empty() ? std::span(&m_single, 1) : std::span(m_many.data(), m_many.size());
    }

    /// Throws `zemtc::bad_alloc`, and has changed nothing then.
    void growTo(std::uint32_t rows) {
        if (rows > entries().size()) {
            const std::int32_t first = entries().front();
            m_many.resize(rows, CORVANE_NOT_OK);
            m_many.front() = first;
        }
    }
    /// `rows` is at least 1.
    void cutTo(std::uint32_t rows) {
        if (rows < m_many.size()) {
            m_many.resize(rows, CORVANE_NOT_OK);
        }
    }
    /// Sets the entries from the index `first` on.
    void fill(std::uint32_t first, Corvane_Retcode status) noexcept {
        const std::span<std::int32_t> rest = entries().subspan(first);
        std::fill(rest.begin(), rest.end(), status);
    }
    /// Goes back to the one entry.
    void reset() noexcept {
        zemtc::vector<std::int32_t>(m_many.get_allocator()).swap(m_many);
        m_single = CORVANE_NOT_OK;
    }

private:
    zemtc::vector<std::int32_t> m_many;
    std::int32_t m_single = CORVANE_NOT_OK;
};

}  // namespace Corvane
