#pragma once

#include "Crypto/Shared/Common/Allocator.hpp"
#include "Crypto/Shared/Common/Buffer.hpp"

namespace Crypto {

/// A buffer that owns a block from an allocator, the crypto allocator unless one is given. It is sensitive: every block
/// is zeroed before it is given back. When an allocation fails, the buffer stays as it was.
class DynamicBuffer : public Buffer {
public:
    DynamicBuffer() : DynamicBuffer(Crypto::getAllocator()) {}
    explicit DynamicBuffer(zemtc::allocator& allocator) noexcept : Buffer(0, 0), m_allocator(&allocator) {}

    /// Empty, with exactly this capacity.
    explicit DynamicBuffer(std::size_t capacity) : DynamicBuffer(Crypto::getAllocator(), capacity) {}
    DynamicBuffer(zemtc::allocator& allocator, std::size_t capacity);

    // Copies of bytes. A C string goes without its terminator, and may be null.
    DynamicBuffer(const void* data, std::size_t size) : DynamicBuffer(Crypto::getAllocator(), data, size) {}
    DynamicBuffer(zemtc::allocator& allocator, const void* data, std::size_t size);
    explicit DynamicBuffer(const char* text) : DynamicBuffer(ReferenceBuffer(text)) {}
    DynamicBuffer(zemtc::allocator& allocator, const char* text) : DynamicBuffer(allocator, ReferenceBuffer(text)) {}
    explicit DynamicBuffer(const zemtc::string& text) : DynamicBuffer(ReferenceBuffer(text)) {}
    explicit DynamicBuffer(const Buffer& other) : DynamicBuffer(Crypto::getAllocator(), other) {}
    DynamicBuffer(zemtc::allocator& allocator, const Buffer& other)
        : DynamicBuffer(allocator, other.get(), other.size_used()) {}
    /// On the crypto allocator, not on the source's.
    DynamicBuffer(const DynamicBuffer& other) : DynamicBuffer(Crypto::getAllocator(), other) {}

    ~DynamicBuffer() override { freeBlock(); }

    DynamicBuffer& operator=(const Buffer& other) override;
    // NOLINTNEXTLINE(bugprone-unhandled-self-assignment): it changes nothing
    DynamicBuffer& operator=(const DynamicBuffer& other) { return *this = static_cast<const Buffer&>(other); }

    const std::uint8_t* get() const noexcept override { return m_storage; }
    std::uint8_t* get_nc() noexcept override { return m_storage; }
    void _clear(bool release) noexcept override;
    void _resize(std::size_t size, bool keepContent, bool exact) override;

    zemtc::allocator& getAllocator() const noexcept { return *m_allocator; }

    /// Gives up its own block and takes the other's, which this buffer's allocator must be able to free.
    void takeOwnership(DynamicBuffer& other) noexcept;
    /// The same for a block of this buffer's allocator, all of whose bytes are used.
    void takeOwnership(void* block, std::size_t size) noexcept;
    /// Hands the block to the caller as it is, and is left without storage.
    [[nodiscard]] std::uint8_t* release() noexcept;
    /// Exchanges the allocators too.
    void swap(DynamicBuffer& other) noexcept;

private:
    /// Wipes and frees the block, and leaves the members to the caller.
    void freeBlock() noexcept;

    std::uint8_t* m_storage = nullptr;
    zemtc::allocator* m_allocator;
};

void PrintTo(const DynamicBuffer& buffer, std::ostream* stream);

}  // namespace Crypto
