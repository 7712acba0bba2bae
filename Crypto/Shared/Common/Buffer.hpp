// The byte sequences of the crypto code: the abstract `Buffer` with all content operations, and `ReferenceBuffer`, the
// read-only view. Storage of their own have `DynamicBuffer` and `FixedSizeBuffer`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string_view>

#include "zemt/iosfwd.hpp"

namespace Crypto {

class ReferenceBuffer;

/// Storage with a capacity, whose first `size_used()` bytes are the content. One thread at a time uses a buffer.
///
/// The capacity is part of the behaviour: the random fills work on the room after the used bytes, so a buffer never
/// grows by more than was asked for. Failures are `zemtc` exceptions; writing to a view raises `zemtc::null_pointer`.
class Buffer {
public:
    virtual Buffer& operator=(const Buffer& other) = 0;
    /// The first byte of the storage; null without storage.
    virtual const std::uint8_t* get() const noexcept = 0;
    /// The same for writing; null also for a read-only buffer.
    virtual std::uint8_t* get_nc() noexcept = 0;
    virtual ~Buffer() = default;
    /// Empties the buffer; `release` gives owned storage back.
    virtual void _clear(bool release) noexcept = 0;
    /// Makes room for `size` bytes. The content goes unless `keepContent`. With `exact` a growable buffer also shrinks.
    virtual void _resize(std::size_t size, bool keepContent, bool exact) = 0;

    void clear(bool release = false) noexcept { _clear(release); }
    void resize(std::size_t size, bool keepContent = false, bool exact = false) { _resize(size, keepContent, exact); }

    std::size_t size_reserved() const noexcept { return m_sizeReserved; }
    std::size_t size_used() const noexcept { return m_SizeUsed; }
    /// Sets the used size within the capacity. Bytes that become used are as the storage holds them.
    void size_used(std::size_t size);
    bool empty() const noexcept { return m_SizeUsed == 0; }

    /// The used bytes as characters.
    std::string_view view() const noexcept { return {reinterpret_cast<const char*>(get()), m_SizeUsed}; }
    /// `get_nc()`, but throws where that returns null.
    std::uint8_t* getWritable();

    // Access to the used bytes. An offset that is not below the used size raises `zemtc::out_of_range`, so even the
    // empty range of an empty buffer does.

    void checkRange(std::size_t offset, std::size_t size) const;
    bool checkRangeNoThrow(std::size_t offset, std::size_t size) const noexcept {
        return offset < m_SizeUsed && size <= m_SizeUsed - offset;
    }
    std::uint8_t at(std::size_t offset) const { return *(*this + offset); }
    const std::uint8_t& operator[](std::size_t offset) const { return *(*this + offset); }
    std::uint8_t& operator[](std::size_t offset) { return *(*this + offset); }
    const std::uint8_t* operator+(std::size_t offset) const;
    std::uint8_t* operator+(std::size_t offset);
    ReferenceBuffer sub(std::size_t offset) const;
    ReferenceBuffer sub(std::size_t offset, std::size_t size) const;

    /// Raises `zemtc::out_of_range` when `out` is too small for the used bytes.
    void copyTo(void* out, std::size_t outSize) const;
    void copyTo(zemtc::string& out) const;

    // Changes. The source may lie inside this buffer, and may be null when its size is 0.

    void append(const void* data, std::size_t size);
    void append(const Buffer& other) { append(other.get(), other.m_SizeUsed); }
    /// A source that starts where the storage starts must be the whole content; anything else ends the process.
    void assign(const void* data, std::size_t size);
    void assign(const Buffer& other) { assign(other.get(), other.m_SizeUsed); }
    /// Two digits of either case for each byte. A bad digit leaves the buffer empty.
    void assignFromHex(const char* text, std::size_t length);
    /// The write starts inside the used bytes and may go on up to the capacity. The used size stays.
    void overwriteAt(const void* data, std::size_t size, std::size_t offset);
    void trimFront(std::size_t size);
    void trimBack(std::size_t size);

    // Comparisons.

    /// Orders by unsigned bytes, then by length.
    int compare(const void* data, std::size_t size) const noexcept;
    bool equals(const void* data, std::size_t size) const noexcept { return compare(data, size) == 0; }
    bool equals(const Buffer& other) const noexcept { return equals(other.get(), other.m_SizeUsed); }
    /// Compares up to the shorter length or a zero byte: a prefix counts as equal.
    int compareStr(const void* data, std::size_t size) const noexcept;
    /// The offset of the first occurrence; -1 when there is none or the needle is empty.
    std::int64_t find(const void* data, std::size_t size) const noexcept;

