// For tests and benchmarks that put a byte stream of their own under a TLS filter.
#pragma once

#include "Communication/Stream.hpp"

namespace testing {

/// Leaves to the derived class the two operations that a filter uses. The others do nothing.
class PlainStream : public Communication::Raw::Stream {
public:
    std::int64_t send(const void* data, std::size_t length, std::int64_t& elapsed) final {
        elapsed = 1;
        return put(data, length);
    }
    std::int64_t receive(void* buffer, std::size_t size, std::int64_t& elapsed) final {
        elapsed = 1;
        return take(buffer, size);
    }

    void connect() override {}
    void accept(const void* /*data*/, std::size_t /*length*/) override {}
    std::int64_t send(const iovec* /*pieces*/, std::size_t /*count*/, std::int64_t& /*elapsed*/) override { return 0; }
    std::int64_t receive(void* /*buffer*/, std::size_t /*size*/, Mode /*mode*/, std::int64_t& /*elapsed*/) override {
        return 0;
    }
    void shutdown() override {}
    std::uint32_t getMode() const override { return 0; }
    bool isEncrypted() const override { return false; }
    const Communication::Raw::EncryptionInfo* getEncryptionInfo() const override { return nullptr; }
    void waitMessage(std::uint64_t /*timeout*/) const override {}

private:
    /// Both return a count of bytes.
    virtual std::int64_t put(const void* data, std::size_t length) = 0;
    virtual std::int64_t take(void* buffer, std::size_t size) = 0;
};

}  // namespace testing
