#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/errors/Diagnostics.hpp"

namespace Corvane {

/// Keeps the present errors of an object, or its errors and its warnings, while further steps clear the lists or record
/// their own. The lists of a request may be the connection's own, which a close, a connect and the connection's own
/// statements all clear.
class KeptDiagnostics {
public:
    /// How the records come back.
    enum class Return : std::uint8_t {
        InsteadOfNew,  ///< At the end of the scope. What was recorded meanwhile is dropped.
        BeforeNew,  ///< At the end of the scope, in front of what was recorded since, for which the lists are emptied.
        OnRequest,  ///< By `putBack`, otherwise not at all.
    };

    /// The errors alone.
    explicit KeptDiagnostics(Error& errors, Return how = Return::InsteadOfNew) noexcept
        : KeptDiagnostics(errors, nullptr, how) {}
    KeptDiagnostics(Diagnostics& diagnostics, Return how) noexcept
        : KeptDiagnostics(diagnostics.errors, &diagnostics.warnings, how) {}
    KeptDiagnostics(const KeptDiagnostics&) = delete;
    KeptDiagnostics& operator=(const KeptDiagnostics&) = delete;
    ~KeptDiagnostics() {
        if (m_return == Return::BeforeNew) {
            putInFront(m_keptErrors, m_errors);
            if (m_warnings != nullptr) {
                putInFront(m_keptWarnings, *m_warnings);
            }
        } else if (m_return == Return::InsteadOfNew) {
            putBack();
        }
    }

    const Error& errors() const noexcept { return m_keptErrors; }

    /// Drops what was recorded meanwhile.
    void putBack() noexcept {
        m_errors.assign(m_keptErrors);
        if (m_warnings != nullptr) {
            m_warnings->assign(m_keptWarnings);
        }
    }

private:
    KeptDiagnostics(Error& errors, Warns* warnings, Return how) noexcept
        : m_errors(errors),
          m_warnings(warnings),
          m_keptErrors(errors.getAllocator()),
          m_keptWarnings(errors.getAllocator()),
          m_return(how) {
        keep(errors, m_keptErrors);
        if (warnings != nullptr) {
            keep(*warnings, m_keptWarnings);
        }
    }

    void keep(Error& list, Error& kept) const noexcept {
        if (list.recordCount() != 0) {
            kept.assign(list);
            if (m_return == Return::BeforeNew) {
                list.clear();
            }
        }
    }
    static void putInFront(Error& kept, Error& list) noexcept {
        if (kept.recordCount() != 0) {
            kept.add(list);
            list.assign(kept);
        }
    }

    Error& m_errors;
    Warns* m_warnings;  ///< Null when only the errors are kept.
    Error m_keptErrors;
    Warns m_keptWarnings;
    Return m_return;
};

}  // namespace Corvane
