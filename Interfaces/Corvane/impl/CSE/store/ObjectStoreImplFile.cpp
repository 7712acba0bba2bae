// How an object store reads and writes its file. The order of writes and flushes is what keeps it whole: wherever they
// stop, the next open finds either the old or the new state.
#include <algorithm>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Common/SafeMemcmp.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "Interfaces/Corvane/impl/CSE/store/ObjectStoreImpl.hpp"
#include "Interfaces/Corvane/impl/CSE/store/StUtils.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"

namespace Corvane {

using namespace StoreFormat;

namespace {

constexpr std::size_t KEY_ITERATIONS = 25000;
/// All that a creation writes.
constexpr std::uint64_t LARGEST_NEW_STORE = PlainHeader::SIZE + StoreHeader::SIZE + storedSize(PAGE_LENGTH, true);
/// No sum of an offset up to this and a few sizes overflows.
constexpr std::uint64_t LARGEST_OFFSET = std::uint64_t{1} << 62;

/// Zeroed bytes that are wiped when they go.
class WorkArea {
public:
    explicit WorkArea(std::size_t size) : m_buffer(clientlib_allocator(), size), m_size(size) {
        std::ranges::fill(bytes(), 0);
    }
    std::span<std::uint8_t> bytes() noexcept { return {m_buffer.get_nc(), m_size}; }

private:
    Crypto::DynamicBuffer m_buffer;
    std::size_t m_size;
};

}  // namespace

// ---- Opening

StoreStatus ObjectStoreImpl::openOrCreate(const char* password, bool create) {
    if (!m_file->IsOwnedByCurrentUser()) {
        return StoreStatus::NotOwned;
    }
    if (!m_file->IsRegularFile()) {
        return m_file->IsOkay() ? StoreStatus::InvalidStore : StoreStatus::ReadFailed;
    }
    const std::uint64_t size = m_file->GetFileSize();
    const bool hasHeader = size >= PlainHeader::SIZE;
    std::array<std::uint8_t, PlainHeader::SIZE> bytes{};
    if (!readAt(0, std::span(bytes).first(hasHeader ? bytes.size() : size)) || (!hasHeader && !create)) {
        return StoreStatus::ReadFailed;
    }
    if (!std::equal(MAGIC.begin(), MAGIC.begin() + std::min<std::uint64_t>(size, MAGIC.size()), bytes.begin())) {
        return StoreStatus::InvalidStore;
    }
    if (!hasHeader) {
        return createNewStore(password);
    }
    m_plainHeader = decode<PlainHeader>(bytes.data());
    if (m_plainHeader.version != 0) {
        return StoreStatus::UnsupportedVersion;
    }
    if ((m_plainHeader.flags & PlainHeader::COMPLETE) != 0) {
        return openExistingStore(password);
    }
    // A longer file has held objects, and only its flag is damaged.
    return size <= LARGEST_NEW_STORE ? createNewStore(password) : StoreStatus::InvalidStore;
}

StoreStatus ObjectStoreImpl::createNewStore(const char* password) {
    m_plainHeader = {.storeID = generateStoreID()};
    if (password != nullptr) {
        if (!StUtils::CheckPasswordAgainstPolicy(password)) {
            return StoreStatus::WeakPassword;
        }
        m_plainHeader.flags = PlainHeader::ENCRYPTED;
        deriveKey(password);
        m_storeHeader.firstPageIV = generateIV();
    }
    m_entries.resize(ENTRIES_PER_PAGE);
    m_nextFreeOffset = linkTo(0).offset + storedPageSize();

    m_file->MakePrivate();
    if (!writeAt(0, encode(m_plainHeader)) || !writeStoreHeader() || !writeIndexPage(0) || !m_file->Flush()) {
        return StoreStatus::WriteFailed;
    }
    m_plainHeader.flags |= PlainHeader::COMPLETE;
    if (!writeAt(0, encode(m_plainHeader)) || !m_file->Flush() || !m_file->FlushDirectory()) {
        return StoreStatus::WriteFailed;
    }
    m_loadedCounter = m_storeHeader.writeCounter;
    return StoreStatus::Ok;
}

StoreStatus ObjectStoreImpl::openExistingStore(const char* password) {
    m_file->MakePrivate();
    if (isEncrypted() != (password != nullptr)) {
        return isEncrypted() ? StoreStatus::PasswordRequired : StoreStatus::NotEncrypted;
    }
    if (isEncrypted()) {
        deriveKey(password);
    }
    return refreshStore(StoreStatus::WrongPassword);
}

void ObjectStoreImpl::deriveKey(const char* password) {
    StUtils::Pbkdf2HmacSha256(m_key, m_key.size_reserved(), password, m_plainHeader.storeID, KEY_ITERATIONS);
}

// ---- The store header

StoreStatus ObjectStoreImpl::refreshStore(StoreStatus withoutMagic) {
    StoreStatus status = readStoreHeader(withoutMagic);
    if (!failed(status) && (m_storeHeader.recoveryFlags & StoreHeader::RECOVERING) != 0) {
        status = doRecovery();
    }
    return failed(status) || m_loadedCounter == m_storeHeader.writeCounter ? status : loadIndexPages();
}

// The header has no HMAC. Damage to an encrypted block shows in the constants that it holds.
StoreStatus ObjectStoreImpl::readStoreHeader(StoreStatus withoutMagic) {
    std::array<std::uint8_t, StoreHeader::SIZE> bytes{};
    if (!readAt(m_plainHeader.storeHeaderOffset, bytes)) {
        return StoreStatus::ReadFailed;
    }
    if (isEncrypted()) {
        applyCipher(Direction::Decrypt, m_plainHeader.storeID, bytes);
    }
    const auto header = decode<StoreHeader>(bytes.data());
    if (header.magic != MAGIC) {
        return withoutMagic;
    }
    if (header.length != StoreHeader::SIZE || header.granule != GRANULE || header.pageLength != PAGE_LENGTH) {
        return StoreStatus::InvalidStore;
    }
    m_storeHeader = header;
    return StoreStatus::Ok;
}

bool ObjectStoreImpl::writeStoreHeader() {
    auto bytes = encode(m_storeHeader);
    if (isEncrypted()) {
        applyCipher(Direction::Encrypt, m_plainHeader.storeID, bytes);
    }
    return writeAt(m_plainHeader.storeHeaderOffset, bytes);
}

StoreStatus ObjectStoreImpl::doRecovery() {
    m_loadedCounter.reset();
    const std::uint64_t target = m_storeHeader.recoveryTarget;
    if (m_storeHeader.recoveryLength != storedPageSize() || target == 0 || target >= m_storeHeader.recoverySource) {
        return StoreStatus::InvalidStore;
    }
    WorkArea saved(storedPageSize());
    if (!readAt(m_storeHeader.recoverySource, saved.bytes())) {
        return StoreStatus::ReadFailed;
    }
    m_storeHeader.recoveryFlags &= ~StoreHeader::RECOVERING;
    return writeAt(target, saved.bytes()) && m_file->Flush() && writeStoreHeader() && m_file->Flush()
               ? StoreStatus::Ok
               : StoreStatus::WriteFailed;
}

// ---- Index pages

IndexEntry ObjectStoreImpl::linkTo(std::size_t page) const noexcept {
    if (page != 0) {
        return m_entries[page * ENTRIES_PER_PAGE - 1];
    }
    return {.length = PAGE_LENGTH,
            .offset = roundUp(std::uint64_t{m_plainHeader.storeHeaderOffset} + StoreHeader::SIZE),
            .allocatedSize = storedPageSize(),
            .kind = IndexEntry::Kind::Link,
            .encrypted = isEncrypted(),
            .iv = m_storeHeader.firstPageIV};
}

StoreStatus ObjectStoreImpl::loadIndexPages() {
    m_loadedCounter.reset();
    m_entryCount = 0;
    m_entries.clear();
    WorkArea page(PAGE_LENGTH);
    std::uint64_t endOfPage = 0;
    for (IndexEntry link = linkTo(0); link.kind != IndexEntry::Kind::Free; link = m_entries.back()) {
        if (link.kind != IndexEntry::Kind::Link || link.length != PAGE_LENGTH || link.offset < endOfPage) {
            return StoreStatus::InvalidStore;
        }
        if (const StoreStatus status = readImage(link, page.bytes()); failed(status)) {
            return status;
        }
        for (std::size_t slot = 0; slot < ENTRIES_PER_PAGE; ++slot) {
            m_entries.push_back(decode<IndexEntry>(&page.bytes()[slot * IndexEntry::SIZE]));
        }
        endOfPage = link.offset + storedPageSize();
    }

    const std::size_t lastPageStart = m_entries.size() - ENTRIES_PER_PAGE;
    std::size_t count = m_entries.size();
    while (count > lastPageStart && m_entries[count - 1].kind == IndexEntry::Kind::Free) {
        --count;
    }
    m_nextFreeOffset = endOfPage;
    if (count > lastPageStart) {
        const IndexEntry& last = m_entries[count - 1];
        if (last.offset < endOfPage || last.offset > LARGEST_OFFSET) {
            return StoreStatus::InvalidStore;
        }
        m_nextFreeOffset = last.offset + last.allocatedSize;
    }
    m_entryCount = count;
    m_loadedCounter = m_storeHeader.writeCounter;
    return StoreStatus::Ok;
}

bool ObjectStoreImpl::writeIndexPage(std::size_t page) {
    WorkArea image(PAGE_LENGTH);
    for (std::size_t slot = 0; slot < ENTRIES_PER_PAGE; ++slot) {
        std::ranges::copy(encode(m_entries[page * ENTRIES_PER_PAGE + slot]), &image.bytes()[slot * IndexEntry::SIZE]);
    }
    return writeImage(linkTo(page), image.bytes());
}

// The only way in which a page changes. Its old image is saved after all that is in use, and the header points to that
// copy while the page is written.
StoreStatus ObjectStoreImpl::writeIndexPageToFileWithRecovery(std::size_t page) {
    WorkArea saved(storedPageSize());
    if (!readAt(linkTo(page).offset, saved.bytes())) {
        return StoreStatus::ReadFailed;
    }
    if (!writeAt(m_nextFreeOffset, saved.bytes()) || !m_file->Flush()) {
        return StoreStatus::WriteFailed;
    }
    m_storeHeader.recoveryLength = storedPageSize();
    m_storeHeader.recoverySource = m_nextFreeOffset;
    m_storeHeader.recoveryTarget = linkTo(page).offset;
    m_storeHeader.recoveryFlags |= StoreHeader::RECOVERING;
    ++m_storeHeader.writeCounter;
    if (!writeStoreHeader() || !m_file->Flush() || !writeIndexPage(page) || !m_file->Flush()) {
        return StoreStatus::WriteFailed;
    }
    m_storeHeader.recoveryFlags &= ~StoreHeader::RECOVERING;
    if (!writeStoreHeader() || !m_file->Flush()) {
        return StoreStatus::WriteFailed;
    }
    m_loadedCounter = m_storeHeader.writeCounter;
    return StoreStatus::Ok;
}

// ---- Images

StoreStatus ObjectStoreImpl::readImage(const IndexEntry& entry, std::span<std::uint8_t> data) {
    if (entry.encrypted == 0) {
        return readAt(entry.offset, data) ? StoreStatus::Ok : StoreStatus::ReadFailed;
    }
    if (!isEncrypted()) {
        return StoreStatus::InvalidStore;
    }
    const std::uint64_t size = storedSize(entry.length, true);
    if (size <= MAC_SIZE || size > m_file->GetFileSize()) {
        return StoreStatus::ReadFailed;
    }
    WorkArea image(size);
    if (!readAt(entry.offset, image.bytes())) {
        return StoreStatus::ReadFailed;
    }
    applyCipher(Direction::Decrypt, entry.iv, image.bytes().subspan(MAC_SIZE));
    const std::span<const std::uint8_t> plain = image.bytes().subspan(MAC_SIZE, data.size());
    const StUtils::Digest mac = StUtils::HmacSha256(m_key, plain);
    if (!Crypto::CryptoUtil::safe_memcmp(mac.data(), mac.size(), image.bytes().data(), MAC_SIZE)) {
        return StoreStatus::IntegrityFailure;
    }
    std::ranges::copy(plain, data.begin());
    return StoreStatus::Ok;
}

bool ObjectStoreImpl::writeImage(const IndexEntry& entry, std::span<const std::uint8_t> data) {
    if (entry.encrypted == 0) {
        return writeAt(entry.offset, data);
    }
    WorkArea image(storedSize(entry.length, true));
    std::ranges::copy(StUtils::HmacSha256(m_key, data), image.bytes().begin());
    std::ranges::copy(data, &image.bytes()[MAC_SIZE]);
    applyCipher(Direction::Encrypt, entry.iv, image.bytes().subspan(MAC_SIZE));
    return writeAt(entry.offset, image.bytes());
}

void ObjectStoreImpl::applyCipher(Direction direction, const Block& iv, std::span<std::uint8_t> blocks) const {
    namespace Ciphers = Crypto::Ciphers;
    zemtc::auto_ptr<Ciphers::SymmetricCipherImpl> cipher;
    m_provider->createSymmetricCipher(
        cipher, Ciphers::Type::AES256, Ciphers::Mode::CBC,
        direction == Direction::Encrypt ? Ciphers::Operation::Encrypt : Ciphers::Operation::Decrypt, /*padding=*/false);
    cipher->init(m_key.get(), m_key.size_used());
    WorkArea result(blocks.size() + GRANULE);
    std::size_t length = result.bytes().size();
    cipher->doAll(iv.data(), iv.size(), blocks.data(), blocks.size(), result.bytes().data(), length, nullptr, 0);
    std::ranges::copy(result.bytes().first(blocks.size()), blocks.begin());
}

bool ObjectStoreImpl::readAt(std::uint64_t offset, std::span<std::uint8_t> bytes) noexcept {
    return m_file->Position(offset) && m_file->Read(bytes.data(), bytes.size());
}

bool ObjectStoreImpl::writeAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) noexcept {
    return m_file->Position(offset) && m_file->Write(bytes.data(), bytes.size());
}

}  // namespace Corvane
