#include <iterator>

#include "Interfaces/Corvane/impl/runtime/HostSystem.hpp"
#include "zemt/impl/windows_api.h"

namespace Corvane::HostSystem {

void getEffectiveUserName(zemtc::string& name) {
    wchar_t wide[257];
    char text[3 * std::size(wide)];
    if (DWORD size = std::size(wide);
        ::GetUserNameW(wide, &size) &&
        ::WideCharToMultiByte(CP_UTF8, 0, wide, -1, text, sizeof text, nullptr, nullptr) != 0) {
        name.assign(text);
    }
}

zemtc::string getNodeName(zemtc::allocator& allocator) {
    char text[256];
    DWORD size = sizeof text;
    return {::GetComputerNameExA(ComputerNameDnsHostname, text, &size) ? text : "", allocator};
}

/// Windows has no fork.
void callInForkedChild(void (* /*handler*/)()) {}

}  // namespace Corvane::HostSystem
