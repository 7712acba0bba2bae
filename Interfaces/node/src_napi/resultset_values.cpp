// How a result set reads its current row.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"
#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/js_conversion.hpp"
#include "Interfaces/node/src_napi/js_value.hpp"
#include "Interfaces/node/src_napi/resultset.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

bool isAbsent(const Napi::Value& value) {
    return (getJSType(value) & (JS_UNDEFINED | JS_NULL)) != 0;
}

/// The options may be any object, the callback among them.
CheckedArguments checkGetValuesArguments(const Napi::CallbackInfo& info) {
    constexpr char kUsage[] = "getValues([options][, callback])";
    CheckedArguments checked = checkParameters(info, kUsage, {});
    const auto refuse = [&](int index, std::uint32_t expected) {
        throwErrorIP(info, index, kUsage, getJSTypeName(expected), getJSTypeName(getJSType(info[index])),
                     checked.callbackIndex);
        checked.passed = false;
    };
    if (info.Length() > 0 && !info[0].IsObject() && !isAbsent(info[0])) {
        refuse(0, JS_OBJECT | JS_FUNCTION);
    } else if (info.Length() > 1 && checked.callbackIndex != 1 && !isAbsent(info[1])) {
        refuse(1, JS_FUNCTION);
    }
    return checked;
}

/// False when a getter threw.
bool readAsArrayOption(const Napi::CallbackInfo& info, bool& asArray) {
    if (info.Length() == 0 || !info[0].IsObject()) {
        return true;
    }
    bool found = false;
    return forEachProperty(info[0].As<Napi::Object>(), [&](const std::string& name, const Napi::Value& value) {
        if (!found && compareString(name, "asArray", false)) {
            found = true;
            convertToBool(value, asArray);
        }
    });
}

}  // namespace

/// For a work step that asks the library for values: they last until the cursor moves. Without `_safe_concurrent` it
/// may have moved since the call, and only later moves matter.
void ResultSet::noteBorrowedValues(Call& call) const {
    call.borrowsValues = true;
    if (!_safe_concurrent) {
        notePosition(call);
    }
}

/// The check of an after step that reads the row.
bool ResultSet::checkRowAfter(const Call& call, unsigned tests, ErrorInfo& error) const {
    return !error.failed() && checkResultSetAfter(call, tests | kAfterLast, error) &&
           (!call.fromMemory || checkBoundColRowValidAfter(call, error));
}

/// Null, with an error, for a value that didn't fit its buffer.
const dqapi_data_value* ResultSet::getBoundOrCachedCol(std::int32_t column, ErrorInfo& error) {
    const dqapi_data_value& value = _cached_rows.getCachedCol(column);
    return checkNotCut(value, error) ? &value : nullptr;
}

Napi::Value ResultSet::convertValue(Napi::Env env, std::int32_t column, const dqapi_data_value* value,
                                    ErrorInfo& error) const {
    return value != nullptr ? getReturnValue(env, *value, _column_infos[column].native_type, error) : env.Undefined();
}

// One value

constinit std::int32_t ResultSet::_max_get_value_async_recurse_depth = 0;
constinit std::atomic<std::int32_t> ResultSet::_get_value_async_recurse_depth = 0;

void ResultSet::setMaxGetValueAsyncRecurseDepth() {
    static constinit bool g_max_get_value_async_recurse_depth_doneGetEnv = false;
    if (std::exchange(g_max_get_value_async_recurse_depth_doneGetEnv, true)) {
        return;
    }
    if (const char* const text =
            SystemClient::Environment::getenv("_ZQB_NODEJS_MAX_RESULT_SET_GET_VALUE_ASYNC_RECURSE_DEPTH")) {
        _max_get_value_async_recurse_depth = std::max(readDecimalPrefix(text), 0);
    }
}

struct ResultSet::GetValueBaton : Call {
    std::int32_t column = 0;
    dqapi_data_value value{};
};

