// The diagnose topics of the logon. Passwords, proofs, keys, tokens and cookies never go to them; the logon name may.
#pragma once

#include "BasisClient/Diagnose/TraceStream.hpp"

[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_AUTHENTICATION;
[[gnu::visibility("default")]] extern constinit DiagnoseClient::TraceTopic TRACE_AUTHENTICATION_CODEC;
