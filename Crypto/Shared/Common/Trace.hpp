// The diagnose topics of the crypto components. Passwords and key material never go to them.
#pragma once

#include "BasisClient/Diagnose/TraceStream.hpp"

[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_CRYPTO;
[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_CRYPTO_PLIMSEC;
[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_CRYPTO_SSL_PACKET;
[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_FCX;

namespace Crypto {

/// Makes the rest of a trace line show its numbers in hexadecimal.
inline zemtc::ostream& hex(zemtc::ostream& stream) {
    stream.setf(zemtc::ios_base::hex, zemtc::ios_base::basefield);
    return stream;
}

}  // namespace Crypto
