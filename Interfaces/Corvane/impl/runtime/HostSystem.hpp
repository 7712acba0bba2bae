// What the runtime asks of the operating system.
#pragma once

#include "zemt/string.hpp"

namespace Corvane::HostSystem {

/// The name of the process's effective user, in UTF-8. Leaves `name` alone when that user has none.
void getEffectiveUserName(zemtc::string& name);

/// The machine's name on the network.
zemtc::string getNodeName(zemtc::allocator& allocator);

/// Has `handler` run in the child of every later fork. Raises `zemtc::bad_alloc` when there is no room to note it.
void callInForkedChild(void (*handler)());

}  // namespace Corvane::HostSystem
