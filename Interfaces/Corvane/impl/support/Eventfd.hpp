#pragma once

#include "Interfaces/Corvane/impl/support/SocketDescriptor.hpp"

/// An event counter of the kernel. Writing a 64-bit count makes it readable; reading the count resets it. Safe from any
/// thread.
class Eventfd final : public FileDescriptor {
public:
    Eventfd();
    Eventfd(const Eventfd&) = delete;
    Eventfd& operator=(const Eventfd&) = delete;
    ~Eventfd() override;

    std::int64_t read(void* buffer, std::size_t size) override;
    std::int64_t write(const void* data, std::size_t length) override;
    int readHandle() const override { return m_descriptor; }

private:
    const int m_descriptor;
};
