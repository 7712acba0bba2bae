#include "Crypto/Shared/Hash/MSCrypto/HashCalculator.hpp"

namespace Crypto::Hash::MSCrypto {

using namespace Provider::MSCrypto;

HashCalculator::HashCalculator(Provider::HashType type) : Hash::HashCalculator(type) {
    const wchar_t* const name = algorithmNameOf(type);
    if (name == nullptr) {
        zemtc::raise<zemtc::runtime_error>("Unsupported hash type: $type$", zemtc::message_argument("type", type));
    }
    checkStatus(::BCryptOpenAlgorithmProvider(m_algorithm.place(), name, nullptr, BCRYPT_HASH_REUSABLE_FLAG),
                "BCryptOpenAlgorithmProvider failed: $status$");
    checkStatus(::BCryptCreateHash(m_algorithm.get(), m_hash.place(), nullptr, 0, nullptr, 0, 0),
                "BCryptCreateHash failed: $status$", Radix::Decimal);
}

void HashCalculator::update(const std::uint8_t* data, std::size_t length) {
    if (data == nullptr && length != 0) {
        zemtc::raise<zemtc::invalid_argument>("Input is nullptr");
    }
    for (std::size_t done = 0; done < length;) {
        const DWORD piece = zemtc::impl::one_piece(length - done);
        checkStatus(::BCryptHashData(m_hash.get(), const_cast<BYTE*>(data + done), piece, 0),
                    "BCryptHashData failed: $status$", Radix::Decimal);
        done += piece;
    }
}

std::size_t HashCalculator::final(std::uint8_t* out, std::size_t room) {
    if (out == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("Output is nullptr");
    }
    DWORD length = 0;
    DWORD written = 0;
    checkStatus(::BCryptGetProperty(m_algorithm.get(), BCRYPT_HASH_LENGTH, reinterpret_cast<BYTE*>(&length),
                                    sizeof length, &written, 0),
                "BCryptGetProperty(hashLength) failed: $status$", Radix::Decimal);
    if (room < length) {
        zemtc::raise<zemtc::runtime_error>(
            "Not enough space for hash output. Target hash size: $needed$; But only $provided$ provided",
            zemtc::message_argument("needed", length), zemtc::message_argument("provided", room));
    }
    checkStatus(::BCryptFinishHash(m_hash.get(), out, length, 0), "BCryptFinishHash failed: $status$", Radix::Decimal);
    return length;
}

}  // namespace Crypto::Hash::MSCrypto
