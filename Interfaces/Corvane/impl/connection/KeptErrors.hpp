#pragma once

#include "Interfaces/Corvane/impl/errors/Error.hpp"

namespace Corvane {

/// Gives a list of errors its present records back when the scope ends. A request's list may be the connection's own,
/// which a close, a connect and the connection's own statements all clear.
class KeptErrors {
public:
    explicit KeptErrors(Error& errors) noexcept : m_errors(errors), m_kept(errors.getAllocator()) {
        m_kept.assign(errors);
    }
    KeptErrors(const KeptErrors&) = delete;
    KeptErrors& operator=(const KeptErrors&) = delete;
    ~KeptErrors() { m_errors.assign(m_kept); }

private:
    Error& m_errors;
    Error m_kept;
};

}  // namespace Corvane