Napi::Value ResultSet::getValue(Arguments info) {
    clearWarnings();
    const CheckedArguments arguments =
        checkParameters(info, "getValue(colIndex[, callback])", {JS_NUMBER, optionalArgument(JS_FUNCTION)});
    const int callbackIndex = arguments.callbackIndex;
    GetValueBaton baton;
    if (!arguments || !checkResultSet(info, callbackIndex, kAfterLast | kNext) ||
        !checkColumnIndex(info, callbackIndex, baton.column)) {
        return info.Env().Undefined();
    }
    baton.fromMemory = _using_bind_col;
    if (baton.fromMemory) {
        if (!checkBoundColRowValid(info, callbackIndex)) {
            return info.Env().Undefined();
        }
        if (!arguments.hasCallback() || _get_value_async_recurse_depth < _max_get_value_async_recurse_depth) {
            return doGetValueUsingBindCol(info, callbackIndex, baton.column);
        }
    } else if (_safe_concurrent && !markGetValueInProgress(baton.column)) {
        throwError(info, AddonError::GetValueInProgress, callbackIndex);
        return info.Env().Undefined();
    }
    if (arguments.hasCallback()) {
        _get_value_async_recurse_depth = 0;
    }
    return run(info, callbackIndex, Steps{&ResultSet::getValueWork, &ResultSet::getValueAfter}, baton);
}

/// A callback runs inside this call.
Napi::Value ResultSet::doGetValueUsingBindCol(Arguments info, int callbackIndex, std::int32_t column) {
    const Napi::Env env = info.Env();
    ErrorInfo error;
    const Napi::Value value = convertValue(env, column, getBoundOrCachedCol(column, error), error);
    if (error.failed()) {
        throwError(info, error, callbackIndex);
    } else if (callbackIndex < 0) {
        return value;
    } else {
        ++_get_value_async_recurse_depth;
        const napi_value arguments[] = {env.Undefined(), value};
        napi_call_function(env, env.Undefined(), info[callbackIndex], std::size(arguments), arguments, nullptr);
    }
    return env.Undefined();
}

bool ResultSet::markGetValueInProgress(std::int32_t column) {
    const ScopedLock lock(_mutex);
    if (_is_getValues_in_progress || _getValue_in_progress_cols[column]) {
        return false;
    }
    _getValue_in_progress_cols[column] = true;
    ++_getValue_in_progress_count;
    return true;
}

void ResultSet::clearGetValueInProgress(std::int32_t column) {
    const ScopedLock lock(_mutex);
    if (column < _column_count) {
        _getValue_in_progress_cols[column] = false;
    }
    --_getValue_in_progress_count;
}

void ResultSet::getValueWork(ErrorInfo& error, GetValueBaton& baton) {
    const ConnectionLock lock(baton.connection);
    if (baton.fromMemory) {
        getErrorMsg(AddonError::InternalError, "Internal Error: ResultSet::getValueWork called when using bind col",
                    error);
        return;
    }
    if (!checkResultSetWork(lock, kAfterLast | kNextResult, error) ||
        (_has_lobs && !baton.connection->doPendingWork(error))) {
        return;
    }
    noteBorrowedValues(baton);
    if (g_api.vexel_get_column(_stmt, baton.column, &baton.value) == 0) {
        getFailureMsg(baton.connection->handle(), error);
    }
}

Napi::Value ResultSet::getValueAfter(ErrorInfo& error, GetValueBaton& baton, Napi::Env env) {
    if (_safe_concurrent && !baton.fromMemory) {
        clearGetValueInProgress(baton.column);
    }
    if (!checkRowAfter(baton, kNext, error)) {
        return env.Undefined();
    }
    return convertValue(env, baton.column, baton.fromMemory ? getBoundOrCachedCol(baton.column, error) : &baton.value,
                        error);
}

// All values

struct ResultSet::GetValuesBaton : Call {
    bool asArray = false;
    std::vector<dqapi_data_value> values;
};

