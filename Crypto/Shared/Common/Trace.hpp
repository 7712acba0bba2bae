// The diagnose topics of the crypto components. Passwords and key material never go to them.
#pragma once

#include "BasisClient/Diagnose/TraceStream.hpp"

[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_CRYPTO;
[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_CRYPTO_PLIMSEC;
[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_CRYPTO_SSL_PACKET;
[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_FCX;
