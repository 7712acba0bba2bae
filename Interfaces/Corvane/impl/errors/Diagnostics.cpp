#include "Interfaces/Corvane/impl/errors/Diagnostics.hpp"

namespace Corvane {

void Diagnostics::downgradeToWarnings(bool keepLastAtEnd) noexcept {
    if (enhancedWarnings) {
        warnings.downgradeFromErrors(errors, keepLastAtEnd);
    } else {
        clear();
    }
}

void Diagnostics::downgradeToWarnings(Diagnostics& source, bool takeErrors, bool keepLastAtEnd) noexcept {
    if (!takeErrors) {
        source.downgradeToWarnings(keepLastAtEnd);
    }
    if (&source == this) {
        return;
    }
    if (takeErrors) {
        downgradeToWarnings(keepLastAtEnd);
        errors.assign(source.errors);
    }
    if (warningAPIEnabled && source.warnings.getErrorCode() != 0) {
        if (const Error::List stored = source.warnings.getErrorDetails()) {
            warnings.addErrorCollection(*stored, keepLastAtEnd, false);
        }
    }
    if (!takeErrors) {
        source.warnings.clear();
    }
}

void Diagnostics::assignIfDestEmpty(const Diagnostics& source) noexcept {
    if (source.errors && !errors) {
        errors.assign(source.errors);
    }
    if (source.warnings.getErrorCode() != 0 && warnings.getErrorCode() == 0) {
        warnings.assign(source.warnings);
    }
}

bool Diagnostics::isWarning() const noexcept {
    if (warningAPIEnabled) {
        return !errors && warnings.getErrorCode() != 0;
    }
    return errors.getSeverity() == ErrorDetails::Warning;
}

}  // namespace Corvane
