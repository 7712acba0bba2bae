// One request to the configured store as a scope: the constructor makes the call, and the outcome can be read as long
// as the object lives.
//
//     const CallPlimsecGet get("ZQB/A/DB_USER", nullptr);
//     if (get.rc() == QSEC_PLIMSEC_RC_OK) use(get->out_pValue);
//
// A constructor throws only ERR_SECSTORE_GETAPI_INITIALIZATION_FAILED, when there is no memory for the request.
#pragma once

#include <cstdint>
#include <memory>

#include "Interfaces/SecureStore/impl/qsecplimsec.h"
#include "zemt/iosfwd.hpp"

namespace SecureStore {

/// Throws ERR_SECSTORE_SECURESTORE_CALL_FAILED with the name of the return code and the error text.
[[noreturn]] void raiseCallFailed(const qsecPlimsecProcessingInfo& info);

template <class Request>
class CallPlimsec {
public:
    const Request* operator->() const noexcept { return m_request.get(); }

    const qsecPlimsecProcessingInfo& info() const noexcept { return *m_request->out_pProcessingInfo; }
    std::int32_t rc() const noexcept { return info().rc; }

protected:
    CallPlimsec(Request* request, void (*release)(Request*));

    /// Calls the store under a `StoreAccess`.
    void run(void (*call)(Request*)) noexcept;

    const std::unique_ptr<Request, void (*)(Request*)> m_request;
};

/// With a `debug` stream the store writes debug lines, and the destructor describes the call there. Key and stream must
/// live until then.
class CallPlimsecGet : public CallPlimsec<qsecPlimsecGetRecordAPI> {
public:
    CallPlimsecGet(const char* recordKey, zemtc::ostream* debug);
    ~CallPlimsecGet();

private:
    zemtc::ostream* m_debug;
};

/// A null value deletes the record.
class CallPlimsecPut : public CallPlimsec<qsecPlimsecPutRecordAPI> {
public:
    CallPlimsecPut(const char* recordKey, const char* value, bool plaintext);
};

/// `newKey` has 24 bytes; null keeps the key.
class CallPlimsecConvert : public CallPlimsec<qsecPlimsecConvertAPI> {
public:
    explicit CallPlimsecConvert(const std::uint8_t* newKey);
};

class CallPlimsecList : public CallPlimsec<qsecPlimsecListRecordsAPI> {
public:
    CallPlimsecList();
};

/// Prints on standard output. The `debug` stream is used as by `CallPlimsecGet`.
class CallPlimsecListZQBKeys : public CallPlimsec<qsecPlimsecListZQBKeysAPI> {
public:
    CallPlimsecListZQBKeys(bool quiet, zemtc::ostream* debug);
    ~CallPlimsecListZQBKeys();

private:
    zemtc::ostream* m_debug;
};

}  // namespace SecureStore
