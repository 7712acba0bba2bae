// The layout of an object store's file. Numbers are little-endian, and all bytes that no field covers are 0.
//
//     | plain header (64) | store header (128) | index page 0 | images of objects and of further pages ... |
//
// In a plain store an image is its bytes. In an encrypted one it is
//
//     | HMAC-SHA256 of the bytes (32) | AES-256-CBC of the bytes, filled up with zeros to whole blocks |
//
// and the store header is encrypted too, with the store's id as its vector and without an HMAC.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "zemt/impl/byte_order.hpp"

namespace Corvane::StoreFormat {

using Block = std::array<std::uint8_t, 16>;

inline constexpr Block MAGIC = {'Z', 'Q', 'B', 'O', 'b', 'j', 'e', 'c', 't', 'S', 't', 'o', 'r', 'e', 0, 0};
inline constexpr std::uint32_t GRANULE = 16;
inline constexpr std::uint32_t MAC_SIZE = 32;
inline constexpr std::uint32_t PAGE_LENGTH = 4096;
inline constexpr std::uint32_t ENTRIES_PER_PAGE = 32;
/// The slot of each page that leads to the next one.
inline constexpr std::uint32_t LINK_SLOT = ENTRIES_PER_PAGE - 1;

constexpr std::uint64_t roundUp(std::uint64_t size) noexcept {
    return (size + GRANULE - 1) / GRANULE * GRANULE;
}

/// Returns the room that an image of `length` bytes takes.
constexpr std::uint64_t storedSize(std::uint32_t length, bool isEncrypted) noexcept {
    return roundUp(std::uint64_t{length} + (isEncrypted ? MAC_SIZE : 0));
}

// Each record lists its fields once, with their offsets, for both `decode` and `encode`.

struct PlainHeader {
    static constexpr std::uint32_t SIZE = 64;
    static constexpr std::uint32_t COMPLETE = 1;  ///< Set once page 0 is on the disk.
    static constexpr std::uint32_t ENCRYPTED = 2;

    Block magic = MAGIC;
    std::uint32_t version = 0;
    std::uint32_t flags = 0;
    std::uint32_t storeHeaderOffset = SIZE;
    Block storeID{};  ///< Also the salt of the store's key.

    template <class Visit>
    void forEachField(Visit field) {
        field(0, magic);
        field(16, version);
        field(20, flags);
        field(24, storeHeaderOffset);
        field(32, storeID);
    }
};

struct StoreHeader {
    static constexpr std::uint32_t SIZE = 128;
    /// A page is being rewritten, and its former image lies at `recoverySource`.
    static constexpr std::uint32_t RECOVERING = 1;

    Block magic = MAGIC;  ///< Proves the password.
    std::uint32_t recoveryFlags = 0;
    std::uint32_t length = SIZE;
    std::uint32_t granule = GRANULE;
    std::uint32_t writeCounter = 0;  ///< Goes up before every rewrite of a page.
    Block firstPageIV{};
    std::uint32_t pageLength = PAGE_LENGTH;
    std::uint32_t recoveryLength = 0;
    std::uint64_t recoverySource = 0;
    std::uint64_t recoveryTarget = 0;

    template <class Visit>
    void forEachField(Visit field) {
        field(0, magic);
        field(16, recoveryFlags);
        field(20, length);
        field(24, granule);
        field(28, writeCounter);
        field(32, firstPageIV);
        field(48, pageLength);
        field(52, recoveryLength);
        field(56, recoverySource);
        field(64, recoveryTarget);
    }
};

struct IndexEntry {
    static constexpr std::uint32_t SIZE = PAGE_LENGTH / ENTRIES_PER_PAGE;
    static constexpr std::size_t MAX_NAME_LENGTH = 80;
    /// A free entry in front of used ones keeps its room for an object that fits.
    enum class Kind : std::uint16_t { Free = 0, Link = 1, Object = 2 };

    std::array<char, 84> name{};
    std::uint32_t length = 0;  ///< Of the plain bytes.
    std::uint64_t offset = 0;
    std::uint32_t allocatedSize = 0;
    Kind kind = Kind::Free;
    std::uint16_t type = 0;
    std::uint16_t flags = 0;
    std::uint16_t encrypted = 0;
    Block iv{};  ///< Zeros in a link.

    std::string_view getName() const noexcept {
        const std::string_view whole(name.data(), name.size());
        return whole.substr(0, whole.find('\0'));
    }

    template <class Visit>
    void forEachField(Visit field) {
        field(0, name);
        field(84, length);
        field(88, offset);
        field(96, allocatedSize);
        field(100, kind);
        field(104, type);
        field(106, flags);
        field(108, encrypted);
        field(110, iv);
    }
};

/// Reads `Record::SIZE` bytes.
template <class Record>
Record decode(const std::uint8_t* bytes) noexcept {
    Record record;
    record.forEachField([bytes]<class Field>(std::size_t offset, Field& field) {
        field = zemtc::impl::loadLittleEndian<Field>(bytes + offset);
    });
    return record;
}

template <class Record>
std::array<std::uint8_t, Record::SIZE> encode(Record record) noexcept {
    std::array<std::uint8_t, Record::SIZE> bytes{};
    record.forEachField(
        [&bytes](std::size_t offset, const auto& field) { zemtc::impl::storeLittleEndian(&bytes[offset], field); });
    return bytes;
}

}  // namespace Corvane::StoreFormat
