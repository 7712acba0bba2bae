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

    // The uses of these two, by names that say what happens. All are without `keepLastAtEnd`.

    /// For errors that no longer count, because they were made good or a new operation begins. With enhanced warnings
    /// those that can be downgraded become warnings; otherwise both lists are cleared.
    void dropOrDowngradeErrors() noexcept { downgradeToWarnings(/*keepLastAtEnd=*/false); }
    /// For the errors of a sub-operation that fail this one too: they replace the own ones. Its warnings are added.
    void replaceErrorsBy(Diagnostics& source) noexcept {
        downgradeToWarnings(source, /*takeErrors=*/true, /*keepLastAtEnd=*/false);
    }
    /// For a sub-operation whose errors don't matter: they are dropped or downgraded, and its warnings move here.
    void takeWarningsOf(Diagnostics& source) noexcept {
        downgradeToWarnings(source, /*takeErrors=*/false, /*keepLastAtEnd=*/false);
    }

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
