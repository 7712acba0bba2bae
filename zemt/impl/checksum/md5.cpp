#include "zemt/impl/checksum/md5.hpp"

#include "zemt/impl/write_integer.hpp"
#include "zemt/string.hpp"

namespace zemtc {

void MD5::putblock(const void* bytes, std::size_t size) noexcept {
    message_.put(bytes, size);
}

MD5::digest_type MD5::finalize() noexcept {
    digest_type digest;
    message_.finish(digest.data(), digest.size());
    return digest;
}

void MD5::checkSumHex(const void* bytes, std::size_t size, basic_string<char>& text) {
    constexpr const char* digits = impl::hexCharTableLO();
    MD5 md5;
    md5.putblock(bytes, size);
    char hex[2 * ZEMT_MD5_DIGEST_SIZE];
    char* next = hex;
    for (const unsigned char byte : md5.finalize()) {
        *next++ = digits[byte >> 4];
        *next++ = digits[byte & 0x0F];
    }
    text.assign(hex, sizeof(hex));
}

}  // namespace zemtc
