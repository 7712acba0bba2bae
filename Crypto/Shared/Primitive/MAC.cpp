#include "Crypto/Shared/Primitive/MAC.hpp"

#include "Crypto/Shared/Common/Trace.hpp"
#include "interfaces-common/SecureWipe.hpp"
#include "zemt/sstream.hpp"
#include "zemt/string.hpp"

namespace Crypto::Primitive {
namespace {

/// Out of line, so that the frames of the `update` functions have no trace stream in them.
[[gnu::cold, gnu::noinline]] void traceNullParameters(const void* data, std::size_t length) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Null parameters! input=" << data << ", length=" << length;
}

bool hasInput(const void* data, std::size_t length) {
    if (data == nullptr || length == 0) {
        traceNullParameters(data, length);
        return false;
    }
    return true;
}

template <class Message>
void wipe(Message& message) noexcept {
    InterfacesCommon::secureWipe(&message, sizeof(message));
}

template <class Hash>
zemtc::auto_ptr<MAC> createInitialized(zemtc::allocator& allocator) {
    auto hash = zemtc::make_auto<Hash>(allocator);
    hash->initialize();
    return hash;
}

}  // namespace

zemtc::auto_ptr<MAC> MAC::create(Type type, zemtc::allocator& allocator) {
    switch (type) {
    case Type::MD5: return createInitialized<MD5>(allocator);
    case Type::SHA1: return createInitialized<SHA1>(allocator);
    case Type::SHA256: return createInitialized<SHA256>(allocator);
    }
    return nullptr;
}

// ---- MD5

MD5::~MD5() {
    wipe(m_message);
}

void MD5::initialize() noexcept {
    m_message = {};
    zemt_md5_init(m_message.state);
}

void MD5::update(const void* data, std::size_t length) {
    if (hasInput(data, length)) {
        m_message.put(data, length);
    }
}

void MD5::final(void* out, std::size_t outLength) noexcept {
    m_message.finish(out, outLength);
    wipe(m_message);
}

// ---- SHA-1

SHA1::~SHA1() {
    wipe(m_message);
}

void SHA1::initialize() noexcept {
    m_message = {};
    zemt_sha1_init(m_message.state);
    m_corrupted = false;
}

void SHA1::update(const void* data, std::size_t length) {
    constexpr std::uint64_t LONGEST_MESSAGE = UINT64_MAX / 8;
    if (hasInput(data, length)) {
        m_corrupted = m_corrupted || length > LONGEST_MESSAGE - m_message.count;
        if (!m_corrupted) {
            m_message.put(data, length);
        }
    }
}

void SHA1::final(void* out, std::size_t outLength) noexcept {
    if (!m_corrupted) {
        m_message.finish(out, outLength);
        initialize();
    }
}

// ---- SHA-256

void SHA256::initialize() noexcept {
    m_message.count = 0;
    zemt_sha256_init(m_message.state);
}

void SHA256::update(const void* data, std::size_t length) {
    if (hasInput(data, length)) {
        m_message.put(data, length);
    }
}

void SHA256::final(void* out, std::size_t outLength) noexcept {
    if (outLength >= LENGTH) {
        m_message.finish(out, LENGTH);
        reset();
    }
}

void SHA256::reset() noexcept {
    wipe(m_message);
}

void SHA256::getChecksumHex(const FixedSizeBuffer<LENGTH, false>& digest, zemtc::string& text,
                            zemtc::allocator& allocator) {
    zemtc::ostringstream stream(allocator);
    stream.exceptions(zemtc::ios_base::badbit);
    stream << digest;
    text = stream.rdbuf()->str(allocator);
}

}  // namespace Crypto::Primitive
