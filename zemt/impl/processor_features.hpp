// Which optional instructions the processor at hand has. The library is built for the plain architecture, so each
// routine that uses more asks here at run time.
#pragma once

namespace zemtc::impl {

struct ProcessorFeatures {
    bool crc32 = false;        ///< CRC-32 (arm64 only).
    bool crc32c = false;       ///< CRC-32C.
    bool sha1 = false;         ///< SHA-1 rounds and message schedule.
    bool sha256 = false;       ///< SHA-256 rounds and message schedule.
    bool byteShuffle = false;  ///< Picking the bytes of a vector by a vector of indexes.
};

/// Asks the processor or the operating system. Works during static initialisation.
ProcessorFeatures detectProcessorFeatures() noexcept;

/// The answer of `detectProcessorFeatures`, asked once.
inline const ProcessorFeatures& processorFeatures() noexcept {
    static const ProcessorFeatures detected = detectProcessorFeatures();
    return detected;
}

}  // namespace zemtc::impl
