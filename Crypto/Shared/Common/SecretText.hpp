#pragma once

#include <string_view>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"

namespace Crypto {

/// A terminated text that may hold a password or a private key. Unlike a `zemtc::string` it shares its storage with no
/// copy, and wipes it.
class SecretText {
public:
    explicit SecretText(zemtc::allocator& allocator) noexcept : m_bytes(allocator) {}
    /// Null is the empty text.
    SecretText(const char* text, zemtc::allocator& allocator) : m_bytes(allocator) { assign(text); }

    /// The new text may be a part of the old one.
    void assign(std::string_view text) {
        DynamicBuffer bytes(m_bytes.getAllocator(), text.empty() ? 0 : text.size() + 1);
        bytes.append(text.data(), text.size());
        bytes.append("", text.empty() ? 0 : 1);
        m_bytes.swap(bytes);
    }
    void assign(const char* text) { assign(ReferenceBuffer(text).view()); }

    bool empty() const noexcept { return m_bytes.empty(); }
    const char* c_str() const noexcept { return empty() ? "" : m_bytes.view().data(); }
    std::string_view view() const noexcept { return {c_str(), empty() ? 0 : m_bytes.size_used() - 1}; }

private:
    DynamicBuffer m_bytes;  ///< Empty, or the characters and a zero byte.
};

}  // namespace Crypto
