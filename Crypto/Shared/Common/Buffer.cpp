#include "Crypto/Shared/Common/Buffer.hpp"

#include <algorithm>
#include <cstring>
#include <ostream>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Common/SafeMemcmp.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "zemt/ext/itoa.hpp"
#include "zemt/impl/checksum/crc32.hpp"
#include "zemt/impl/write_integer.hpp"
#include "zemt/ostream.hpp"
#include "zemt/raise.hpp"
#include "zemt/string.hpp"

namespace Crypto {

using zemtc::message_argument;

namespace {

constexpr const char* LOWER_DIGITS = zemtc::impl::hexCharTableLO();
constexpr const char* UPPER_DIGITS = zemtc::impl::hexCharTableHI();

void checkInput(const void* data, std::size_t size) {
    if (data == nullptr && size != 0) {
        zemtc::raise<zemtc::invalid_argument>("input_buffer is nullptr, but size > 0");
    }
}

bool liesInStorage(const void* data, const Buffer& buffer) {
    const auto distance = reinterpret_cast<std::uintptr_t>(data) - reinterpret_cast<std::uintptr_t>(buffer.get());
    return distance < buffer.size_reserved();
}

/// `findProvider` is asked only when there is something to fill.
void fillTail(Buffer& buffer, Provider::Provider& (*findProvider)()) {
    const std::size_t room = buffer.size_reserved() - buffer.size_used();
    if (room != 0) {
        std::uint8_t* const tail = buffer.getWritable() + buffer.size_used();
        findProvider().getRandomBytes(tail, room);
        buffer.size_used(buffer.size_reserved());
    }
}

Provider::Provider& builtInProvider() {
    return *Provider::Provider::getInstance(Provider::Type::Internal);
}

Provider::Provider& configuredProvider() {
    Provider::Provider* const provider = Provider::Provider::getInstance();
    if (provider == nullptr || !provider->initialize()) {
        zemtc::raise<zemtc::runtime_error>("Crypto::Provider::Provider is invalid");
    }
    return *provider;
}

}  // namespace

void Buffer::size_used(std::size_t size) {
    if (size > m_sizeReserved) {
        zemtc::raise<zemtc::length_error>("new size ($size_used$) bigger then available size ($size_reserved$)",
                                          message_argument("size_used", size),
                                          message_argument("size_reserved", m_sizeReserved));
    }
    m_SizeUsed = size;
}

std::uint8_t* Buffer::getWritable() {
    std::uint8_t* const storage = get_nc();
    if (storage == nullptr) {
        zemtc::raise<zemtc::null_pointer>("can't write to readonly buffer");
    }
    return storage;
}

void Buffer::resizeInPlace(std::size_t size, bool keepContent) noexcept {
    if (size != 0) {
        m_SizeUsed = keepContent ? std::min(m_SizeUsed, size) : 0;
    }
}

void Buffer::checkOffset(std::size_t offset) const {
    if (offset >= m_SizeUsed) {
        zemtc::raise<zemtc::out_of_range>("offset ($offset$) >= size_used ($size_used$)",
                                          message_argument("offset", offset),
                                          message_argument("size_used", m_SizeUsed));
    }
}

void Buffer::checkRange(std::size_t offset, std::size_t size) const {
    checkOffset(offset);
    if (const std::size_t remaining = m_SizeUsed - offset; size > remaining) {
        zemtc::raise<zemtc::out_of_range>("size ($size$) > size_used-offset ($size_used$-$offset$=$remaining$)",
                                          message_argument("size", size), message_argument("size_used", m_SizeUsed),
                                          message_argument("offset", offset), message_argument("remaining", remaining));
    }
}

const std::uint8_t* Buffer::operator+(std::size_t offset) const {
    checkOffset(offset);
    return get() + offset;
}

std::uint8_t* Buffer::operator+(std::size_t offset) {
    checkOffset(offset);
    return getWritable() + offset;
}

ReferenceBuffer Buffer::sub(std::size_t offset) const {
    checkOffset(offset);
    return {get() + offset, m_SizeUsed - offset};
}

ReferenceBuffer Buffer::sub(std::size_t offset, std::size_t size) const {
    checkRange(offset, size);
    return {get() + offset, size};
}

void Buffer::copyTo(void* out, std::size_t outSize) const {
    if (get() == nullptr || empty()) {
        return;
    }
    if (outSize < m_SizeUsed) {
        zemtc::raise<zemtc::out_of_range>(
            "outbuffer for copyTo is not big enough to hold the whole Buffer content "
            "(size_used: $size$ > size: $size2$)",
            message_argument("size", m_SizeUsed), message_argument("size2", outSize));
    }
    std::memcpy(out, get(), m_SizeUsed);
}

void Buffer::copyTo(zemtc::string& out) const {
    out.assign(view());
}

void Buffer::append(const void* data, std::size_t size) {
    if (size == 0) {
        return;
    }
    checkInput(data, size);
    if (size > SIZE_MAX - m_SizeUsed) {
        zemtc::throwOverflow(__FILE__, __LINE__);
    }
    const std::size_t newSize = m_SizeUsed + size;
    if (newSize > m_sizeReserved && liesInStorage(data, *this)) {
        append(DynamicBuffer(data, size));  // growing wipes and frees the source
        return;
    }
    _resize(newSize, true, false);
    std::memmove(getWritable() + m_SizeUsed, data, size);
    m_SizeUsed = newSize;
}

void Buffer::assign(const void* data, std::size_t size) {
    checkInput(data, size);
    if (data == get()) {
        DIAGNOSE_ASSERT(m_SizeUsed == size);
        return;
    }
    if (size != 0) {
        _resize(size, false, false);  // a source inside the storage fits it, so it stays where it is
        std::memmove(getWritable(), data, size);
    }
    m_SizeUsed = size;
}

void Buffer::assignFromHex(const char* text, std::size_t length) {
    if (text == nullptr) {
        zemtc::raise<zemtc::null_pointer>("hex string is null");
    }
    if (length % 2 != 0) {
        zemtc::raise<zemtc::invalid_argument>("hex string size must be a multiple of 2");
    }
    if (length != 0) {
        _resize(length / 2, false, false);
        std::uint8_t* const bytes = getWritable();
        for (std::size_t i = 0; i < length; i += 2) {
            const int high = hexCharToInt(text[i], i);
            bytes[i / 2] = static_cast<std::uint8_t>(high * 16 + hexCharToInt(text[i + 1], i + 1));
        }
    }
    m_SizeUsed = length / 2;
}

void Buffer::overwriteAt(const void* data, std::size_t size, std::size_t offset) {
    if (size == 0) {
        return;
    }
    if (data == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("input_buffer is nullptr");
    }
    checkOffset(offset);
    if (m_sizeReserved - offset < size) {
        zemtc::raise<zemtc::out_of_range>(
            "overwrite would write behind available buffer ($offset$+$size$=$end$ >= $size_reserved$)",
            message_argument("offset", offset), message_argument("size", size), message_argument("end", offset + size),
            message_argument("size_reserved", m_sizeReserved));
    }
    std::memmove(getWritable() + offset, data, size);
}

void Buffer::checkTrimmable(std::size_t size) const {
    if (size > m_SizeUsed) {
        zemtc::raise<zemtc::length_error>("size ($size$) > size_used ($size_used$)", message_argument("size", size),
                                          message_argument("size_used", m_SizeUsed));
    }
}

void Buffer::trimFront(std::size_t size) {
    if (size == 0) {
        return;
    }
    checkTrimmable(size);
    if (size == m_SizeUsed) {
        _clear(false);
        return;
    }
    std::uint8_t* const bytes = getWritable();
    m_SizeUsed -= size;
    std::memmove(bytes, bytes + size, m_SizeUsed);
}

void Buffer::trimBack(std::size_t size) {
    checkTrimmable(size);
    m_SizeUsed -= size;
}

int Buffer::compare(const void* data, std::size_t size) const noexcept {
    const std::size_t common = std::min(size, m_SizeUsed);
    if (const int order = common != 0 ? std::memcmp(get(), data, common) : 0; order != 0) {
        return order;
    }
    return static_cast<int>(m_SizeUsed > size) - static_cast<int>(m_SizeUsed < size);
}

int Buffer::compareStr(const void* data, std::size_t size) const noexcept {
    const std::size_t common = std::min(size, m_SizeUsed);
    return common != 0 ? std::strncmp(view().data(), static_cast<const char*>(data), common) : 0;
}

std::int64_t Buffer::find(const void* data, std::size_t size) const noexcept {
    if (data == nullptr || size == 0 || get() == nullptr) {
        return -1;
    }
    const std::size_t offset = view().find(std::string_view(static_cast<const char*>(data), size));
    return offset != std::string_view::npos ? static_cast<std::int64_t>(offset) : -1;
}

bool Buffer::secureEqual(const void* data, std::size_t size) const noexcept {
    return CryptoUtil::safe_memcmp(get(), m_SizeUsed, data, size);
}

bool Buffer::secureEqualLocal(const void* data, std::size_t size) const noexcept {
    return CryptoUtil::safe_memcmp(data, size, get(), m_SizeUsed);
}

std::uint32_t Buffer::crc32() const noexcept {
    if (get() == nullptr || empty()) {
        return 0;
    }
    zemtc::CRC32 crc(0xFFFFFFFF);
    crc.putblock(get(), m_SizeUsed);
    return crc.value();
}

void Buffer::randomFill() {
    fillTail(*this, builtInProvider);
}

void Buffer::secureRandomFill() {
    fillTail(*this, configuredProvider);
}

void Buffer::trySecureRandomFill() {
    try {
        secureRandomFill();
    } catch (const zemtc::exception& error) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "secureRandomFill() failed, fall back on randomFill(): " << error;
        error.ignore_on_purpose();
        randomFill();
    }
}

