// Takes any bytes for a key's record, and for the file of a plain store, whose index no HMAC shields. Nothing may
// crash, and a key that was stored must be listed.
#include <cstdlib>

#include "Interfaces/Corvane/impl/CSE/store/StoreFixture.hpp"
#include "Interfaces/Corvane/impl/CSE/store/Wildcard.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Corvane;
    zemtc::allocator& allocator = clientlib_allocator();
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    KeyStore::Key({}, allocator).Load(bytes);
    matchesWildcard(bytes.substr(0, 32), bytes.substr(size / 2, 32));

    testing::MemoryStoreFile file;
    file.bytes = bytes;
    ObjectStoreImpl store;
    store.SetObjectStoreFile(file);
    KeyStoreImpl keys;
    keys.SetObjectStore(store);
    keys.SetFilename("store");
    if (failed(keys.Open(nullptr, false))) {
        return 0;
    }
    zemtc::vector<KeyStore::KeyID> ids(allocator);
    zemtc::smart_ptr<KeyStore::Key> key;
    keys.FindKeys(ids, "*", nullptr);
    for (const KeyStore::KeyID& id : ids) {
        keys.GetKey(id, key, allocator);
    }
    if (!ids.empty()) {
        keys.RemoveKey(ids.back());
    }
    const bool isStored = !failed(keys.StoreKey({0xFF}, testing::keyPairFields("new", "value")));
    if (isStored && !keys.KeyExists({0xFF})) {
        std::abort();
    }
    return 0;
}
