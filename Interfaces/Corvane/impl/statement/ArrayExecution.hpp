#pragma once

#include <cstdint>

#include "include/Corvane.h"
#include "zemt/vector.hpp"

namespace Corvane {

class Attempts;
class PreparedStatement;
class ReplyPacket;
class RowOutcomes;
struct ReplyContents;
class StatementRequest;

/// One execution of all rows of a statement's bound arrays, on one session. Rows are converted straight into a packet,
/// which is sent when it is full. Under auto-commit each packet commits on its own.
class ArrayExecution {
public:
    /// The statement is prepared, and has begun an execution of its row array size.
    ArrayExecution(PreparedStatement& statement, std::uint32_t timeout) noexcept;

    /// Leaves a status for each row, and an error for each that was not executed. Doesn't throw.
    Corvane_Retcode run();

private:
    bool check();
    void sendPackets();
    bool fill(const Attempts& attempts, StatementRequest& request);
    bool finishLOBs(const ReplyContents& reply);
    bool takeReply(const Attempts& attempts, const ReplyPacket& reply);

    PreparedStatement& m_statement;
    RowOutcomes& m_outcomes;
    std::uint32_t m_timeout;
    std::uint32_t m_rowCount;

    // The packet at hand. Rows count from 0.
    std::uint32_t m_firstRow = 0;
    std::uint32_t m_nextRow = 0;            ///< The first that it doesn't deal with.
    zemtc::vector<std::uint32_t> m_packet;  ///< Those in between, but for the ones that overflowed.
    bool m_hasBadRow = false;               ///< `m_nextRow` has failed in a way that ends the array.
    bool m_isHeldBack = false;  ///< A large object of another execution keeps its rows from being committed.
};

}  // namespace Corvane
