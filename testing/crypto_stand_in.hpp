#pragma once

namespace testing {

/// A test that uses RSA or imports PKCS #12 through provider type 0 calls this first. On Windows it puts libcrypto in
/// the place of the calls that Wine lacks, for the rest of the process: OAEP, a key's size, the forms of private keys.
#ifdef _WIN32
void useCryptoStandIn();
#else
inline void useCryptoStandIn() {}
#endif

}  // namespace testing
