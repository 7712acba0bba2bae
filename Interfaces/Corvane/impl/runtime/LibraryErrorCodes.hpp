// The codes of the exceptions that the client's inner layers throw. What an application reads from its error handle
// comes from another table: see ErrorCode.hpp.
//
// `$sysrc$` and `$sysmsg$` are filled by a `zemtc::msgarg_sysrc`.
#pragma once

#include "zemt/error_code.hpp"

// clang-format off
// Property keys, capture and replay.
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_INVALID_PROPKEY, 200001, "Invalid argument: key is NULL or empty")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CAPTURE_REPLAY_MISSING_FILE_PARAMETER, 200002,
                  "Capture Replay: missing captureReplayTestName property")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CAPTURE_REPLAY_FILE_DNE, 200003,
                  "Capture Replay: file $filename$ does not exist")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CAPTURE_REPLAY_READ_FAIL, 200004, "Capture Replay: error reading binary files")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CAPTURE_REPLAY_WRITE_FAIL, 200005, "Capture Replay: error writing binary files")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CAPTURE_REPLAY_SEND_PACKET_FAIL, 200006,
                  "Capture Replay: generated request packet is incorrect")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CAPTURE_REPLAY_BAD_STATE_ARG, 200007,
                  "Capture Replay: captureReplayState must be one of: (capture, replay)")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CAPTURE_REPLAY_BUFFER_SIZE_FAIL, 200008,
                  "Capture Replay: Packet Size is larger than max buffer size")

// Session, communication and authentication.
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_INVALID_COMMUNICATIONURI, 200100, "Invalid communication URI: $uri$")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_SESSION_ALREADY_CONNECTED, 200101, "Session already connected")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_SESSION_NOT_CONNECTED, 200102, "Session not connected")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_INVALID_SESSIONID, 200103, "Session ID $sessionid$ is not valid")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_PROTOCOL_ERROR, 200104, "Protocol error")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_TARGET_NOT_ONE_LANDSCAPE, 200105, "Connection targets are not in one landscape")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_PROTOCOL_ERROR_AUTHENTICATION, 200106,
                  "Protocol error, invalid authentication packet")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_LOGON_CREDENTIAL_MISSING, 200107, "Missing logon credential")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_REPLY_TOO_LARGE, 200108,
                  "Server reply packet of $packetsize$ bytes is too large (more than packetSizeLimit of $limit$)")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CONNECT_TIMEOUT, 200109, "Connect timeout")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CONNECT_NOT_QUENDA_SERVER, 200110,
                  "Invalid connect reply (server may not be Orvik Quenda)")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_PACKET_DECOMPRESS_FAILED, 200111, "Internal error: packet decompression failed")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_INVALID_REQUESTPACKET, 200112, "Internal error: invalid request packet")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_INVALID_REPLYPACKET, 200113, "Internal error: invalid reply packet")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_UNKNOWN_SSL_PROTOCOL_VERSION, 200114, "Unknown SSL protocol version '$version$'")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_INTERNAL_ERROR_REQUEST_REPLY_STATE, 200115,
                  "Internal Error: invalid request/reply state: $reason$")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_NO_COMPATIBLE_AUTHENTICATION_METHODS, 200116,
                  "No compatible authentication methods could be found. The connection properties required for the "
                  "selected authentication method(s) are missing or invalid.")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_AUTHENTICATION_INIT_FAILED, 200117,
                  "Failed to initiate any authentication method. Please ensure all relevant connection properties "
                  "have been supplied correctly. $reason$")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_FORK_SINCE_CONNECT, 200118,
                  "Invalid use of connection after a fork. The connection was connected before a fork, then used by "
                  "the child process after the fork")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_REATTACH_SAVED_ERROR, 200119, "Error from reattach: $reason$")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_PACKET_EXHAUSTED, 200120, "Internal error: request packet exhausted")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_UNEXPECTED_HTTP_SERVER, 200121,
                  "Invalid connect reply (received HTTP response, not Orvik Quenda): HTTP $httpstatus$")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_UNEXPECTED_HTTP_SERVER_EXCEPTION, 200122,
                  "Invalid connect reply (received HTTP response with exception, not Orvik Quenda): $httpexc$")

// Session context.
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_INVALID_SESSION_CONTEXT_CONNID, 200202,
                  "Internal error: InvalidSessionContextConnID assertion")

// Shared memory of the trace.
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_TRACESHM_CANNOT_OPEN_FILE, 200302,
                  "Cannot open shared memory file $file$, rc=$sysrc$:$sysmsg$")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_TRACESHM_ALREADY_ATTACHED, 200303, "Shared memory is already attached")

// Distributed transactions.
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_TRANSACTION_STARTED_ON_OTHER_CONNECTION, 200501,
                  "Write transaction already started on other connection")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_NO_TRANSACTION_STARTED, 200502, "Expected started transaction")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_NO_PRIMARY_CONNECTION_SET, 200503, "No primary connection set")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_NO_XA_TRANSACTION_STARTED, 200504, "Expected started distributed transaction")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CONNECTION_NOT_MEMBER_OF_TRANSACTION, 200505,
                  "Connection $id$ is not member of distributed transaction")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CONNECTION_HINT_ROUTED_IN_TRANSACTION, 200506,
                  "Hint routed connections cannot be members of a distributed transaction")

// Client-side encryption.
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_SECUDIR_NOT_SET, 200601,
                  "Ferrocrypt Provider was not initialized because SECUDIR could not be set")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_CRYPTO_PROVIDER_NOT_INITIALIZED, 200602,
                  "Ferrocrypt Provider was not initialized because liborvikcrypto was not found")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_TRANSLATOR_NOT_CREATED, 200603,
                  "Translator was not created due to inability to obtain associated Encryption Information")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_ALTER_TABLE_FAILED, 200604, "Error: $reason$")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_CEK_DECRYPT_FAILED, 200605, "$reason$")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_KEY, 200606,
                  "The provided Key is NULL or the incorrect size")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_IV, 200607,
                  "The provided IV is NULL or the incorrect size")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_IV_NOT_SUPPORTED, 200608,
                  "The provided IV is NULL or the incorrect size")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_INPUT, 200609,
                  "The provided IV is NULL or the incorrect size")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_DATA_DECRYPTION_FAILED_BAD_PADDING, 200610,
                  "The final block was not properly padded")
ZEMT_DEFINE_ERROR(CORVANE, ERR_CORVANE_CSE_DATA_DECRYPTION_FAILED_INVALID_NULL_INDICATOR, 200611,
                  "Unexpected byte at null marker position: $nullindicator$")
// clang-format on
