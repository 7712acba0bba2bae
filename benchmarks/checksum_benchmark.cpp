// Links: OpenSSL::Crypto
#include <openssl/evp.h>

#include <array>
#include <random>
#include <vector>

#include "benchmarks/comparison.hpp"
#include "zemt/impl/checksum/crc32.hpp"
#include "zemt/impl/checksum/md5.hpp"

namespace {

using Bytes = std::vector<unsigned char>;

/// The textbook CRC: one table of 256 entries, byte by byte.
class ByteTable {
public:
    explicit ByteTable(std::uint32_t polynomial) {
        for (std::uint32_t byte = 0; byte < m_table.size(); ++byte) {
            m_table[byte] = byte;
            for (int bit = 0; bit < 8; ++bit) {
                m_table[byte] = (m_table[byte] >> 1) ^ (polynomial * (m_table[byte] & 1));
            }
        }
    }

    std::uint32_t checksum(const Bytes& bytes) const {
        std::uint32_t crc = ~0U;
        for (const unsigned char byte : bytes) {
            crc = m_table[(crc ^ byte) & 0xFF] ^ (crc >> 8);
        }
        return ~crc;
    }

private:
    std::array<std::uint32_t, 256> m_table{};
};

}  // namespace

void bench::run() {
    Bytes bytes(4096);
    std::minstd_rand random;
    for (unsigned char& byte : bytes) {
        byte = static_cast<unsigned char>(random());
    }
    const ByteTable ieee(0xEDB88320);
    const ByteTable castagnoli(0x82F63B78);

    compare(
        {"CRC-32 of 4 KB", "table of 256 entries", 2.5},
        [&] {
            zemtc::CRC32 crc;
            crc.putblock(bytes.data(), bytes.size());
            keep(crc);
        },
        [&] { keep(ieee.checksum(bytes)); });
    compare(
        {"CRC-32C of 4 KB, from tables", "table of 256 entries", 4},
        [&] { keep(zemt_crc32c_update_portable(~0U, bytes.data(), bytes.size())); },
        [&] { keep(castagnoli.checksum(bytes)); });
    if (zemtc::crc32_supported()) {
        compare(
            {"CRC-32C of 4 KB, by the processor", "table of 256 entries", 8},
            [&] { keep(zemtc::crc32C_iSCSI(0, bytes.data(), bytes.size())); },
            [&] { keep(castagnoli.checksum(bytes)); });
    }
    compare(
        {"MD5 of 4 KB", "OpenSSL"},
        [&] {
            zemtc::MD5 md5;
            md5.putblock(bytes.data(), bytes.size());
            keep(md5.finalize());
        },
        [&] {
            unsigned char digest[EVP_MAX_MD_SIZE];
            EVP_Digest(bytes.data(), bytes.size(), digest, nullptr, EVP_md5(), nullptr);
            keep(digest);
        });
}
