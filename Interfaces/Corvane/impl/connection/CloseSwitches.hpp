#pragma once

namespace Corvane {

/// How a connection is closed. Callers use one of the named values in `Close`.
struct CloseSwitches {
    bool commit = false;              ///< End the transaction with COMMIT, not with ROLLBACK.
    bool skipServerRequests = false;  ///< Send nothing.
    bool keepSession = false;         ///< Keep properties, credentials and cookie for a reconnect.
    bool clearPrimary = false;        ///< Forget which session was the primary one.
    bool byApplication = false;       ///< Only such a close leaves the sessions of a pooled connection open.
    bool hasSuccessor = false;        ///< Leave it to the caller to tell of lost writes.
};

namespace Close {
inline constexpr CloseSwitches BY_APPLICATION{.byApplication = true};
inline constexpr CloseSwitches DISCONNECT{.skipServerRequests = true, .byApplication = true};
inline constexpr CloseSwitches FOR_SUCCESSOR{.byApplication = true, .hasSuccessor = true};
inline constexpr CloseSwitches COMMIT_AND_RELEASE{.commit = true, .byApplication = true};
inline constexpr CloseSwitches FOR_RECONNECT{.skipServerRequests = true, .keepSession = true, .clearPrimary = true};
inline constexpr CloseSwitches AFTER_FAILURE{.skipServerRequests = true};
/// Before a new connect, and in the destructor.
inline constexpr CloseSwitches IMPLICIT{};
}  // namespace Close

}  // namespace Corvane
