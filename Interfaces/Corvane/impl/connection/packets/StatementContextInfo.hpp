#pragma once

#include <cstddef>
#include <cstdint>

#include "zemt/vector.hpp"

namespace Corvane {

/// The statement sequence information of the last reply that had some. The server wants it back with every request.
class StatementContextInfo {
public:
    explicit StatementContextInfo(zemtc::allocator& allocator) noexcept : m_sequence(allocator) {}

    bool empty() const noexcept { return m_sequence.empty(); }
    const unsigned char* data() const noexcept { return m_sequence.data(); }
    std::size_t size() const noexcept { return m_sequence.size(); }
    /// Changes with the information, so that a request that was built before can be recognised.
    std::uint32_t getSetCount() const noexcept { return m_setCount; }

    /// Allocates only for more bytes than it has ever held. Throws `zemtc::bad_alloc`.
    void set(const unsigned char* bytes, std::size_t length) {
        m_sequence.assign(bytes, bytes + length);
        ++m_setCount;
    }
    void clear() noexcept {
        m_setCount += empty() ? 0 : 1;
        m_sequence.clear();
    }

private:
    zemtc::vector<unsigned char> m_sequence;
    std::uint32_t m_setCount = 0;
};

}  // namespace Corvane
