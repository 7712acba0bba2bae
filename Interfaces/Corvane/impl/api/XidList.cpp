#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "include/Corvane.h"

namespace Corvane {

Corvane_XidList::Corvane_XidList() : m_count(0), m_items(nullptr) {}

Corvane_XidList::~Corvane_XidList() {
    addItems(0, nullptr);
}

int Corvane_XidList::getCount() const {
    return m_count;
}

Corvane_Xid* Corvane_XidList::getItem(int index) const {
    return index >= 0 && index < m_count ? m_items + index : nullptr;
}

Corvane_Xid* Corvane_XidList::operator[](int index) const {
    return getItem(index);
}

void Corvane_XidList::addItems(int count, Corvane_Xid* items) {
    clientlib_allocator().deallocate(m_items);
    m_count = count;
    m_items = items;
}

}  // namespace Corvane