    /// Equality in a time that depends on the other side's size alone.
    bool secureEqual(const void* data, std::size_t size) const noexcept;
    bool secureEqual(const Buffer& other) const noexcept { return secureEqual(other.get(), other.m_SizeUsed); }
    /// Equality in a time that depends on this buffer's used size alone.
    bool secureEqualLocal(const void* data, std::size_t size) const noexcept;
    bool secureEqualLocal(const Buffer& other) const noexcept {
        return secureEqualLocal(other.get(), other.m_SizeUsed);
    }

    /// The CRC-32 continued from 0xFFFFFFFF, not from the usual 0; 0 for an empty buffer.
    std::uint32_t crc32() const noexcept;

    // These fill the room after the used bytes and mark it used. For n random bytes, `resize(n, false, true)` first.

    /// From the built-in provider.
    void randomFill();
    /// From the configured provider; raises `zemtc::runtime_error` when that is not usable.
    void secureRandomFill();
    /// From the configured provider, or from the built-in one when that fails.
    void trySecureRandomFill();

protected:
    constexpr Buffer(std::size_t sizeReserved, std::size_t sizeUsed) noexcept
        : m_sizeReserved(sizeReserved), m_SizeUsed(sizeUsed) {}
    Buffer(const Buffer&) = default;

    /// `_resize` for storage that cannot grow and is large enough.
    void resizeInPlace(std::size_t size, bool keepContent) noexcept;

    std::size_t m_sizeReserved;
    std::size_t m_SizeUsed;  ///< At most `m_sizeReserved`.

private:
    void checkOffset(std::size_t offset) const;
    void checkTrimmable(std::size_t size) const;
};

/// A read-only view, which must not outlive the memory that it shows. Only its used size can change.
class ReferenceBuffer : public Buffer {
public:
    constexpr ReferenceBuffer() noexcept : Buffer(0, 0) {}
    ReferenceBuffer(const void* data, std::size_t size) noexcept
        : Buffer(size, size), m_storage(static_cast<const std::uint8_t*>(data)) {}
    /// For constants.
    template <std::size_t N>
    constexpr explicit ReferenceBuffer(const std::uint8_t (&bytes)[N]) noexcept : Buffer(N, N), m_storage(bytes) {}
    /// Without the terminator; null gives the empty view.
    explicit ReferenceBuffer(const char* text) noexcept;
    explicit ReferenceBuffer(const zemtc::string& text) noexcept;
    /// With the other buffer's capacity and used size.
    explicit ReferenceBuffer(const Buffer& other) noexcept : Buffer(other), m_storage(other.get()) {}
    ReferenceBuffer(const ReferenceBuffer&) = default;

    /// Shows the other buffer's storage from now on; copies no bytes.
    ReferenceBuffer& operator=(const Buffer& other) noexcept override;
    // NOLINTNEXTLINE(bugprone-unhandled-self-assignment): it changes nothing
    ReferenceBuffer& operator=(const ReferenceBuffer& other) noexcept {
        return *this = static_cast<const Buffer&>(other);
    }

    const std::uint8_t* get() const noexcept override { return m_storage; }
    std::uint8_t* get_nc() noexcept override { return nullptr; }
    void _clear(bool /*release*/) noexcept override { m_SizeUsed = 0; }
    void _resize(std::size_t size, bool keepContent, bool exact) override;

private:
    const std::uint8_t* m_storage = nullptr;
};

/// Append. A buffer appended to itself, and a null text, add nothing.
Buffer& operator<<(Buffer& buffer, const Buffer& other);
Buffer& operator<<(Buffer& buffer, const char* text);
Buffer& operator<<(Buffer& buffer, const zemtc::string& text);

/// The value of a hexadecimal digit. `position` is for the text of the `zemtc::invalid_argument` of any other.
int hexCharToInt(char character, std::size_t position);

/// Two hexadecimal digits for each used byte, in the case that the stream's flags ask for.
void writeHex(zemtc::ostream& stream, const Buffer& buffer, bool withColons = false);

/// For test frameworks: "00 01 02 03 04 05 06 07 - 08".
void PrintTo(const Buffer& buffer, std::ostream* stream);
void PrintTo(const ReferenceBuffer& buffer, std::ostream* stream);

}  // namespace Crypto

namespace zemtc {

/// The used bytes in hexadecimal, with `showpoint` separated by colons; with `boolalpha` as they are.
ostream& operator<<(ostream& stream, const Crypto::Buffer& buffer);

}  // namespace zemtc
