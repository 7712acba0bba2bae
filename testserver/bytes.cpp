#include "testserver/bytes.hpp"

#include <openssl/rand.h>

#include <stdexcept>

namespace testserver {

Bytes bigEndian(std::uint32_t number) {
    Bytes bytes;
    append<std::uint32_t>(bytes, number);
    return {bytes.rbegin(), bytes.rend()};
}

std::string toHex(ByteView bytes) {
    std::string digits;
    for (unsigned char const byte : bytes) {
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
