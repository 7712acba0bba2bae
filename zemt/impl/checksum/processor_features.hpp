// Which checksum instructions the processor at hand has. The library is built for the plain architecture, so each
// routine that uses more asks here at run time.
#pragma once

namespace zemtc::impl {

struct ProcessorFeatures {
    bool crc32 = false;   ///< CRC-32 (arm64 only).
    bool crc32c = false;  ///< CRC-32C.
};

/// Asks the processor or the operating system; callers keep the answer. Works during static initialisation.
ProcessorFeatures detectProcessorFeatures() noexcept;

}  // namespace zemtc::impl
