// The book-keeping of parameter values that are sent in pieces.
//
// A run is opened by the first piece after an execution and closed by the next execution, which uses the pieces up.
// Pieces line up behind no connection: they are numbered on the JavaScript thread, and each waits for its turn on
// whichever worker took it. Once one has failed, so do the later ones and the execution, so that no value is ever
// stored cut. An execution that is repeated without the pieces fails too, once: the program believes that they are
// there.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "Interfaces/node/src_napi/uv_mutex.hpp"

namespace orvik_talvo_client_2_28_20 {

class DataSendingRun {
public:
    bool init(ErrorInfo& error);

    // Any thread

    bool isOpen() const { return _sending_data; }
    bool hasFailed() const { return _send_failed; }
    void fail() { _send_failed = true; }

    /// The error of whatever comes after a failed piece.
    static void getErrorMsgFailed(ErrorInfo& error);

    /// Waits until all announced pieces are done. When the pool is stopped instead, they are lost and the run fails.
    void awaitPieces();

    // Under the connection's lock

    void open(std::size_t parameterCount);

    /// The pieces are gone, and count as lost until an execution succeeds.
    void close();

    /// An execution has succeeded, with the pieces or without.
    void forgetLoss() { _has_lost_pieces = false; }

    /// Before an execution that only announces pieces: false, with an error, if the ones sent before were lost.
    bool reportLoss(ErrorInfo& error);

    /// Which parameters have got a piece; null outside a run.
    const std::vector<bool>* marks() const { return _sending_data ? &_param_data_sent : nullptr; }

    /// Notes a piece for a parameter of the open run. Returns whether it is the first.
    bool mark(std::size_t index);

    // JavaScript thread

    /// The sequence number of a new piece, which must then take its `Turn`.
    std::uint32_t announcePiece();

    /// The time during which one piece is sent. It begins when all earlier pieces are done; take the connection's lock
    /// only afterwards.
    class Turn {
    public:
        Turn(DataSendingRun& run, std::uint32_t sequenceNumber);
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;
        ~Turn();

        /// False when the pool was stopped before the turn came.
        bool hasCome() const { return m_hasCome; }

        /// Unless this is called, the end of the turn makes the run fail.
        void succeed() { m_hasSucceeded = true; }

    private:
        DataSendingRun& m_run;
        bool m_hasCome;
        bool m_hasSucceeded = false;
    };

private:
    /// A piece sleeps on the condition that its number picks, so that the end of a turn wakes its successor and not
    /// every waiting worker.
    static constexpr std::uint32_t kTurnConditions = 16;

    std::atomic<bool> _sending_data = false;
    std::atomic<bool> _send_failed = false;
    std::vector<bool> _param_data_sent;
    bool _has_lost_pieces = false;

    // The numbers go on from run to run, and may wrap: no piece can be left waiting for a turn that never comes.
    std::uint32_t _send_next_seq = 0;
    UVMutex _send_mutex;
    UVCondition _send_turn_changed[kTurnConditions];
    std::uint32_t _send_turn = 0;

    UVMutex _pending_send_mutex;
    UVCondition _pending_send_cond;
    std::uint64_t _pending_send_count = 0;
};

}  // namespace orvik_talvo_client_2_28_20
