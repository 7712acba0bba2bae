#pragma once

#include "Crypto/Shared/Common/Buffer.hpp"

namespace Crypto::X509 {

/// An open file of a store or a key log, closed with its scope. A failure leaves its reason as the system's error.
class StoreFile {
public:
    /// Opens an existing file for reading.
    explicit StoreFile(const char* path) noexcept;
    /// Opens or creates a file for writing, with the `FileAccessClient::Flags`.
    StoreFile(const char* path, int accessRights, int flags) noexcept;
    StoreFile(const StoreFile&) = delete;
    StoreFile& operator=(const StoreFile&) = delete;
    ~StoreFile();

    bool isOpen() const noexcept;
    /// Negative on failure.
    std::int64_t size() const noexcept;
    /// Replaces the content of `out` by up to `length` bytes. Returns whether it got them all.
    bool read(Buffer& out, std::size_t length) const;
    bool write(std::string_view bytes) const noexcept;

    /// Makes `content` the file at `path`, for its owner alone. Readers see the old file or the whole new one, and a
    /// failure, which returns false, leaves the old one.
    static bool replace(const char* path, const Buffer& content);

private:
    int m_descriptor;
};

}  // namespace Crypto::X509
