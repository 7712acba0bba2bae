// Single parameters of a statement: reading one after an execution, and sending one in pieces before it.

#include <exception>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"
#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/js_conversion.hpp"
#include "Interfaces/node/src_napi/js_value.hpp"
#include "Interfaces/node/src_napi/statement.hpp"

namespace orvik_talvo_client_2_28_20 {

/// What reads a value of the last execution. The first piece for the next one drops all values, and doesn't wait for
/// the calls that are queued.
struct Statement::ReadParameterBaton : Call {
    std::int32_t index = 0;
    bool hasOpenRun = false;
};

struct Statement::GetParameterValueBaton : ReadParameterBaton {
    std::uint32_t execGeneration = 0;
    dqapi_native_type nativeType = NATIVE_NULL;
    Parameter value;  ///< A copy, since the after step doesn't hold the lock that guards the original.
};

struct Statement::GetParamDataBaton : ReadParameterBaton {
    GetDataRange range;
    std::string_view bytesRead;
};

struct Statement::SendParameterDataBaton : Call {
    std::int32_t index = 0;
    std::string_view data;
    /// What `data` points to in a queued call: JavaScript may do anything to its buffer meanwhile.
    std::vector<char> copy;
    std::uint32_t sequenceNumber = 0;
    std::uint32_t queryOrBatchGeneration = 0;

