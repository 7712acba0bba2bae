#include "interfaces-common/MemoryBuffer.hpp"

#include <cstring>
#include <utility>

#include "interfaces-common/SecureWipe.hpp"
#include "zemt/allocator.hpp"

namespace InterfacesCommon {

void MemoryBuffer::clear() noexcept {
    if (m_secure) {
        secureWipe(m_data, m_size);
    } else if (m_data != nullptr) {
        m_data[0] = '\0';
    }
}

void MemoryBuffer::swap(MemoryBuffer& other) noexcept {
    std::swap(m_allocator, other.m_allocator);
    std::swap(m_data, other.m_data);
    std::swap(m_size, other.m_size);
    std::swap(m_secure, other.m_secure);
}

void MemoryBuffer::grow(std::size_t size) {
    auto* const data = static_cast<char*>(m_allocator->allocate(size));
    if (m_data != nullptr) {
        std::memcpy(data, m_data, m_size);
        release();
    }
    m_data = data;
    m_size = size;
}

void MemoryBuffer::release() noexcept {
    if (m_secure) {
        secureWipe(m_data, m_size);
    }
    m_allocator->deallocate(m_data);
    m_data = nullptr;
    m_size = 0;
}

}  // namespace InterfacesCommon
