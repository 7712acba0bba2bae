// The views on what has been counted: by the client in its profile, and by a server that captures a workload.
#include "Interfaces/Corvane/impl/connection/packets/WorkloadReplayContext.hpp"
#include "Interfaces/Corvane/impl/runtime/Profile.hpp"
#include "include/Corvane.h"

namespace Corvane {
namespace {

using Number = WorkloadReplayContext::Number;

/// The context is null when its owner has lost its internal object.
long long read(const WorkloadReplayContext* context, Number number) noexcept {
    return context != nullptr ? context->get(number) : 0;
}

}  // namespace

using Replay = Corvane_WorkloadReplayContext;

// clang-format off
Corvane_Profile::Corvane_Profile(Profile* profile) : m_profile(profile) {}
void Corvane_Profile::collectCounters() { m_profile->collect(); }
void Corvane_Profile::resetCounters() { m_profile->reset(); }

long long Replay::getCpuTime() const { return read(m_context, Number::CpuTime); }
long long Replay::getWaitTime() const { return read(m_context, Number::WaitTime); }
long long Replay::getMemoryUsed() const { return read(m_context, Number::MemoryUsed); }
long long Replay::getNetworkSendingTime() const { return read(m_context, Number::NetworkSendingTime); }
long long Replay::getNetworkReceivingTime() const { return read(m_context, Number::NetworkReceivingTime); }
long long Replay::getLockWaitDuration() const { return read(m_context, Number::LockWaitDuration); }
long long Replay::getCompileTime() const { return read(m_context, Number::CompileTime); }
long long Replay::getStatementDependencyWaitTime() const { return read(m_context, Number::StatementDependencyWaitTime); }
long long Replay::getExecutionTime() const { return read(m_context, Number::ExecutionTime); }
long long Replay::getExecutionOpenTime() const { return read(m_context, Number::ExecutionOpenTime); }
long long Replay::getExecutionFetchTime() const { return read(m_context, Number::ExecutionFetchTime); }
long long Replay::getExecutionCloseTime() const { return read(m_context, Number::ExecutionCloseTime); }
long long Replay::getServerProcessingTime() const { return read(m_context, Number::ServerProcessingTime); }
long long Replay::getWorkloadReplayRequestStatus() const { return read(m_context, Number::RequestStatus); }
long long Replay::getUpdateTransactionId() const { return read(m_context, Number::UpdateTransactionId); }
// clang-format on

std::uint64_t Corvane_Profile::getCounter(Corvane_ProfileCountValues counter) const {
    return m_profile->getCounter(static_cast<std::size_t>(counter));
}

Replay::Corvane_WorkloadReplayContext(WorkloadReplayContext* context) : m_context(context) {}

const char* Replay::getWorkloadReplayInternalOperationDetails() const {
    return m_context != nullptr ? m_context->getInternalOperationDetails() : nullptr;
}

void Replay::clear() {
    if (m_context != nullptr) {
        m_context->clear();
    }
}

}  // namespace Corvane
