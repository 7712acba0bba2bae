#pragma once

#include "zemt/ostream.hpp"
#include "zemt/std_streambuf.hpp"

namespace DiagnoseClient {

/// A stream of its own to standard error, so that last words don't depend on the state of the shared one. Flush it.
class CrashDumpCerr : private zemtc::std_streambuf, public zemtc::ostream {
public:
    CrashDumpCerr() : zemtc::std_streambuf(StandardError), zemtc::ostream(static_cast<zemtc::std_streambuf*>(this)) {}
};

}  // namespace DiagnoseClient
