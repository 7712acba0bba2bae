// How operations end: what a reply with errors and an exception become.
#pragma once

#include <new>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {

/// Returns the result of a request as its caller sees it: a reply that has brought an error is a failure.
inline Corvane_Retcode judged(Corvane_Retcode result, const Diagnostics& diagnostics) noexcept {
    return succeeded(result) && diagnostics.errors ? CORVANE_NOT_OK : result;
}

/// Returns what `operation` returns. An exception gives CORVANE_NOT_OK, and in `errors` the memory error or the error
/// for an unhandled exception.
template <class Operation>
Corvane_Retcode guarded(ConnectionItem& item, Error& errors, Operation&& operation) {
    try {
        return operation();
    } catch (const zemtc::bad_alloc&) {
        errors.addMemoryAllocationFailed();
    } catch (const zemtc::exception& exception) {
        errors.setUnexpectedException(item, exception, ErrorCode::UnhandledException);
    } catch (const std::bad_alloc&) {
        errors.addMemoryAllocationFailed();
    }
    return CORVANE_NOT_OK;
}

}  // namespace Corvane
