#include "Interfaces/SecureStore/impl/SecureStore.hpp"
#include "zemt/string.hpp"

zemtc::string SecureStore::getModuleFileName() {
    return zemtc::string(zemtc::allocator::global_allocator());
}
