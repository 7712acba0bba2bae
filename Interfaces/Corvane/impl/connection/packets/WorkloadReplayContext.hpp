// How the server has spent one or more requests, as it reports while it captures a workload.
#pragma once

#include <array>
#include <cstdint>

#include "zemt/string.hpp"

namespace Communication::Protocol {
class ReplySegment;
}

namespace Corvane {

/// The numbers are kept as the server sends them.
class WorkloadReplayContext {
public:
    /// A number, by the id of its option in the WORKLOAD REPLAY CONTEXT part.
    enum class Number : std::uint8_t {
        CpuTime = 4,
        WaitTime = 5,
        MemoryUsed = 6,
        NetworkSendingTime = 7,
        NetworkReceivingTime = 8,
        LockWaitDuration = 9,
        CompileTime = 10,
        StatementDependencyWaitTime = 11,
        ExecutionTime = 12,
        ExecutionOpenTime = 13,
        ExecutionFetchTime = 14,
        ExecutionCloseTime = 15,
        RequestStatus = 16,
        ServerProcessingTime = 17,
        UpdateTransactionId = 19,
    };

    static constexpr std::int64_t STATUS_NOT_REPORTED = INT64_MAX;

    /// Makes an empty context.
    WorkloadReplayContext();

    std::int64_t get(Number number) const noexcept { return m_numbers[static_cast<std::size_t>(number)]; }
    const char* getInternalOperationDetails() const noexcept { return m_details.c_str(); }

    void clear() noexcept {
        if (!m_isEmpty) [[unlikely]] {
            makeEmpty();
        }
    }

    /// Adds the times and the memory of `other`, and takes its status, details and transaction id.
    WorkloadReplayContext& operator+=(const WorkloadReplayContext& other);

    /// Takes what a reply reports, which may be nothing: in place of the content, or added as by `+=`. A null segment
    /// changes nothing. Throws `zemtc::bad_alloc` when the details can't be stored.
    void retrieveWorkloadReplayContext(const Communication::Protocol::ReplySegment& segment, bool accumulate);

private:
    void makeEmpty() noexcept;
    void read(const Communication::Protocol::ReplySegment& segment);

    std::array<std::int64_t, static_cast<std::size_t>(Number::UpdateTransactionId) + 1> m_numbers{};
    zemtc::string m_details;
    bool m_isEmpty = true;  ///< Spares the many replies that report nothing all work.
};

}  // namespace Corvane
