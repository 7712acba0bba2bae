#include <pthread.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>

#include "Interfaces/Corvane/impl/runtime/HostSystem.hpp"
#include "zemt/memory.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane::HostSystem {

void getEffectiveUserName(zemtc::string& name) {
    constexpr std::size_t LARGEST_ENTRY = std::size_t{1} << 20;

    int result = ERANGE;
    for (std::size_t size = 1024; result == ERANGE && size <= LARGEST_ENTRY; size *= 2) {
        const zemtc::auto_ptr<char> texts = zemtc::make_buffer(zemtc::allocator::global_allocator(), size);
        passwd storage{};
        passwd* entry = nullptr;
        result = ::getpwuid_r(::geteuid(), &storage, texts.get(), size, &entry);
        if (entry != nullptr && entry->pw_name != nullptr) {
            name.assign(entry->pw_name);
        }
    }
}

zemtc::string getNodeName(zemtc::allocator& allocator) {
    utsname system{};
    ::uname(&system);  // fails only for a bad address
    return {system.nodename, allocator};
}

void callInForkedChild(void (*handler)()) {
    if (::pthread_atfork(nullptr, nullptr, handler) != 0) {
        zemtc::tThrow(zemtc::bad_alloc(__FILE__, __LINE__));
    }
}

}  // namespace Corvane::HostSystem