Napi::Value ResultSet::getValues(Arguments info) {
    clearWarnings();
    const CheckedArguments arguments = checkGetValuesArguments(info);
    const int callbackIndex = arguments.callbackIndex;
    GetValuesBaton baton;
    baton.asArray = _as_array_default;
    // The options come before the checks, since a getter may do anything to this object.
    if (!arguments || !readAsArrayOption(info, baton.asArray) ||
        !checkResultSet(info, callbackIndex, kAfterLast | kNext)) {
        return info.Env().Undefined();
    }
    baton.fromMemory = _using_bind_col;
    if (baton.fromMemory) {
        if (!checkBoundColRowValid(info, callbackIndex)) {
            return info.Env().Undefined();
        }
    } else if (_safe_concurrent) {
        if (_is_getValues_in_progress || _getValue_in_progress_count > 0) {
            throwError(info, AddonError::GetValueInProgress, callbackIndex);
            return info.Env().Undefined();
        }
        _is_getValues_in_progress = true;
    }
    return run(info, callbackIndex, Steps{&ResultSet::getValuesWork, &ResultSet::getValuesAfter}, baton);
}

void ResultSet::getValuesWork(ErrorInfo& error, GetValuesBaton& baton) {
    const ConnectionLock lock(baton.connection);
    if (baton.fromMemory) {
        getErrorMsg(AddonError::InternalError,
                    "Internal Error: ResultSet::getValuesWork called when using cached or bound row", error);
        return;
    }
    if (!checkResultSetWork(lock, kAfterLast | kNextResult, error) || !baton.connection->doPendingWork(error)) {
        return;
    }
    noteBorrowedValues(baton);
    baton.values.resize(_column_count);
    std::int32_t column = 0;
    for (dqapi_data_value& value : baton.values) {
        if (g_api.vexel_get_column(_stmt, column++, &value) == 0) {
            getFailureMsg(baton.connection->handle(), error);
            return;
        }
    }
}

Napi::Value ResultSet::getValuesAfter(ErrorInfo& error, GetValuesBaton& baton, Napi::Env env) {
    if (!baton.fromMemory) {
        _is_getValues_in_progress = false;
    }
    if (!checkRowAfter(baton, kNext, error)) {
        return env.Undefined();
    }
    if (_row_maker_result != baton.nextResultCount) {
        if (!_row_maker.setColumns(env, _column_infos)) {
            return env.Undefined();
        }
        _row_maker_result = baton.nextResultCount;
    }
    for (std::int32_t column = 0, count = _column_count; column < count; ++column) {
        const dqapi_data_value* const value =
            baton.fromMemory ? getBoundOrCachedCol(column, error) : &baton.values[column];
        _row_maker.setValue(column, convertValue(env, column, value, error));
        if (error.failed()) {
            return env.Undefined();
        }
    }
    return _row_maker.makeRow(env, baton.asArray);
}

Napi::Value ResultSet::getValuesCanBlock(Arguments info) {
    clearWarnings();
    return checkNoArguments(info) ? Napi::Boolean::New(info.Env(), !(_using_bind_col && _bound_row_valid))
                                  : info.Env().Undefined();
}

Napi::Value ResultSet::setAsArrayDefault(Arguments info) {
    clearWarnings();
    if (checkParameters(info, "setAsArrayDefault(asArray)", {JS_BOOLEAN}, Callback::Never)) {
        convertToBool(info[0], _as_array_default);
    }
    return info.Env().Undefined();
}

// A piece of a value

struct ResultSet::GetDataBaton : Call {
    std::int32_t column = 0;
    GetDataRange range;
    std::string_view bytesRead;
};

Napi::Value ResultSet::getData(Arguments info) {
    constexpr int kCallbackPosition = 5;
    const Napi::Env env = info.Env();
    clearWarnings();
    const CheckedArguments arguments =
        checkParameters(info, "getData(colIndex, dataOffset, buffer, bufferOffset, length[, callback])",
                        {JS_NUMBER, JS_NUMBER, JS_BUFFER, JS_NUMBER, JS_NUMBER, optionalArgument(JS_FUNCTION)});
    const int callbackIndex = arguments.isPresent(kCallbackPosition) ? kCallbackPosition : kNoCallback;
    GetDataBaton baton;
    if (!arguments || !checkResultSet(info, callbackIndex, kAfterLast) ||
        !checkColumnIndex(info, callbackIndex, baton.column) ||
        !baton.range.read(info, callbackIndex, /*leastLength=*/1)) {
        return env.Undefined();
    }
    baton.fromMemory = _using_bind_col;
    if (baton.fromMemory && !checkBoundColRowValid(info, callbackIndex)) {
        return env.Undefined();
    }
    return run(info, callbackIndex, Steps{&ResultSet::getDataWork, &ResultSet::getDataAfter}, baton);
}

