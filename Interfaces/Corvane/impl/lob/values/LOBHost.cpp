#include "Interfaces/Corvane/impl/lob/values/LOBHost.hpp"

#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"

namespace Corvane {

LOBHost::LOBHost(ConnectionItem& item, zemtc::allocator& allocator) noexcept : m_item(item), m_handles(allocator) {}

LOBHost::~LOBHost() {
    clearLOBs();
}

void LOBHost::addLOB(const LOB::Ptr& lob) {
    if (m_handles.insert(lob->getSerial(), lob).second) {
        lob->enterTable();
    }
}

LOB::Ptr LOBHost::findLOB(std::uint64_t serial) const noexcept {
    const auto entry = m_handles.find(serial);
    return entry != m_handles.end() ? entry->second : nullptr;
}

void LOBHost::removeLOB(std::uint64_t serial) noexcept {
    if (const auto entry = m_handles.find(serial); entry != m_handles.end()) {
        entry->second->leaveTable();
        m_handles.erase(entry);
    }
}

void LOBHost::removeLOBsFrom(std::int64_t row) noexcept {
    while (!m_handles.empty()) {
        auto newest = m_handles.end();
        if ((--newest)->second->getRow() < row) {
            return;
        }
        removeLOB(newest->first);
    }
}

void LOBHost::clearLOBs() noexcept {
    for (const auto& entry : m_handles) {
        entry.second->leaveTable();
    }
    m_handles.clear();
}

void LOBHost::invalidateLOBs() noexcept {
    for (const auto& entry : m_handles) {
        entry.second->invalidate();
    }
}

}  // namespace Corvane
