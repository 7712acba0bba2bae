#include "Interfaces/SecureStore/impl/CallPlimsec.hpp"

#include "Interfaces/SecureStore/impl/ErrorCodes.hpp"
#include "Interfaces/SecureStore/impl/StoreLock.hpp"
#include "zemt/ostream.hpp"
#include "zemt/raise.hpp"

namespace SecureStore {
namespace {

const char* errorTextOf(const qsecPlimsecProcessingInfo& info) {
    return info.pErrorText != nullptr ? info.pErrorText : "";
}

void describe(zemtc::ostream& debug, const char* lineStart, const qsecPlimsecProcessingInfo& info) {
    debug << lineStart << "rc: " << qsecplimsec_rc_name(info.rc);
    debug << lineStart << "hasFatalError: " << (info.hasFatalError != 0 ? "y" : "n");
    if (*errorTextOf(info) != '\0') {
        debug << lineStart << "pErrorText+debug (reverse chronological): " << errorTextOf(info);
    }
}

}  // namespace

void raiseCallFailed(const qsecPlimsecProcessingInfo& info) {
    zemtc::raise(SecureStore__ERR_SECSTORE_SECURESTORE_CALL_FAILED(),
                 zemtc::msgarg_text("rc", qsecplimsec_rc_name(info.rc)), zemtc::msgarg_text("msg", errorTextOf(info)));
}

template <class Request>
CallPlimsec<Request>::CallPlimsec(Request* request, void (*release)(Request*)) : m_request(request, release) {
    if (request == nullptr) {
        zemtc::raise(SecureStore__ERR_SECSTORE_GETAPI_INITIALIZATION_FAILED());
    }
}

template <class Request>
void CallPlimsec<Request>::run(void (*call)(Request*)) noexcept {
    const StoreAccess access;
    call(m_request.get());
}

CallPlimsecGet::CallPlimsecGet(const char* recordKey, zemtc::ostream* debug)
    : CallPlimsec(Quenda_qsecPlimsecGetRecordAPIGet(), Quenda_qsecPlimsecGetRecordAPIRelease), m_debug(debug) {
    m_request->in_pRecordKey = recordKey;
    m_request->in_debug = debug != nullptr;
    run(Quenda_qsecPlimsecGetRecord);
}

CallPlimsecGet::~CallPlimsecGet() {
    if (m_debug != nullptr) {
        *m_debug << "\n      CallPlimsecGet(" << m_request->in_pRecordKey << ") calling qsecPlimsecGetRecord";
        describe(*m_debug, "\n        ", info());
    }
}

CallPlimsecPut::CallPlimsecPut(const char* recordKey, const char* value, bool plaintext)
    : CallPlimsec(Quenda_qsecPlimsecPutRecordAPIGet(), Quenda_qsecPlimsecPutRecordAPIRelease) {
    m_request->in_pRecordKey = recordKey;
    m_request->in_pValue = value;
    m_request->in_isPlaintext = plaintext;
    run(Quenda_qsecPlimsecPutRecord);
}

CallPlimsecConvert::CallPlimsecConvert(const std::uint8_t* newKey)
    : CallPlimsec(qsecPlimsecConvertAPIGet(), qsecPlimsecConvertAPIRelease) {
    m_request->in_pNewKey = newKey;
    run(qsecPlimsecConvert);
}

CallPlimsecList::CallPlimsecList() : CallPlimsec(qsecPlimsecListRecordsAPIGet(), qsecPlimsecListRecordsAPIRelease) {
    run(qsecPlimsecListRecords);
}

CallPlimsecListZQBKeys::CallPlimsecListZQBKeys(bool quiet, zemtc::ostream* debug)
    : CallPlimsec(qsecPlimsecListZQBKeysAPIGet(), qsecPlimsecListZQBKeysAPIRelease), m_debug(debug) {
    m_request->in_quiet = quiet;
    m_request->in_debug = debug != nullptr;
    run(qsecPlimsecListZQBKeys);
}

CallPlimsecListZQBKeys::~CallPlimsecListZQBKeys() {
    if (m_debug != nullptr) {
        *m_debug << "\nCallPlimsecListZQBKeys calling qsecPlimsecListZQBKeys";
        describe(*m_debug, "\n  ", info());
        *m_debug << zemtc::endl;
    }
}

}  // namespace SecureStore
