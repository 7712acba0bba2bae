#pragma once

#include <algorithm>
#include <optional>

#include "Interfaces/Corvane/impl/CSE/keys/UUID.hpp"
#include "Interfaces/Corvane/impl/connection/Transaction.hpp"
#include "zemt/vector.hpp"

namespace Corvane::ClientEncryption {

/// The column keys that a connection's open transaction has given their values. A rollback takes such a value back, and
/// the key gets another one later. So nothing may be encrypted with it once the transaction has ended.
class UnsettledKeys {
public:
    UnsettledKeys(const Transaction& transaction, zemtc::allocator& allocator) noexcept
        : m_transaction(transaction), m_ids(allocator) {}

    /// To be called before the server gets the value. Throws `zemtc::bad_alloc`.
    void add(const UUID& id) {
        if (m_transactionCount != m_transaction.transactionCount()) {
            m_ids.clear();
        }
        m_ids.push_back(id);
        m_transactionCount = m_transaction.transactionCount();
        ++m_version;
    }
    /// A value may be gone while the transaction goes on.
    void onSavepoint() noexcept { ++m_version; }
    bool contains(const UUID& id) const noexcept { return version() && std::ranges::count(m_ids, id) != 0; }
    /// Returns a number that changes with each value, or nothing when the transaction has given none. A cipher
    /// that was made under one version may have the wrong key under any other.
    std::optional<std::uint64_t> version() const noexcept {
        const bool isOpen = !m_ids.empty() && m_transaction.isWriteTransaction() &&
                            m_transactionCount == m_transaction.transactionCount();
        return isOpen ? std::optional(m_version) : std::nullopt;
    }

private:
    const Transaction& m_transaction;
    zemtc::vector<UUID> m_ids;
    std::uint64_t m_transactionCount = 0;  ///< That of the transaction which `m_ids` belong to.
    std::uint64_t m_version = 0;
};

}  // namespace Corvane::ClientEncryption
