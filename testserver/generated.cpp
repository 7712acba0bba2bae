#include "testserver/generated.hpp"

#include <mutex>
#include <random>

namespace testserver {

namespace {

constexpr std::size_t kPeriod = 65521;

}  // namespace

Bytes generatedBytes(std::uint64_t offset, std::size_t size) {
    static const Bytes period = [] {
        std::minstd_rand numbers;  // NOLINT(cert-msc32-c,cert-msc51-cpp): the same letters in every process
        Bytes letters(kPeriod, '\0');
        for (char& letter : letters) {
            letter = static_cast<char>('a' + numbers() % 26);
        }
        return letters;
    }();
    Bytes bytes;
    bytes.reserve(size);
    while (bytes.size() < size) {
        bytes.append(period, (offset + bytes.size()) % period.size(), size - bytes.size());
    }
    return bytes;
}

Excerpt generatedExcerpt(std::uint64_t offset, std::size_t size) {
    static std::mutex mutex;
    static std::shared_ptr<const Bytes> start;  // grows to the longest piece that was asked for
    const std::lock_guard lock(mutex);
    if (start == nullptr || start->size() < kPeriod + size) {
        start = std::make_shared<const Bytes>(generatedBytes(0, kPeriod + size));
    }
    return {start, ByteView(*start).substr(offset % kPeriod, size)};
}

Checksum& Checksum::add(ByteView bytes) {
    // FNV-1a, with plain pointers for the sake of builds without optimisation.
    std::uint64_t value = m_value;
    for (const char *byte = bytes.data(), *const end = byte + bytes.size(); byte != end; ++byte) {
        value = (value ^ static_cast<unsigned char>(*byte)) * 0x100000001B3;
    }
    m_value = value;
    return *this;
}

}  // namespace testserver
