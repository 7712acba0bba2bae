#pragma once

#include "Crypto/Shared/Common/Buffer.hpp"
#include "interfaces-common/SecureWipe.hpp"

namespace Crypto {
namespace impl {

[[noreturn]] void throwFixedSizeExceeded(std::size_t size, std::size_t capacity);

}  // namespace impl

/// A buffer with its N bytes inside the object; more raise `zemtc::length_error`. A sensitive one zeroes all of them
/// when it is cleared or destroyed.
template <std::size_t N, bool Sensitive = false>
class FixedSizeBuffer : public Buffer {
public:
    FixedSizeBuffer() noexcept : Buffer(N, 0) {}
    FixedSizeBuffer(const void* data, std::size_t size) : FixedSizeBuffer() { assign(data, size); }
    FixedSizeBuffer(const FixedSizeBuffer&) = default;
    ~FixedSizeBuffer() override { wipeIfSensitive(); }

    FixedSizeBuffer& operator=(const Buffer& other) override {
        assign(other);
        return *this;
    }
    // NOLINTNEXTLINE(bugprone-unhandled-self-assignment): it changes nothing
    FixedSizeBuffer& operator=(const FixedSizeBuffer& other) { return *this = static_cast<const Buffer&>(other); }

    const std::uint8_t* get() const noexcept override { return m_storage; }
    std::uint8_t* get_nc() noexcept override { return m_storage; }

    void _clear(bool /*release*/) noexcept override {
        wipeIfSensitive();
        m_SizeUsed = 0;
    }

    void _resize(std::size_t size, bool keepContent, bool /*exact*/) override {
        if (size > N) {
            impl::throwFixedSizeExceeded(size, N);
        }
        resizeInPlace(size, keepContent);
    }

private:
    void wipeIfSensitive() noexcept {
        if constexpr (Sensitive) {
            InterfacesCommon::secureWipe(m_storage, N);
        }
    }

    std::uint8_t m_storage[N]{};
};

}  // namespace Crypto
