// A small ordered set of the ids of physical connections.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "zemt/vector.hpp"

namespace Corvane {

/// A sorted array. It allocates only beyond a few ids, and keeps that memory.
class ConnectionIDSet {
public:
    explicit ConnectionIDSet(zemtc::allocator& allocator) noexcept : m_many(allocator) {}

    const std::int32_t* begin() const noexcept { return m_many.empty() ? m_few : m_many.data(); }
    const std::int32_t* end() const noexcept { return begin() + m_size; }
    std::size_t size() const noexcept { return m_size; }
    bool contains(std::int32_t id) const noexcept { return std::find(begin(), end(), id) != end(); }

    /// Throws `zemtc::bad_alloc`, and changes nothing then.
    void insert(std::int32_t id) {
        if (contains(id)) {
            return;
        }
        if (m_size == std::max(FEW, m_many.size())) {
            grow();
        }
        std::int32_t* const ids = data();
        ids[m_size] = id;
        std::rotate(std::upper_bound(ids, ids + m_size, id), ids + m_size, ids + m_size + 1);
        ++m_size;
    }
    void erase(std::int32_t id) noexcept { m_size = std::remove(data(), data() + m_size, id) - data(); }
    void clear() noexcept { m_size = 0; }

private:
    static constexpr std::size_t FEW = 4;

    std::int32_t* data() noexcept { return m_many.empty() ? m_few : m_many.data(); }
    void grow() {
        const bool wasInline = m_many.empty();
        m_many.resize(2 * m_size);
        if (wasInline) {
            std::copy_n(m_few, FEW, m_many.data());
        }
    }

    std::int32_t m_few[FEW] = {};
    zemtc::vector<std::int32_t> m_many;  ///< Takes the place of `m_few` once it isn't empty.
    std::size_t m_size = 0;
};

}  // namespace Corvane
