// What the tests of the key store share.
#pragma once

#include <algorithm>
#include <cstring>
#include <string>

#include "Interfaces/Corvane/impl/CSE/store/KeyStoreImpl.hpp"
#include "Interfaces/Corvane/impl/CSE/store/ObjectStoreImpl.hpp"

namespace testing {

/// A store's file in memory, which can fail and lose power.
class MemoryStoreFile final : public Corvane::ObjectStoreFile {
public:
    bool Open(const char* /*path*/, unsigned /*flags*/) override {
        ClearError();
        return true;
    }
    bool Position(std::uint64_t offset) noexcept override {
        m_position = offset;
        return IsOkay();
    }
    bool Read(void* buffer, std::size_t length) noexcept override {
        if (!IsOkay() || !check(!failsReads && m_position <= bytes.size() && length <= bytes.size() - m_position)) {
            return false;
        }
        bytes.copy(static_cast<char*>(buffer), length, m_position);
        return true;
    }
    /// The write that fails gets half of its bytes into the file, unless they lie within one sector.
    bool Write(const void* data, std::size_t length) noexcept override {
        if (!IsOkay() || !check(m_position < LARGEST_SIZE)) {
            return false;
        }
        const bool isWhole = takeStep();
        const std::size_t count = isWhole ? length : m_position + length <= 512 ? 0 : length / 2;
        for (std::string* const content : {&bytes, &withLastWriteOnly}) {
            *content = content == &bytes ? bytes : flushed;
            content->resize(std::max<std::size_t>(content->size(), count != 0 ? m_position + count : 0));
            std::copy_n(static_cast<const char*>(data), count, content->data() + (count != 0 ? m_position : 0));
        }
        return isWhole;
    }
    bool Flush() noexcept override {
        if (IsOkay() && takeStep()) {
            flushed = withLastWriteOnly = bytes;
        }
        return IsOkay();
    }
    bool FlushDirectory() override { return IsOkay(); }
    std::uint64_t GetFileSize() noexcept override { return bytes.size(); }
    bool IsRegularFile() noexcept override { return true; }
    bool IsOwnedByCurrentUser() noexcept override { return isOwned; }
    void MakePrivate() noexcept override {}
    bool Lock() noexcept override { return IsOkay() && canLock; }

    std::string bytes;
    // What a loss of power may leave.
    std::string flushed;
    std::string withLastWriteOnly;

    int failingStep = 0;  ///< The write or flush that fails, counted from now and from 1.
    bool failsReads = false;
    bool canLock = true;
    bool isOwned = true;

private:
    static constexpr std::uint64_t LARGEST_SIZE = 1 << 22;

    bool takeStep() noexcept { return check(failingStep == 0 || --failingStep != 0); }

    std::uint64_t m_position = 0;
};

inline Corvane::KeyStore::KeyFields keyPairFields(std::string_view name, std::string_view value) {
    return {.name = name,
            .type = Corvane::KeyStore::KeyType::KeyPair,
            .algorithm = Corvane::KeyStore::KeyAlgorithm::RSAOAEP2048,
            .privateValue = value};
}

}  // namespace testing
