#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "zemt/impl/checksum/crc32.hpp"
#include "zemt/impl/checksum/md5.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace zemtc {
namespace {

constexpr std::uint32_t ieee = 0xEDB88320;
constexpr std::uint32_t castagnoli = 0x82F63B78;

/// The definition of a raw register, bit by bit.
std::uint32_t bitwise(std::uint32_t polynomial, std::uint32_t crc, const void* bytes, std::size_t size) {
    for (std::size_t i = 0; i < size; ++i) {
        crc ^= static_cast<const unsigned char*>(bytes)[i];
        for (int bit = 0; bit < 8; ++bit) {
            crc = (crc >> 1) ^ (polynomial * (crc & 1));
        }
    }
    return crc;
}

std::string noise(std::size_t size) {
    std::string bytes;
    for (std::uint32_t state = 1; bytes.size() < size; state = state * 1664525 + 1013904223) {
        bytes.push_back(static_cast<char>(state >> 24));
    }
    return bytes;
}

TEST(Crc, GivesThePublishedCheckValuesInPieces) {
    CRC32 crc;
    crc.putblock("1234", 4);
    crc.putblock(nullptr, 0);
    crc.putblock("56789", 5);
    EXPECT_EQ(crc.value(), 0xCBF43926);
    EXPECT_EQ(crc32C_iSCSI(crc32C_iSCSI(0, "1234", 4), "56789", 5), 0xE3069283);
}

TEST(Crc, TablesAndInstructionsAgreeWithTheDefinitionAtAnyAlignment) {
    const std::string bytes = noise(100);
    for (std::size_t offset = 0; offset < 8; ++offset) {
        for (std::size_t size = 0; offset + size <= bytes.size(); ++size) {
            const char* const data = bytes.data() + offset;
            ASSERT_EQ(zemt_crc32_update(7, data, size), bitwise(ieee, 7, data, size));
            ASSERT_EQ(zemt_crc32_update_portable(7, data, size), bitwise(ieee, 7, data, size));
            ASSERT_EQ(zemt_crc32c_update(7, data, size), bitwise(castagnoli, 7, data, size));
            ASSERT_EQ(zemt_crc32c_update_portable(7, data, size), bitwise(castagnoli, 7, data, size));
        }
    }
}

TEST(Crc, RawFormsInvertNothingAndFillUpTexts) {
    EXPECT_EQ(crc32(7, "abcde", 5), bitwise(castagnoli, 7, "abcde\xFF\xFF\xFF", 8));
    EXPECT_EQ(crc32(7, "abcdefgh", 8), bitwise(castagnoli, 7, "abcdefgh", 8));
    EXPECT_EQ(crc32(7, L"ab", 2), bitwise(castagnoli, 7, L"ab", 2 * sizeof(wchar_t)));
    EXPECT_EQ(crc32(7, 0x64636261), bitwise(castagnoli, 7, "abcd", 4));
    const std::uint32_t words[] = {0x64636261, 0x68676665};
    EXPECT_EQ(crc32_u32(7, words, words + 2), bitwise(castagnoli, 7, "abcdefgh", 8));
}

TEST(Crc, TheStridedFormTakesItsWordsFromWholeRecords) {
    const struct {
        std::size_t take, skip, offset;
        std::vector<std::uint64_t> taken;
    } cases[] = {
        {2, 1, 0, {0, 1, 3, 4}}, {1, 2, 0, {0, 3}}, {2, 1, 1, {1, 2, 4, 5}}, {7, 0, 3, {3, 4, 5, 6}},
        {0, 0, 0, {}},           {4, 4, 0, {}},     {2, SIZE_MAX, 0, {}},
    };
    const std::vector<std::uint64_t> words = {0, 1, 2, 3, 4, 5, 6};
    for (const auto& [take, skip, offset, taken] : cases) {
        EXPECT_EQ(crc32_u64(7, words.data(), words.data() + words.size(), take, skip, offset),
                  bitwise(castagnoli, 7, taken.data(), taken.size() * 8))
            << take << ' ' << skip << ' ' << offset;
    }
    const auto* const odd = reinterpret_cast<const std::uint64_t*>(reinterpret_cast<const char*>(words.data()) + 4);
    EXPECT_EQ(testing::messageOf<runtime_error>([&] { crc32_u64(0, odd, odd, 1, 0, 0); }),
              "Invalid alignment 4 (8 expected)");
}

TEST(Crc, CombinesTheRegistersOfTwoBlocks) {
    const std::string bytes = noise(1000);
    for (const std::uint32_t polynomial : {ieee, castagnoli}) {
        for (const std::size_t second : {0, 1, 256, 999}) {
            const std::size_t first = bytes.size() - second;
            EXPECT_EQ(crc32_combine(bitwise(polynomial, ~0U, bytes.data(), first),
                                    bitwise(polynomial, ~0U, bytes.data() + first, second), second, polynomial),
                      bitwise(polynomial, ~0U, bytes.data(), bytes.size()));
        }
    }
}

TEST(Md5, GivesKnownDigests) {
    const std::pair<std::string, std::string_view> cases[] = {
        // RFC 1321
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"message digest", "f96b697d7cb7938d525a2f31aaf161d0"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
        // Where the padding needs another block
        {std::string(55, 'a'), "ef1772b6dff9a122358552954ad0df65"},
        {std::string(56, 'a'), "3b0c8ac703f828b04c6c197006d17218"},
        {std::string(64, 'a'), "014842d480b571495a4a0363793f7367"},
    };
    testing::FailingAllocator memory;
    string hex("whatever was here before is replaced by the digits", memory);
    for (const auto& [message, digest] : cases) {
        MD5::checkSumHex(message.data(), message.size(), hex);
        EXPECT_EQ(hex.c_str(), digest) << message;
    }
}

TEST(Md5, DoesNotDependOnHowTheMessageIsSplit) {
    const std::string bytes = noise(200);
    MD5 md5;
    for (const char byte : bytes) {
        md5.putch(static_cast<unsigned char>(byte));
    }
    const MD5::digest_type expected = md5.finalize();
    for (std::size_t split = 0; split <= bytes.size(); ++split) {
        md5.reset();
        md5.putblock(bytes.data(), split);
        md5.putblock(bytes.data() + split, bytes.size() - split);
        ASSERT_EQ(md5.finalize(), expected) << split;
    }
}

}  // namespace
}  // namespace zemtc