void ResultSet::getDataWork(ErrorInfo& error, GetDataBaton& baton) {
    const ConnectionLock lock(baton.connection);
    if (baton.fromMemory) {
        getErrorMsg(AddonError::InternalError,
                    "Internal Error: ResultSet::getDataWork should not be called when use_bound_col", error);
        return;
    }
    if (!checkResultSetWork(lock, kAfterLast | kNextResult, error) || !baton.connection->doPendingWork(error)) {
        return;
    }
    const std::span<char> room = baton.range.room();
    const std::int32_t bytesRead =
        g_api.vexel_get_data(_stmt, baton.column, baton.range.dataOffset(), room.data(), room.size());
    if (bytesRead < 0) {
        getFailureMsg(baton.connection->handle(), error);
    } else {
        baton.bytesRead = {room.data(), static_cast<std::size_t>(bytesRead)};
    }
}

Napi::Value ResultSet::getDataAfter(ErrorInfo& error, GetDataBaton& baton, Napi::Env env) {
    if (!checkRowAfter(baton, kNoTests, error)) {
        return env.Undefined();
    }
    const std::string_view bytes = baton.fromMemory ? getDataAfterBoundCol(baton, error) : baton.bytesRead;
    if (error.failed() || !baton.range.deliver(bytes, error)) {
        return env.Undefined();
    }
    return Napi::Number::New(env, static_cast<double>(bytes.size()));
}

std::string_view ResultSet::getDataAfterBoundCol(const GetDataBaton& baton, ErrorInfo& error) {
    const dqapi_data_value* const value = getBoundOrCachedCol(baton.column, error);
    if (value == nullptr) {
        return {};
    }
    if (value->type != A_BINARY && value->type != A_STRING) {
        getErrorMsg(AddonError::GetDataWrongType, error);
        return {};
    }
    const std::size_t offset = baton.range.dataOffset();
    if (*value->is_null != 0 || *value->length < offset) {
        return {};
    }
    return std::string_view(value->buffer, *value->length).substr(offset, baton.range.length());
}

// What is known of a value without reading it

Napi::Value ResultSet::getValueLength(Arguments info) {
    dqapi_data_info value{};
    return getDataInfo(info, "getValueLength(colIndex)", value)
               ? Napi::Number::New(info.Env(), static_cast<double>(value.data_size))
               : info.Env().Undefined();
}

Napi::Value ResultSet::isNull(Arguments info) {
    dqapi_data_info value{};
    return getDataInfo(info, "isNull(colIndex)", value) ? Napi::Boolean::New(info.Env(), value.is_null != 0)
                                                        : info.Env().Undefined();
}

/// All of the two methods but their result. On false an error has been thrown.
bool ResultSet::getDataInfo(Arguments info, const char* function, dqapi_data_info& result) {
    clearWarnings();
    std::int32_t column = 0;
    if (!checkParameters(info, function, {JS_NUMBER}, Callback::Never) ||
        !checkResultSet(info, kNoCallback, kAfterLast) || !checkColumnIndex(info, kNoCallback, column)) {
        return false;
    }
    ErrorInfo error;
    if (!_using_bind_col) {
        const ConnectionLock lock(_safe_concurrent ? connection() : nullptr);
        if (g_api.vexel_get_data_info(_stmt, column, &result) == 0) {
            getFailureMsg(connection()->handle(), error);
        }
    } else if (!checkBoundColRowValid(info, kNoCallback)) {
        return false;
    } else if (const dqapi_data_value* const value = getBoundOrCachedCol(column, error)) {
        result = {value->type, *value->is_null, *value->is_null != 0 ? 0 : bytesOf(*value).size()};
    }
    checkError(info.Env(), error);
    return !error.failed();
}

}  // namespace orvik_talvo_client_2_28_20
