#pragma once

#include <algorithm>
#include <optional>

#include "Interfaces/Corvane/impl/CSE/keys/UUID.hpp"
#include "Interfaces/Corvane/impl/connection/Transaction.hpp"
#include "zemt/vector.hpp"

namespace Corvane::ClientEncryption {

/// The column keys that a connection's open transaction has given their values. A rollback takes such a value back, and
/// the key gets another one later. So nothing may be encrypted with it behind the end of the transaction.
class UnsettledKeys {
public:
    UnsettledKeys(const Transaction& transaction, zemtc::allocator& allocator) noexcept
        : m_transaction(transaction), m_ids(allocator) {}

    /// To be called before the server gets the value. Throws `zemtc::bad_alloc`.
    void add(const UUID& id) {
        if (m_number != m_transaction.transactionCount()) {
            m_ids.clear();
        }
        m_ids.push_back(id);
        m_number = m_transaction.transactionCount();
    }
    bool contains(const UUID& id) const noexcept { return transaction() && std::ranges::count(m_ids, id) != 0; }
    /// Returns the number of the transaction, or nothing when it has no such keys.
    std::optional<std::uint64_t> transaction() const noexcept {
        const bool isOpen =
            !m_ids.empty() && m_transaction.isWriteTransaction() && m_number == m_transaction.transactionCount();
        return isOpen ? std::optional(m_number) : std::nullopt;
    }

private:
    const Transaction& m_transaction;
    zemtc::vector<UUID> m_ids;
    std::uint64_t m_number = 0;  ///< That of the transaction, by its `transactionCount`.
};

}  // namespace Corvane::ClientEncryption
