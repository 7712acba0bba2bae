#pragma once

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"

namespace Corvane {

/// Takes an item's errors and warnings out of the way of further requests, each of which would clear them. When the
/// scope ends they are back, in front of the new ones.
class DiagnosticsAside {
public:
    explicit DiagnosticsAside(ConnectionItem& item) noexcept
        : m_diagnostics(item.diagnostics()), m_errors(item.getAllocator()), m_warnings(item.getAllocator()) {
        take(m_diagnostics.errors, m_errors);
        take(m_diagnostics.warnings, m_warnings);
    }
    DiagnosticsAside(const DiagnosticsAside&) = delete;
    DiagnosticsAside& operator=(const DiagnosticsAside&) = delete;
    ~DiagnosticsAside() {
        giveBack(m_errors, m_diagnostics.errors);
        giveBack(m_warnings, m_diagnostics.warnings);
    }

private:
    static void take(Error& list, Error& kept) noexcept {
        if (list.recordCount() != 0) {
            kept.assign(list);
            list.clear();
        }
    }
    static void giveBack(Error& kept, Error& list) noexcept {
        if (kept.recordCount() != 0) {
            kept.add(list);
            list.assign(kept);
        }
    }

    Diagnostics& m_diagnostics;
    Error m_errors;
    Error m_warnings;
};

}  // namespace Corvane
