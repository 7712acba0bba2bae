#include "Crypto/Shared/Common/DynamicBuffer.hpp"

#include <algorithm>
#include <utility>

#include "interfaces-common/SecureWipe.hpp"

namespace Crypto {

DynamicBuffer::DynamicBuffer(zemtc::allocator& allocator, std::size_t capacity) : DynamicBuffer(allocator) {
    resize(capacity);
}

DynamicBuffer::DynamicBuffer(zemtc::allocator& allocator, const void* data, std::size_t size)
    : DynamicBuffer(allocator) {
    assign(data, size);
}

DynamicBuffer& DynamicBuffer::operator=(const Buffer& other) {
    assign(other);
    return *this;
}

void DynamicBuffer::freeBlock() noexcept {
    if (m_storage != nullptr) {
        InterfacesCommon::secureWipe(m_storage, m_sizeReserved);
        m_allocator->deallocate(m_storage);
    }
}

void DynamicBuffer::_clear(bool release) noexcept {
    if (release) {
        freeBlock();
        m_storage = nullptr;
        m_sizeReserved = 0;
    }
    m_SizeUsed = 0;
}

void DynamicBuffer::_resize(std::size_t size, bool keepContent, bool exact) {
    if (m_sizeReserved < size || (exact && m_sizeReserved != size)) {
        auto* const block = size != 0 ? static_cast<std::uint8_t*>(m_allocator->allocate(size)) : nullptr;
        if (keepContent) {
            m_SizeUsed = std::min(m_SizeUsed, size);
            std::copy_n(m_storage, m_SizeUsed, block);
        }
        freeBlock();
        m_storage = block;
        m_sizeReserved = size;
    }
    if (!keepContent) {
        m_SizeUsed = 0;
    }
}

void DynamicBuffer::takeOwnership(DynamicBuffer& other) noexcept {
    if (&other != this) {
        freeBlock();
        m_sizeReserved = other.m_sizeReserved;
        m_SizeUsed = other.m_SizeUsed;
        m_storage = other.release();
    }
}

void DynamicBuffer::takeOwnership(void* block, std::size_t size) noexcept {
    freeBlock();
    m_storage = static_cast<std::uint8_t*>(block);
    m_sizeReserved = size;
    m_SizeUsed = size;
}

std::uint8_t* DynamicBuffer::release() noexcept {
    m_sizeReserved = 0;
    m_SizeUsed = 0;
    return std::exchange(m_storage, nullptr);
}

void DynamicBuffer::swap(DynamicBuffer& other) noexcept {
    std::swap(m_sizeReserved, other.m_sizeReserved);
    std::swap(m_SizeUsed, other.m_SizeUsed);
    std::swap(m_storage, other.m_storage);
    std::swap(m_allocator, other.m_allocator);
}

void PrintTo(const DynamicBuffer& buffer, std::ostream* stream) {
    PrintTo(static_cast<const Buffer&>(buffer), stream);
}

}  // namespace Crypto
