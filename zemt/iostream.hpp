// The library's console streams. They arise on first use and are never destroyed, so text that nobody flushed is lost
// at exit. Any thread may ask for them; writers and readers of one stream must take turns.
#pragma once

#include "zemt/istream.hpp"

namespace zemtc {

/// Standard input; each read flushes standard output first.
istream& getStandardInput();
/// Standard output; holds back up to 1024 characters.
ostream& getStandardOutput();
/// Standard error; holds back up to 2 characters.
ostream& getStandardError();

}  // namespace zemtc
