#pragma once

#include <cstddef>

namespace zemtc {
class allocator;
}

namespace InterfacesCommon {

/// An owned block of bytes that only grows. A secure buffer wipes its bytes whenever it lets go of them.
/// Not synchronised.
class MemoryBuffer {
public:
    /// An empty buffer; allocates nothing.
    MemoryBuffer(zemtc::allocator& allocator, bool secure) noexcept : m_allocator(&allocator), m_secure(secure) {}

    MemoryBuffer(const MemoryBuffer&) = delete;
    MemoryBuffer& operator=(const MemoryBuffer&) = delete;

    ~MemoryBuffer() { freeBuffer(); }

    /// The bytes, or null while there are none.
    char* data() noexcept { return m_data; }
    const char* data() const noexcept { return m_data; }

    /// The capacity in bytes.
    std::size_t size() const noexcept { return m_size; }

    zemtc::allocator& getAllocator() const noexcept { return *m_allocator; }

    bool isSecure() const noexcept { return m_secure; }
    void setSecure(bool secure) noexcept { m_secure = secure; }

    /// Makes room for at least `size` bytes and keeps the old ones; the new ones are not initialised. Throws
    /// `zemtc::bad_alloc` and then leaves the buffer as it was.
    void resize(std::size_t size) {
        if (size > m_size) {
            grow(size);
        }
    }

    /// Leaves an empty text in the buffer: a secure one is wiped, any other gets a zero as its first byte.
    void clear() noexcept;

    /// Gives the memory back to the allocator, wiped if the buffer is secure.
    void freeBuffer() noexcept {
        if (m_data != nullptr) {
            release();
        }
    }

    /// Exchanges everything: bytes, allocator and the secure flag.
    void swap(MemoryBuffer& other) noexcept;

private:
    void grow(std::size_t size);
    void release() noexcept;

    zemtc::allocator* m_allocator;
    char* m_data = nullptr;  ///< Null exactly when `m_size` is 0.
    std::size_t m_size = 0;
    bool m_secure;
};

}  // namespace InterfacesCommon
