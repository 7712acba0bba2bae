#include "Interfaces/node/src_napi/data_sending_run.hpp"

#include <algorithm>
#include <utility>

namespace orvik_talvo_client_2_28_20 {

bool DataSendingRun::init(ErrorInfo& error) {
    return mutexInit(_pending_send_mutex, &error) && condInit(_pending_send_cond, &error) &&
           mutexInit(_send_mutex, &error) &&
           std::ranges::all_of(_send_turn_changed, [&](UVCondition& changed) { return condInit(changed, &error); });
}

void DataSendingRun::getErrorMsgFailed(ErrorInfo& error) {
    getErrorMsg(AddonError::InvalidIndex, "A previous sendParameterData failed", error);
}

void DataSendingRun::awaitPieces() {
    const ScopedLock lock(_pending_send_mutex);
    if (!_pending_send_cond.waitUnlessStopped(_pending_send_mutex, [this] { return _pending_send_count == 0; })) {
        fail();
    }
}

void DataSendingRun::open(std::size_t parameterCount) {
    _param_data_sent.assign(parameterCount, false);
    _sending_data = true;
}

void DataSendingRun::close() {
    _has_lost_pieces = _has_lost_pieces || _sending_data;
    _sending_data = false;
    _send_failed = false;
}

bool DataSendingRun::reportLoss(ErrorInfo& error) {
    if (!std::exchange(_has_lost_pieces, false)) {
        return true;
    }
    getErrorMsg(
        AddonError::InvalidIndex,
        "An earlier execution has used up the pieces of sendParameterData without storing them: send them again",
        error);
    return false;
}

bool DataSendingRun::mark(std::size_t index) {
    const bool isFirst = !_param_data_sent[index];
    _param_data_sent[index] = true;
    return isFirst;
}

std::uint32_t DataSendingRun::announcePiece() {
    const ScopedLock lock(_pending_send_mutex);
    ++_pending_send_count;
    return _send_next_seq++;
}

DataSendingRun::Turn::Turn(DataSendingRun& run, std::uint32_t sequenceNumber) : m_run(run) {
    const ScopedLock lock(run._send_mutex);
    m_hasCome = run._send_turn_changed[sequenceNumber % kTurnConditions].waitUnlessStopped(
        run._send_mutex, [&] { return run._send_turn == sequenceNumber; });
}

DataSendingRun::Turn::~Turn() {
    if (!m_hasSucceeded) {
        m_run.fail();
    }
    if (m_hasCome) {
        const ScopedLock lock(m_run._send_mutex);
        m_run._send_turn_changed[++m_run._send_turn % kTurnConditions].broadcast();
    }
    const ScopedLock lock(m_run._pending_send_mutex);
    if (--m_run._pending_send_count == 0) {
        m_run._pending_send_cond.broadcast();
    }
}

}  // namespace orvik_talvo_client_2_28_20
