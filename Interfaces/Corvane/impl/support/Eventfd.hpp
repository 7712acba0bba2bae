#pragma once

#include "Interfaces/Corvane/impl/support/SocketDescriptor.hpp"

/// An event counter of the kernel. Writing a 64-bit count makes it readable; reading the count resets it. Safe from any
/// thread.
class Eventfd final : public FileDescriptor {
public:
    Eventfd();
    Eventfd(Eventfd const&) = delete;
    Eventfd& operator=(Eventfd const&) = delete;
    ~Eventfd() override;

    std::int64_t read(void* buffer, std::size_t size) override;
    std::int64_t write(void const* data, std::size_t length) override;
    int readHandle() const override { return m_descriptor; }

private:
    int const m_descriptor;
};
