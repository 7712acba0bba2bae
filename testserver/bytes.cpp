#include "testserver/bytes.hpp"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <stdexcept>

namespace testserver {

void appendWithLength(Bytes& bytes, ByteView value) {
    if (value.size() <= 245) {
        append<std::uint8_t>(bytes, value.size());
    } else if (value.size() <= UINT16_MAX) {
        append<std::uint8_t>(bytes, 246);
        append<std::uint16_t>(bytes, value.size());
    } else {
        append<std::uint8_t>(bytes, 247);
        append<std::uint32_t>(bytes, value.size());
    }
    bytes += value;
}

Bytes bigEndian(std::uint32_t number) {
    Bytes bytes;
    append<std::uint32_t>(bytes, number);
    return {bytes.rbegin(), bytes.rend()};
}

std::uint64_t fromBigEndian(ByteView bytes) {
    std::uint64_t number = 0;
    for (const char byte : bytes) {
        number = number << 8 | static_cast<unsigned char>(byte);
    }
    return number;
}

std::string toBase64(ByteView bytes) {
    std::string text((bytes.size() + 2) / 3 * 4, '\0');
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), reinterpret_cast<const unsigned char*>(bytes.data()),
                    static_cast<int>(bytes.size()));
    return text;
}

std::string toHex(ByteView bytes) {
    std::string digits;
    for (const unsigned char byte : bytes) {
        digits += "0123456789abcdef"[byte >> 4];
        digits += "0123456789abcdef"[byte & 15];
    }
    return digits;
}

Bytes fromHex(std::string_view digits) {
    Bytes bytes;
    for (std::size_t index = 0; index < digits.size(); index += 2) {
        bytes += static_cast<char>(std::stoi(std::string(digits.substr(index, 2)), nullptr, 16));
    }
    return bytes;
}

Bytes randomBytes(std::size_t size) {
    Bytes bytes(size, '\0');
    if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(size)) != 1) {
        throw std::runtime_error("no random bytes");
    }
    return bytes;
}

}  // namespace testserver
