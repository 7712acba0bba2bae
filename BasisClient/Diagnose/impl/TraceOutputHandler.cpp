#include "BasisClient/Diagnose/TraceOutputHandler.hpp"

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace DiagnoseClient {
namespace {

/// Holds one reference of the installed handler.
constinit zemtc::impl::never_destroyed<ContainerClient::SafePointerHolder<TraceBaseOutputHandler>> holder;
/// Serialises those who install and remove handlers; tracing threads never take it.
constinit zemtc::impl::never_destroyed<SynchronizationClient::SystemMutex> handlerMutex;

}  // namespace

TraceBaseOutputHandler::Reference TraceBaseOutputHandler::getOutputHandler() {
    return holder.value.get();
}

TraceBaseOutputHandler::Handle TraceBaseOutputHandler::setOutputHandler(Handle& handler) {
    DIAGNOSE_ASSERT(handler);
    const SynchronizationClient::LockedScope scope(handlerMutex.value);
    Handle previous(holder.value.exchange(handler.detach()));
    TraceStream::flushTrace();
    DIAGNOSE_TRACE(TRACE_BASIS, Debug) << "Tracing initialized";
    return previous;
}

TraceBaseOutputHandler::Handle TraceBaseOutputHandler::resetOutputHandler() {
    const SynchronizationClient::LockedScope scope(handlerMutex.value);
    return Handle(holder.value.reset());
}

}  // namespace DiagnoseClient
