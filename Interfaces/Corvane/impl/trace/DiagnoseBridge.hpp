// Brings the diagnose lines of cryptography, TLS and logon into the client trace of the call that causes them:
//
//      2024-03-05 07:08:09.001234 e [Crypto|Provider.cpp:57] the message
#pragma once

#include "include/Corvane.h"

namespace Corvane::DiagnoseBridge {

/// Makes the bridge the process's diagnose output handler. Throws `zemtc::bad_alloc`.
void install();

/// Does nothing when somebody else's handler has taken its place.
void remove();

/// Gives the four topics the diagnose level that answers to a debug level of the client trace.
void setTraceLevel(Corvane_TraceLevel level);

}  // namespace Corvane::DiagnoseBridge
