#include "Interfaces/Corvane/impl/CSE/store/StUtils.hpp"

#include <algorithm>
#include <charconv>

#include "BasisClient/System/UniqueId.hpp"
#include "Crypto/Shared/Primitive/HMAC.hpp"
#include "Crypto/Shared/Primitive/Pbkdf2HmacSha256.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/impl/write_integer.hpp"

namespace Corvane::StUtils {
namespace {

/// The bytes of an id between two dashes of its text.
struct Group {
    std::size_t firstByte;
    std::size_t size;
    std::size_t position;
};
constexpr Group GROUPS[] = {{0, 4, 0}, {4, 2, 9}, {6, 2, 14}, {8, 2, 19}, {10, 6, 24}};

}  // namespace

UUIDBytes GenerateUUID() {
    std::uint64_t sequence = 0;
    std::uint64_t node = 0;
    BasisClient::generateGuid(sequence, node);
    UUIDBytes uuid{};
    zemtc::impl::storeBigEndian(uuid.data(), node);
    zemtc::impl::storeBigEndian(uuid.data() + sizeof node, sequence);
    return uuid;
}

UUIDText UUIDToString(const UUIDBytes& uuid, LetterCase letters) noexcept {
    UUIDText text{};
    for (const Group& group : GROUPS) {
        if (group.position != 0) {
            text[group.position - 1] = '-';
        }
        BinaryToHex(std::span(text).subspan(group.position), std::span(uuid).subspan(group.firstByte, group.size),
                    letters);
    }
    return text;
}

bool StringToUUID(UUIDBytes& uuid, std::string_view text) noexcept {
    UUIDBytes parsed{};
    const auto parse = [&](const Group& group) {
        return (group.position == 0 || text[group.position - 1] == '-') &&
               HexToBinary(std::span(parsed).subspan(group.firstByte), text.substr(group.position, 2 * group.size));
    };
    if (text.size() != UUIDText().size() - 1 || !std::ranges::all_of(GROUPS, parse)) {
        return false;
    }
    uuid = parsed;
    return true;
}

bool BinaryToHex(std::span<char> text, std::span<const std::uint8_t> data, LetterCase letters) noexcept {
    if (text.size() <= 2 * data.size()) {
        return false;
    }
    const char* const digits = zemtc::impl::hexCharTable(letters == LetterCase::Upper);
    char* next = text.data();
    for (const std::uint8_t byte : data) {
        *next++ = digits[byte >> 4];
        *next++ = digits[byte & 0x0F];
    }
    *next = '\0';
    return true;
}

bool HexToBinary(std::span<std::uint8_t> data, std::string_view text) noexcept {
    if (text.empty() || text.size() % 2 != 0 || data.size() < text.size() / 2) {
        return false;
    }
    for (std::size_t index = 0; index < text.size() / 2; ++index) {
        const char* const pair = text.data() + 2 * index;
        if (std::from_chars(pair, pair + 2, data[index], 16).ptr != pair + 2) {
            return false;
        }
    }
    return true;
}

Digest HmacSha256(const Crypto::Buffer& key, std::span<const std::uint8_t> data) {
    Crypto::Primitive::HMACSHA256 hmac;
    hmac.initialize(key.get(), key.size_used());
    hmac.update(data.data(), data.size());
    Digest digest{};
    hmac.final(digest.data(), digest.size());
    return digest;
}

void Pbkdf2HmacSha256(Crypto::Buffer& key, std::size_t length, const char* password, std::span<const std::uint8_t> salt,
                      std::size_t iterations) {
    Crypto::Primitive::Pbkdf2HmacSha256::getDerivedKey(
        Crypto::ReferenceBuffer(password), Crypto::ReferenceBuffer(salt.data(), salt.size()), length, iterations, key);
}

bool CheckPasswordAgainstPolicy(std::string_view password) noexcept {
    const auto has = [password](char first, char last) {
        return std::ranges::any_of(password, [=](char c) { return c >= first && c <= last; });
    };
    return password.size() >= 8 && has('A', 'Z') && has('a', 'z') && has('0', '9');
}

}  // namespace Corvane::StUtils
