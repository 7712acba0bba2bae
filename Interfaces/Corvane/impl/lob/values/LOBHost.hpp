#pragma once

#include <cstdint>

#include "include/Corvane.h"
#include "zemt/map.hpp"
#include "zemt/shared_ptr.hpp"

namespace Corvane {

class ConnectionItem;
class LOB;

/// Owns the handles that one object has given to the application. A handle's serial number ends when its host lets go
/// of it, also while a running call still holds a reference. Letting go sends nothing.
class LOBHost {
public:
    /// `item` gets the errors of the host's operations. It need not be made yet.
    LOBHost(ConnectionItem& item, zemtc::allocator& allocator) noexcept;
    LOBHost(const LOBHost&) = delete;
    LOBHost& operator=(const LOBHost&) = delete;
    virtual ~LOBHost();

    ConnectionItem& hostItem() const noexcept { return m_item; }

    /// Throws `zemtc::bad_alloc`, and has changed nothing then.
    void addLOB(const zemtc::shared_ptr<LOB>& lob);
    /// Returns an empty pointer for a handle of another host.
    zemtc::shared_ptr<LOB> findLOB(std::uint64_t serial) const noexcept;
    void removeLOB(std::uint64_t serial) noexcept;
    /// Lets go of the newest handles, as far as their rows are `row` or later ones.
    void removeLOBsFrom(std::int64_t row) noexcept;
    void clearLOBs() noexcept;
    /// The handles stay, but can't be used any more.
    void invalidateLOBs() noexcept;

    virtual Corvane_Retcode closeLOB(LOB& lob) = 0;
    /// For the trace filters; may be null.
    virtual const char* getStatementHashDirectForLOB() const = 0;

private:
    ConnectionItem& m_item;
    zemtc::map<std::uint64_t, zemtc::shared_ptr<LOB>> m_handles;  ///< By serial number.
};

/// Names a value among those of a host. Ordered by row, then by column.
struct LOBKey {
    friend bool operator<(const LOBKey& left, const LOBKey& right) noexcept {
        return left.row != right.row ? left.row < right.row : left.column < right.column;
    }

    std::int64_t row = 0;
    std::int64_t column = 0;
};

}  // namespace Corvane
