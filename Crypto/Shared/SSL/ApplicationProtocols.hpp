#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "Crypto/Shared/Common/Buffer.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Crypto::SSL {

/// The protocol names that a client offers or a server accepts (ALPN, RFC 7301), in order. Case matters.
class ApplicationProtocols {
public:
    explicit ApplicationProtocols(zemtc::allocator& allocator) noexcept : m_names(allocator), m_allocator(allocator) {}
    ApplicationProtocols(const ApplicationProtocols&) = delete;
    ~ApplicationProtocols() = default;

    /// Takes up to 65535 names of 1 to 255 bytes. Otherwise throws `zemtc::invalid_argument` and stays as it was.
    ApplicationProtocols& operator=(std::span<const zemtc::string> names);
    // NOLINTNEXTLINE(bugprone-unhandled-self-assignment): the names are copied first
    ApplicationProtocols& operator=(const ApplicationProtocols& other) { return *this = other.getNames(); }

    std::span<const zemtc::string> getNames() const noexcept { return {m_names.data(), m_names.size()}; }
    bool empty() const noexcept { return m_names.empty(); }
    bool contains(const void* name, std::uint8_t length) const noexcept;

    /// Replaces the content of `out` by the wire form: each name after a byte with its length.
    void writeTo(Buffer& out) const;

    /// Returns the first name of a client's list in wire form that this list has too, as a part of `offered`; null and
    /// 0 when there is none. An entry that runs past the end ends the search.
    std::pair<const std::uint8_t*, std::uint8_t> selectProtocolFrom(const std::uint8_t* offered,
                                                                    std::size_t length) const noexcept;

private:
    zemtc::vector<zemtc::string> m_names;
    zemtc::allocator& m_allocator;
};

/// Writes "['abc','de']".
zemtc::ostream& operator<<(zemtc::ostream& stream, const ApplicationProtocols& protocols);

}  // namespace Crypto::SSL
