#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"

#include <algorithm>

namespace Corvane {

void Runtime::Error::set(std::int32_t errorCode, std::string_view message) noexcept {
    constexpr std::size_t ROOM = sizeof text - 1;
    const std::string_view ellipsis = message.size() > ROOM ? "..." : "";

    *this = {};
    code = errorCode;
    const std::size_t kept = message.copy(text, ROOM - ellipsis.size());
    std::copy(ellipsis.begin(), ellipsis.end(), text + kept);
}

Runtime::SecureStoreKeyCache::SecureStoreKeyCache()
    : searchPath(zemtc::allocator::global_allocator()),
      keyName(zemtc::allocator::global_allocator()),
      serverNode(zemtc::allocator::global_allocator()),
      userName(zemtc::allocator::global_allocator()),
      password(zemtc::allocator::global_allocator(), true),
      databaseName(zemtc::allocator::global_allocator()) {}

void Runtime::SecureStoreKeyCache::clear() {
    password.clear();
    lastModifiedTime = 0;
    for (zemtc::string* text : {&searchPath, &keyName, &serverNode, &userName, &databaseName}) {
        text->clear();
    }
}

}  // namespace Corvane
