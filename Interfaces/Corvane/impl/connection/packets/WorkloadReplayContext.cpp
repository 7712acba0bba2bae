#include "Interfaces/Corvane/impl/connection/packets/WorkloadReplayContext.hpp"

#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "protocol/Segment.hpp"
#include "protocol/SessionParts.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using Number = WorkloadReplayContext::Number;

constexpr std::size_t indexOf(auto id) noexcept {
    return static_cast<std::size_t>(id);
}

}  // namespace

WorkloadReplayContext::WorkloadReplayContext() : m_details(clientlib_allocator()) {
    m_numbers[indexOf(Number::RequestStatus)] = STATUS_NOT_REPORTED;
}

void WorkloadReplayContext::makeEmpty() noexcept {
    *this = WorkloadReplayContext();
}

WorkloadReplayContext& WorkloadReplayContext::operator+=(const WorkloadReplayContext& other) {
    if (m_isEmpty && other.m_isEmpty) {
        return *this;
    }
    m_details = other.m_details;
    for (std::size_t i = 0; i < m_numbers.size(); ++i) {
        const bool isSum = i != indexOf(Number::RequestStatus) && i != indexOf(Number::UpdateTransactionId);
        // Unsigned, since the server's numbers may overflow.
        const auto before = static_cast<std::uint64_t>(isSum ? m_numbers[i] : 0);
        m_numbers[i] = static_cast<std::int64_t>(before + static_cast<std::uint64_t>(other.m_numbers[i]));
    }
    m_isEmpty = false;
    return *this;
}

void WorkloadReplayContext::retrieveWorkloadReplayContext(const Communication::Protocol::ReplySegment& segment,
                                                          bool accumulate) {
    if (!segment.isValid()) {
        return;
    }
    if (accumulate) {
        WorkloadReplayContext reported;
        reported.read(segment);
        *this += reported;
    } else {
        clear();
        read(segment);
    }
}

void WorkloadReplayContext::read(const Communication::Protocol::ReplySegment& segment) {
    for (Part part = segment.getFirstPart(); part.isValid(); part = segment.GetNextPart(part)) {
        if (part.getPartKind() != PartKindEnum::WORKLOAD_REPLAY_CONTEXT) {
            continue;
        }
        m_isEmpty = false;
        for (WorkloadReplayContextPart options(part); options.nextLine() == PI_OK;) {
            for (bool more = options.firstOption(); more; more = options.nextOption() == PI_OK) {
                const WorkloadReplayContextEnum id = options.getOptionID();
                if (id == WorkloadReplayContextEnum::InternalOperationDetails) {
                    std::uint32_t length = 0;
                    const char* const text = options.getOptionStringValue(length);
                    m_details.assign(text != nullptr ? text : "", length);
                } else if (id >= WorkloadReplayContextEnum::FirstMeasurement && indexOf(id) < m_numbers.size()) {
                    m_numbers[indexOf(id)] = options.getOptionBigIntValue();
                }
            }
        }
    }
}

}  // namespace Corvane
