// The errors and the warnings of one object of a connection.
#pragma once

#include "Interfaces/Corvane/impl/errors/Error.hpp"

namespace Corvane {

/// Used by one thread at a time. No operation throws. `keepLastAtEnd` is that of `Error::addErrorCollection`.
struct Diagnostics {
    Diagnostics(zemtc::allocator& allocator, bool useWarningAPI, bool useEnhancedWarnings) noexcept
        : errors(allocator),
          warnings(allocator),
          warningAPIEnabled(useWarningAPI),
          enhancedWarnings(useEnhancedWarnings) {}

    /// Clears the warnings only when the warning API is on.
    void clear() noexcept {
        errors.clear();
        if (warningAPIEnabled) {
            warnings.clear();
        }
    }

    /// For errors that were made good: with enhanced warnings as `Warns::downgradeFromErrors`, otherwise as `clear`.
    void downgradeToWarnings(bool keepLastAtEnd) noexcept;

    /// Merges the outcome of a sub-operation and takes over its warnings. With `takeErrors` its errors replace the own
    /// ones, which are downgraded first; without, its errors are downgraded and its warnings are cleared afterwards.
    void downgradeToWarnings(Diagnostics& source, bool takeErrors, bool keepLastAtEnd) noexcept;

    /// Copies the failure of `source` unless there is one here, and likewise the warnings.
    void assignIfDestEmpty(const Diagnostics& source) noexcept;

    /// Whether there is a warning to report and no failure.
    bool isWarning() const noexcept;

    Error errors;
    Warns warnings;
    bool warningAPIEnabled;  ///< Warnings go to `warnings`; otherwise they stand among the errors.
    bool enhancedWarnings;   ///< Errors that were made good become warnings; otherwise they are dropped.
};

}  // namespace Corvane
