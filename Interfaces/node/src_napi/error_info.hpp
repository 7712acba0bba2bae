// The record in which a failure travels to the JavaScript thread, and the add-on's own error codes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "Interfaces/node/dqapi/dqapi.h"

namespace orvik_talvo_client_2_28_20 {

/// What JavaScript sees as an error's `code`, unless the error is the database's.
enum class AddonError : std::int32_t {
    InvalidObject = -20001,
    InvalidArguments = -20002,
    InvalidIndex = -20003,
    AlreadyConnected = -20004,
    CannotInitializeApi = -20005,
    NotConnected = -20006,
    CannotBindParameters = -20007,
    GeneralError = -20008,
    CannotMakeResultSet = -20009,
    CannotConvertToInt = -20011,
    TooManyParameters = -20013,
    NotEnoughParameters = -20014,
    ResultSetClosed = -20015,
    StatementDropped = -20016,
    AllocationFailed = -20017,
    StringTooLong = -20018,
    InvalidDataType = -20019,
    ResultSetStillOpen = -20020,
    OutOfMemory = -20021,
    InvalidParameterIndex = -20022,
    TooManyConnections = -20023,
    ResultTooLarge = -20024,
    MutexInitFailed = -20025,
    ConditionInitFailed = -20026,
    MutexLockFailed = -20027,
    StatementBusy = -20028,
    ConnectionGone = -20029,
    ConnectionOwnedByPool = -20030,
    ImplicitPropertyInExplicitPool = -20031,
    InvalidPoolProperty = -20032,
    ImplicitPoolInUse = -20033,
    ExplicitPoolInUse = -20034,
    PoolExhausted = -20035,
    NextResultInProgress = -20036,
    AfterLastResult = -20037,
    ExecInProgress = -20038,
    InternalError = -20039,
    InvalidConnectionString = -20040,
    NextInProgress = -20041,
    NoCurrentRow = -20042,
    Utf8ConversionFailed = -20043,
    GetDataWrongType = -20044,
    GetDataOffsetNotAllowed = -20045,
    GetDataOfNull = -20046,
    GetValueInProgress = -20047,
    CannotSwitchUser = -20048,
    VectorTooShort = -20049,
    VectorLengthMismatch = -20050,
    PrototypePollution = -20052,
    CleanInProgress = -20053,
    PrepareInProgress = -20054,
    AbortInProgress = -20055,
};

/// One failure. A record belongs to one thread at a time.
struct ErrorInfo {
    std::int32_t code = 0;
    std::string message;  ///< UTF-8.
    std::string sqlState;

    /// Only the message counts: a code without one is no error.
    bool failed() const { return !message.empty(); }

    /// Empties the texts; the code stays.
    void clearTexts() {
        message.clear();
        sqlState.clear();
    }
};

// The functions that begin with `getErrorMsg` set `error`; they return nothing.

/// The code with its fixed text ("Unknown Error" when it has none) and the SQLSTATE "HY000".
void getErrorMsg(AddonError code, ErrorInfo& error);

/// The code with a text of the caller's and the SQLSTATE "HY000".
void getErrorMsg(AddonError code, std::string message, ErrorInfo& error);

/// The outcome of the last C API call on `connection`; call it before any other. Leaves the record alone when the
/// library has no text.
void getErrorMsg(dqapi_connection* connection, ErrorInfo& error);

/// The same for a call that is known to have failed: a failure without a text becomes `GeneralError`, so that it
/// can't pass for a success.
void getFailureMsg(dqapi_connection* connection, ErrorInfo& error);

/// The argument at `index` (from 0) of a JavaScript function has the wrong type.
void getErrorMsgIP(int index, std::string_view function, std::string_view expected, std::string_view received,
                   ErrorInfo& error);

void getErrorMsgInvalidParam(ErrorInfo& error, std::int64_t index);
void getErrorMsgBindingParam(ErrorInfo& error, std::int64_t index);
void getErrorMsgInvalidPoolProperty(std::string_view property, std::string_view expected, std::string_view received,
                                    ErrorInfo& error);

}  // namespace orvik_talvo_client_2_28_20