    /// False when there is no memory for a copy.
    bool takePiece(const Napi::Value& buffer, bool isQueued) {
        const std::span<char> bytes = bytesOfBuffer(buffer);
        data = {bytes.data(), bytes.size()};
        try {
            if (isQueued) {
                copy.assign(bytes.begin(), bytes.end());
                data = {copy.data(), copy.size()};
            }
        } catch (const std::exception&) {
            return false;
        }
        return true;
    }
};

namespace {

/// Fetches a value that didn't fit the buffer of the execution: a large object, which has none, or one that is longer
/// than its description says. A failure leaves `value` as it was, or the next call would take it for empty.
bool completeValue(dqapi_stmt* stmt, std::int32_t index, dqapi_native_type type, Parameter& value) {
    if (value.isNull != 0 || !isCut(value.record(), value.length)) {
        return true;
    }
    const std::size_t size = type == NATIVE_LONG_NVARCHAR  ? value.length * 4 + 1
                             : type == NATIVE_LONG_VARCHAR ? value.length + 1
                                                           : value.length;
    Parameter whole;
    whole.type = value.type;
    char* const buffer = whole.allocate(size);
    while (whole.length < value.length) {
        const std::int32_t bytesRead =
            g_api.vexel_get_param_data(stmt, index, whole.length, buffer + whole.length, size - whole.length);
        if (bytesRead < 0) {
            return false;
        }
        if (bytesRead == 0) {
            break;
        }
        whole.length += bytesRead;
    }
    if (parameterIsLob(type) || whole.length == value.length) {  // that of a large object may count characters
        value = std::move(whole);
    }
    return true;
}

}  // namespace

/// The first argument has passed as a number.
bool Statement::checkParameterIndex(Arguments info, std::int32_t& index, int callbackIndex, IndexOf target) {
    index = info[0].As<Napi::Number>().Int32Value();
    const bool isDescribed = index >= 0 && index < std::ssize(_param_infos);
    const bool hasValue = index >= 0 && std::cmp_less(index, _param_count.load());
    if (_stmt != nullptr && (hasValue || (isDescribed && target == IndexOf::Description))) {
        return true;
    }
    const bool isTooEarly = _stmt == nullptr || isDescribed;
    throwError(info, AddonError::InvalidIndex,
               isTooEarly ? "The statement has not been executed yet." : "Invalid parameter index.", callbackIndex);
    return false;
}

// Length and NULL

bool Statement::checkIndicatorCall(Arguments info, const char* usage, std::int32_t& index) {
    clearWarnings();
    return checkParameters(info, usage, {JS_NUMBER}, Callback::Never) &&
           checkStatement(info, kNoCallback, WhileExecuting::Allowed) &&
           checkParameterIndex(info, index, kNoCallback, IndexOf::Value);
}

Napi::Value Statement::getParameterLength(Arguments info) {
    std::int32_t index = 0;
    if (!checkIndicatorCall(info, "getParameterLength(paramIndex)", index)) {
        return {};
    }
    const ConnectionLock lock(_connection.get());
    return Napi::Number::New(info.Env(), static_cast<double>(_params[index].length));
}

Napi::Value Statement::isParameterNull(Arguments info) {
    std::int32_t index = 0;
    if (!checkIndicatorCall(info, "isParameterNull(paramIndex)", index)) {
        return {};
    }
    const ConnectionLock lock(_connection.get());
    return Napi::Boolean::New(info.Env(), _params[index].isNull != 0);
}

// getParameterValue

Napi::Value Statement::getParameterValue(Arguments info) {
    clearWarnings();
    const CheckedArguments arguments =
        checkParameters(info, "getParameterValue(paramIndex[, callback])", {JS_NUMBER, optionalArgument(JS_FUNCTION)});
    auto baton = std::make_unique<GetParameterValueBaton>();
    if (!arguments || !checkParameterIndex(info, baton->index, arguments.callbackIndex, IndexOf::Value) ||
        !checkStatement(info, arguments.callbackIndex, WhileExecuting::Refused)) {
        return {};
    }
    baton->hasOpenRun = _run.isOpen();
    baton->execGeneration = _exec_generation;
    baton->nativeType = _param_infos[baton->index].native_type;
    return startOperation(info, arguments.callbackIndex,
                          Steps{&Statement::getParamValueWork, &Statement::getParamValueAfter}, _connection->lane(),
                          std::move(baton));
}

bool Statement::beginReading(const ConnectionLock& lock, const ReadParameterBaton& baton, ErrorInfo& error) {
    if (!beginWork(lock, error)) {
        return false;
    }
    if (_run.isOpen() && !baton.hasOpenRun) {
        getErrorMsg(AddonError::ExecInProgress, error);
        return false;
    }
    return true;
}

void Statement::getParamValueWork(ErrorInfo& error, GetParameterValueBaton& baton) {
    const StatementThread thread(*this);
    const ConnectionLock lock(baton.connection.get());
    if (!beginReading(lock, baton, error)) {
        return;
    }
    Parameter& value = _params[baton.index];
    if (value.isStreamedMarker()) {
        return;  // its length is not that of any value
    }
    if (!completeValue(_stmt, baton.index, baton.nativeType, value)) {
        getFailureMsg(baton.connection->handle(), error);
    } else if (checkNotCut(value.record(), error)) {
        baton.value = value.copy();
    }
}

Napi::Value Statement::getParamValueAfter(ErrorInfo& error, GetParameterValueBaton& baton, Napi::Env env) {
    endOperation();
    if (error.failed() || !canRunJavaScript(env)) {
        return {};
    }
    if (_safe_concurrent && (_is_executing || _exec_generation != baton.execGeneration)) {
        getErrorMsg(AddonError::ExecInProgress, error);
        return {};
    }
    return getReturnValue(env, baton.value.record(), baton.nativeType, error);
}

// getData

Napi::Value Statement::getData(Arguments info) {
    clearWarnings();
    const CheckedArguments arguments =
        checkParameters(info, "getData(paramIndex, dataOffset, buffer, bufferOffset, length[, callback])",
                        {JS_NUMBER, JS_NUMBER, JS_BUFFER, JS_NUMBER, JS_NUMBER, optionalArgument(JS_FUNCTION)});
    auto baton = std::make_unique<GetParamDataBaton>();
    if (!arguments || !checkParameterIndex(info, baton->index, arguments.callbackIndex, IndexOf::Value) ||
        !checkStatement(info, arguments.callbackIndex, WhileExecuting::Allowed) ||
        !baton->range.read(info, arguments.callbackIndex, /*leastLength=*/0)) {
        return {};
    }
    baton->hasOpenRun = _run.isOpen();
    return startOperation(info, arguments.callbackIndex, Steps{&Statement::getDataWork, &Statement::getDataAfter},
                          _connection->lane(), std::move(baton));
}

void Statement::getDataWork(ErrorInfo& error, GetParamDataBaton& baton) {
    const StatementThread thread(*this);
    const ConnectionLock lock(baton.connection.get());
    if (!beginReading(lock, baton, error)) {
        return;
    }
    const std::span<char> room = baton.range.room();
    const std::int32_t bytesRead =
        g_api.vexel_get_param_data(_stmt, baton.index, baton.range.dataOffset(), room.data(), room.size());
    if (bytesRead < 0) {
        getFailureMsg(baton.connection->handle(), error);
    } else {
        baton.bytesRead = {room.data(), static_cast<std::size_t>(bytesRead)};
    }
}

Napi::Value Statement::getDataAfter(ErrorInfo& error, GetParamDataBaton& baton, Napi::Env env) {
    endOperation();
    if (error.failed() || !baton.range.deliver(baton.bytesRead, error)) {
        return {};
    }
    return Napi::Number::New(env, static_cast<double>(baton.bytesRead.size()));
}

// sendParameterData

Napi::Value Statement::sendParameterData(Arguments info) {
    clearWarnings();
    const CheckedArguments arguments =
        checkParameters(info, "sendParameterData(columnIndex, buffer[, callback])",
                        {JS_NUMBER, JS_UNDEFINED | JS_NULL | JS_BUFFER, optionalArgument(JS_FUNCTION)});
    auto baton = std::make_unique<SendParameterDataBaton>();
    if (!arguments || !checkParameterIndex(info, baton->index, arguments.callbackIndex, IndexOf::Description) ||
        !checkStatement(info, arguments.callbackIndex, WhileExecuting::Refused)) {
        return {};
    }
    ErrorInfo error;
    if (_run.hasFailed()) {
        DataSendingRun::getErrorMsgFailed(error);
    } else if (!_run.isOpen() && !openDataSendingRun(baton->index, error)) {
        _run.fail();  // or the next piece would pass for the first
    }
    if (error.failed()) {
        throwError(info, error, arguments.callbackIndex);
        return {};
    }
    if (info[1].IsBuffer() && !baton->takePiece(info[1], arguments.hasCallback())) {
        _run.fail();  // the value would lack this piece
        throwError(info, AddonError::AllocationFailed, arguments.callbackIndex);
        return {};
    }
    baton->queryOrBatchGeneration = _query_or_batch_generation;
    baton->sequenceNumber = _run.announcePiece();
    return startOperation(info, arguments.callbackIndex,
                          Steps{&Statement::sendParameterDataWork, &Statement::sendParameterDataAfter}, Lane{},
                          std::move(baton));
}

/// The only time that a piece makes the JavaScript thread wait for the connection.
bool Statement::openDataSendingRun(std::int32_t index, ErrorInfo& error) {
    const ConnectionLock lock(_connection.get());
    dqapi_connection* const handle = _connection->handle();
    // The reset ends the cursor, and frees the row that a `getValue` between its two steps points to.
    closeResultSets();
    releaseResultSets();
    _run.open(_param_infos.size());
    if (g_api.vexel_reset(_stmt) == 0) {
        getFailureMsg(handle, error);
        return false;
    }
    ParameterDescriptions descriptions;
    const bool isDescribed = describeParameters(handle, _stmt, descriptions, error);
    _params = emptyValues(descriptions);
    _param_count = _params.size();
    return isDescribed && bindParameter(handle, _stmt, _params, index, error);
}

void Statement::sendParameterDataWork(ErrorInfo& error, SendParameterDataBaton& baton) {
    const std::vector<char> copy = std::move(baton.copy);  // freed here rather than on the JavaScript thread
    const StatementThread thread(*this);
    DataSendingRun::Turn turn(_run, baton.sequenceNumber);
    if (!turn.hasCome()) {
        getErrorMsg(AddonError::NotConnected, error);
    } else if (checkPieceIsWanted(baton, error) && sendPiece(baton, error)) {
        turn.succeed();
    }
}

/// An `exec` waits for the pieces that were called before it; the other two executions turn them away.
bool Statement::checkPieceIsWanted(const SendParameterDataBaton& baton, ErrorInfo& error) const {
    if (_run.hasFailed()) {
        DataSendingRun::getErrorMsgFailed(error);
        return false;
    }
    const bool isOvertaken = _is_query_or_batch || _query_or_batch_generation != baton.queryOrBatchGeneration;
    // Only without the safety checks can an execution have closed the run that the piece was meant for.
    if ((_safe_concurrent && isOvertaken) || !_run.isOpen()) {
        getErrorMsg(AddonError::ExecInProgress, error);
        return false;
    }
    return true;
}

bool Statement::sendPiece(const SendParameterDataBaton& baton, ErrorInfo& error) {
    const ConnectionLock lock(baton.connection.get());
    // A piece leaves the connection's deferred jobs alone: it may overtake queued calls, which they must come after.
    if (!checkHandle(lock, error) || !checkPieceIsWanted(baton, error)) {
        return false;
    }
    // An empty piece only matters as the first: it makes the value empty instead of missing.
    const bool isFirst = _run.mark(baton.index);
    const char* const data = baton.data.empty() ? nullptr : baton.data.data();
    if ((data != nullptr || isFirst) && g_api.vexel_send_param_data(_stmt, baton.index, data, baton.data.size()) == 0) {
        getFailureMsg(baton.connection->handle(), error);
        return false;
    }
    return true;
}

Napi::Value Statement::sendParameterDataAfter(ErrorInfo&, SendParameterDataBaton&, Napi::Env) {
    endOperation();
    return {};
}

}  // namespace orvik_talvo_client_2_28_20
