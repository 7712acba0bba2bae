#pragma once

#include "Crypto/Shared/Primitive/RNG.hpp"

namespace Crypto::Primitive {

/// The operating system's random device. It is opened by the first read, and again after a read has failed.
class SysRNG final : public RNG {
public:
    SysRNG() noexcept : RNG(Kind::System) {}
    ~SysRNG() override { closeDevice(); }

    [[nodiscard]] bool read(void* out, std::size_t count) override;
    bool setSeed(const void* /*seed*/, std::size_t /*length*/) override { return false; }

private:
    void closeDevice() noexcept;

    std::int32_t m_device = -1;
};

}  // namespace Crypto::Primitive
