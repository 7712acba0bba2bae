#include "Crypto/Shared/Primitive/SysRNG.hpp"

#include "zemt/impl/windows_handle.hpp"

namespace Crypto::Primitive {

/// Every Windows that can load the library has `BCryptGenRandom`.
bool SysRNG::read(void* out, std::size_t count) {
    for (auto* next = static_cast<UCHAR*>(out); count != 0;) {
        const ULONG piece = zemtc::impl::one_piece(count);
        if (::BCryptGenRandom(nullptr, next, piece, BCRYPT_USE_SYSTEM_PREFERRED_RNG) != 0) {
            return false;
        }
        next += piece;
        count -= piece;
    }
    return true;
}

void SysRNG::closeDevice() noexcept {}

}  // namespace Crypto::Primitive