ReferenceBuffer::ReferenceBuffer(const char* text) noexcept
    : ReferenceBuffer(text, text != nullptr ? std::strlen(text) : 0) {}

ReferenceBuffer::ReferenceBuffer(const zemtc::string& text) noexcept : ReferenceBuffer(text.data(), text.size()) {}

ReferenceBuffer& ReferenceBuffer::operator=(const Buffer& other) noexcept {
    m_storage = other.get();
    m_sizeReserved = other.size_reserved();
    m_SizeUsed = other.size_used();
    return *this;
}

void ReferenceBuffer::_resize(std::size_t size, bool keepContent, bool /*exact*/) {
    if (size > m_sizeReserved) {
        zemtc::raise<zemtc::length_error>(
            "Can't resize ReferenceBuffer to size > BufferSize (size: $size$, BufferSize: $BufferSize$)",
            message_argument("size", size), message_argument("BufferSize", m_sizeReserved));
    }
    resizeInPlace(size, keepContent);
}

void impl::throwFixedSizeExceeded(std::size_t size, std::size_t capacity) {
    zemtc::raise<zemtc::length_error>(
        "Can't resize FixedSizeBuffer to size > BufSize (size: $size$, BufferSize: $BufSize$)",
        message_argument("size", size), message_argument("BufSize", capacity));
}

