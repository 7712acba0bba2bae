#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/lob/values/LOBHost.hpp"
#include "Interfaces/Corvane/impl/lob/values/WriteLOB.hpp"

namespace Corvane {

/// Owns the write-LOBs of a statement's execution, in the order of their descriptors. Rows count from 1.
class WriteLOBHost : public virtual LOBHost {
public:
    using WriteLOBs = zemtc::map<LOBKey, zemtc::auto_ptr<Conversion::WriteLOB>>;

    /// Sends a piece for a handle, and sets `taken` to its bytes.
    virtual Corvane_Retcode putData(LOB& lob, const Conversion::BoundValue& piece, long long& taken) = 0;

    /// Throws `zemtc::bad_alloc`.
    void addWriteLOB(zemtc::auto_ptr<Conversion::WriteLOB> writeLOB) {
        const LOBKey key{writeLOB->getRow(), writeLOB->getColumn()};
        m_writeLOBs.insert(key, std::move(writeLOB));
    }
    /// Returns null when there is none.
    Conversion::WriteLOB* getWriteLOB(std::int64_t column, std::int64_t row) const noexcept {
        const auto entry = m_writeLOBs.find({row, column});
        return entry != m_writeLOBs.end() ? entry->second.get() : nullptr;
    }
    WriteLOBs& writeLOBs() noexcept { return m_writeLOBs; }

    /// Frees those of the rows from `first` to `last`.
    void clearWriteLOBs(std::int64_t first = 0, std::int64_t last = INT64_MAX) noexcept {
        for (auto entry = m_writeLOBs.lower_bound({first, 0});
             entry != m_writeLOBs.end() && entry->first.row <= last;) {
            m_writeLOBs.erase(entry++);
        }
    }

protected:
    explicit WriteLOBHost(zemtc::allocator& allocator) noexcept : m_writeLOBs(allocator) {}

private:
    WriteLOBs m_writeLOBs;
};

}  // namespace Corvane
