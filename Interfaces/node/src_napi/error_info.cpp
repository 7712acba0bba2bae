#include "Interfaces/node/src_napi/error_info.hpp"

#include <cstring>
#include <initializer_list>
#include <utility>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

const char* fixedText(AddonError code) {
    // clang-format off
    switch (code) {
    case AddonError::InvalidObject: return "Invalid Object";
    case AddonError::InvalidArguments: return "Invalid Arguments";
    case AddonError::InvalidIndex: return "Invalid Index";
    case AddonError::AlreadyConnected: return "Already Connected";
    case AddonError::CannotInitializeApi: return "Can't initialize DQAPI";
    case AddonError::NotConnected: return "No Connection Available (the connection may not have been successfully connected, was already disconnected, or was disconnected while this operation was in progress)";
    case AddonError::CannotBindParameters: return "Cannot bind parameter(s)";
    case AddonError::GeneralError: return "An error occurred";
    case AddonError::CannotMakeResultSet: return "Error making result set Object";
    case AddonError::TooManyParameters: return "Too many parameters for the SQL statement";
    case AddonError::NotEnoughParameters: return "Not enough parameters for the SQL statement";
    case AddonError::ResultSetClosed: return "ResultSet is closed";
    case AddonError::StatementDropped: return "Statement is dropped";
    case AddonError::AllocationFailed: return "Allocation Failed";
    case AddonError::StringTooLong: return "String is too long";
    case AddonError::InvalidDataType: return "Invalid data type";
    case AddonError::OutOfMemory: return "Out of memory";
    case AddonError::InvalidParameterIndex: return "Invalid parameter index.";
    case AddonError::TooManyConnections: return "Too many connections";
    case AddonError::ResultTooLarge: return "Result set data size was larger than resultSetArrayLimitMB";
    case AddonError::MutexInitFailed: return "Failed to initialize the mutex";
    case AddonError::StatementBusy: return "Can't drop the statement with concurrent operation(s) outstanding";
    case AddonError::ConnectionOwnedByPool: return "Connections owned by pools can't be connected directly";
    case AddonError::ImplicitPropertyInExplicitPool: return "Use of both styles of pooling is not supported. Implicit pooling connection properties cannot be used in explicit API pool";
    case AddonError::ImplicitPoolInUse: return "Use of both styles of pooling is not supported. Implicit pool is already used";
    case AddonError::ExplicitPoolInUse: return "Use of both styles of pooling is not supported. Explicit API pool is already used";
    case AddonError::PoolExhausted: return "Unable to create connection, the maxConnectedOrPool limit has been reached";
    case AddonError::NextResultInProgress: return "Invalid ResultSet method call since ResultSet.nextResult is in progress";
    case AddonError::AfterLastResult: return "The result set is after the last result set due to calls to nextResult";
    case AddonError::ExecInProgress: return "Invalid Statement method call since Statement.exec, execBatch or execQuery is in progress";
    case AddonError::InternalError: return "Internal Error";
    case AddonError::NextInProgress: return "Invalid ResultSet method call since ResultSet.next is in progress";
    case AddonError::NoCurrentRow: return "The result set is not positioned on a valid row";
    case AddonError::Utf8ConversionFailed: return "Conversion of column to UTF8 failed";
    case AddonError::GetDataWrongType: return "Can only use 'getData' to get data for a STRING, BINARY or LOB column";
    case AddonError::GetDataOffsetNotAllowed: return "Can only use 'getData' with a non-zero offset with a variable length type";
    case AddonError::GetDataOfNull: return "Cannot get data from a column that has a NULL value";
    case AddonError::GetValueInProgress: return "Invalid ResultSet.getValue[s] method call since ResultSet.getValue[s] is in progress for the same column";
    case AddonError::CannotSwitchUser: return "Switching users is not supported for the authentication type used on this connection";
    case AddonError::VectorTooShort: return "Cannot read the vecs length for a REAL_VECTOR or HALF_VECTOR as there is less than 4 bytes";
    case AddonError::VectorLengthMismatch: return "The vecs length for a REAL_VECTOR or HALF_VECTOR is inconsistent with the number of elements";
    case AddonError::CleanInProgress: return "Invalid Connection method call since Connection.clean is in progress";
    case AddonError::PrepareInProgress: return "Invalid Connection method call since Connection.prepare is in progress";
    case AddonError::AbortInProgress: return "Invalid Connection method call since Connection.abort is in progress";
    default: return "Unknown Error";
    }
    // clang-format on
}

std::string join(std::initializer_list<std::string_view> pieces) {
    std::string text;
    for (std::string_view piece : pieces) {
        text += piece;
    }
    return text;
}

}  // namespace

void getErrorMsg(AddonError code, ErrorInfo& error) {
    getErrorMsg(code, fixedText(code), error);
}

void getErrorMsg(AddonError code, std::string message, ErrorInfo& error) {
    error = {static_cast<std::int32_t>(code), std::move(message), "HY000"};
}

void getErrorMsg(dqapi_connection* connection, ErrorInfo& error) {
    const std::size_t length = g_api.vexel_error_length(connection);
    if (length == 0) {
        return;
    }
    // The length need not count the NUL. Both texts have another one after the room that the library is given.
    std::string message(length + 1, '\0');
    char sqlState[7] = {};
    g_api.vexel_sqlstate(connection, sqlState, sizeof sqlState - 1);
    const std::int32_t code = g_api.vexel_error(connection, message.data(), message.size());
    message.resize(std::strlen(message.c_str()));
    error = {code, std::move(message), sqlState};
}

void getFailureMsg(dqapi_connection* connection, ErrorInfo& error) {
    getErrorMsg(connection, error);
    if (!error.failed()) {
        getErrorMsg(AddonError::GeneralError, error);
    }
}

void getErrorMsgIP(int index, std::string_view function, std::string_view expected, std::string_view received,
                   ErrorInfo& error) {
    getErrorMsg(AddonError::InvalidArguments,
                join({"Invalid parameter ", std::to_string(index + 1), " for function '", function, "': expected ",
                      expected, ", received ", received, "."}),
                error);
}

void getErrorMsgInvalidParam(ErrorInfo& error, std::int64_t index) {
    getErrorMsg(AddonError::InvalidArguments, join({"Invalid argument(", std::to_string(index), ")."}), error);
}

void getErrorMsgBindingParam(ErrorInfo& error, std::int64_t index) {
    getErrorMsg(AddonError::CannotBindParameters, join({"Cannot bind parameter(", std::to_string(index), ")."}), error);
}

void getErrorMsgInvalidPoolProperty(std::string_view property, std::string_view expected, std::string_view received,
                                    ErrorInfo& error) {
    getErrorMsg(
        AddonError::InvalidPoolProperty,
        join({"Invalid pool property value for '", property, "': expected ", expected, ", received ", received, "."}),
        error);
}

}  // namespace orvik_talvo_client_2_28_20
