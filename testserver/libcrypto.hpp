// What the users of libcrypto have in common.
#pragma once

#include <memory>

#include "testserver/bytes.hpp"

namespace testserver {

inline const unsigned char* bytesOf(ByteView bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

inline unsigned char* roomOf(Bytes& bytes) {
    return reinterpret_cast<unsigned char*>(bytes.data());
}

/// Binds an object of the library, or null, to a scope.
template <class Object, class Result>
std::unique_ptr<Object, Result (*)(Object*)> owned(Object* object, Result (*release)(Object*)) {
    return {object, release};
}

}  // namespace testserver
