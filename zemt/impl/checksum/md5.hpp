// The MD5 digest of RFC 1321. It names statements and pooled connections; it is no protection against an attacker.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "zemt/impl/checksum/block_digest.hpp"
#include "zemt/impl/checksum/md5_core.h"
#include "zemt/string_fwd.hpp"

namespace zemtc {

/// A digest in the making, used by one thread at a time.
class MD5 {
public:
    using digest_type = std::array<unsigned char, ZEMT_MD5_DIGEST_SIZE>;

    MD5() noexcept { reset(); }

    /// Starts a new message.
    void reset() noexcept {
        zemt_md5_init(message_.state);
        message_.count = 0;
    }

    void putch(unsigned char byte) noexcept { putblock(&byte, 1); }
    void putblock(const void* bytes, std::size_t size) noexcept;

    /// Pads the message and returns its digest. Another message needs a `reset` first.
    digest_type finalize() noexcept;

    /// Replaces `text` by the digest of `bytes` in 32 lower-case hexadecimal digits.
    static void checkSumHex(const void* bytes, std::size_t size, basic_string<char>& text);

private:
    impl::BlockDigest<4, zemt_md5_compress, std::endian::little> message_;
};

}  // namespace zemtc
