#pragma once

#include <algorithm>
#include <array>

#include "Interfaces/Corvane/impl/CSE/store/StUtils.hpp"
#include "interfaces-common/SecureWipe.hpp"

namespace Corvane::ClientEncryption {

/// The id of a key pair or of a column key: 16 bytes, in the order in which the server sends them and texts show them.
class UUID {
public:
    static constexpr std::size_t SIZE = 16;

    UUID() noexcept = default;
    explicit UUID(const StUtils::UUIDBytes& bytes) noexcept : m_bytes(bytes) {}
    /// Reads `SIZE` bytes.
    explicit UUID(const char* bytes) noexcept { std::copy_n(bytes, SIZE, m_bytes.begin()); }
    UUID(const UUID&) noexcept = default;
    UUID& operator=(const UUID&) noexcept = default;
    ~UUID() { InterfacesCommon::secureWipe(m_bytes.data(), SIZE); }

    const StUtils::UUIDBytes& getBinaryRepresentation() const noexcept { return m_bytes; }
    /// For messages: "00112233-4455-6677-8899-AABBCCDDEEFF", terminated.
    StUtils::UUIDText getCanonicalString() const noexcept {
        return StUtils::UUIDToString(m_bytes, StUtils::LetterCase::Upper);
    }
    /// For SQL and traces: the same without dashes.
    std::array<char, 2 * SIZE + 1> getHexString() const noexcept {
        std::array<char, 2 * SIZE + 1> text{};
        StUtils::BinaryToHex(text, m_bytes, StUtils::LetterCase::Upper);
        return text;
    }

    friend bool operator==(const UUID&, const UUID&) noexcept = default;
    friend bool operator<(const UUID& left, const UUID& right) noexcept { return left.m_bytes < right.m_bytes; }

private:
    StUtils::UUIDBytes m_bytes{};
};

struct UUIDGenerator {
    /// The ids of one process share their first half, and count up in the second. From any thread.
    static UUID generateUUID() { return UUID(StUtils::GenerateUUID()); }
};

}  // namespace Corvane::ClientEncryption