Buffer& operator<<(Buffer& buffer, const Buffer& other) {
    if (&buffer != &other) {
        buffer.append(other);
    }
    return buffer;
}

Buffer& operator<<(Buffer& buffer, const char* text) {
    return buffer << ReferenceBuffer(text);
}

Buffer& operator<<(Buffer& buffer, const zemtc::string& text) {
    return buffer << ReferenceBuffer(text);
}

int hexCharToInt(char character, std::size_t position) {
    if (const unsigned value = zemtc::impl::alphanumericValue(character); value < 16) {
        return static_cast<int>(value);
    }
    zemtc::raise<zemtc::invalid_argument>("Non-Hex character at position $pos$: $char$",
                                          message_argument("pos", position), message_argument("char", character));
}

void writeHex(zemtc::ostream& stream, const Buffer& buffer, bool withColons) {
    const char* const digits = (stream.flags() & zemtc::ios_base::uppercase) != 0 ? UPPER_DIGITS : LOWER_DIGITS;
    const std::uint8_t* const bytes = buffer.get();
    for (std::size_t i = 0; i < buffer.size_used(); ++i) {
        const char text[] = {digits[bytes[i] >> 4], digits[bytes[i] & 0x0F], ':'};
        stream.write(text, withColons && i + 1 < buffer.size_used() ? 3 : 2);
    }
}

void PrintTo(const Buffer& buffer, std::ostream* stream) {
    for (std::size_t i = 0; i < buffer.size_used(); ++i) {
        if (i != 0) {
            *stream << (i % 8 == 0 ? " - " : " ");
        }
        *stream << UPPER_DIGITS[buffer[i] >> 4] << UPPER_DIGITS[buffer[i] & 0x0F];
    }
}

void PrintTo(const ReferenceBuffer& buffer, std::ostream* stream) {
    PrintTo(static_cast<const Buffer&>(buffer), stream);
}

}  // namespace Crypto

namespace zemtc {

ostream& operator<<(ostream& stream, const Crypto::Buffer& buffer) {
    if ((stream.flags() & ios_base::boolalpha) == 0) {
        Crypto::writeHex(stream, buffer, (stream.flags() & ios_base::showpoint) != 0);
    } else if (!buffer.empty()) {
        stream.write(buffer.view().data(), static_cast<streamsize>(buffer.size_used()));
    }
    return stream;
}

}  // namespace zemtc
