#include "zemt/impl/processor_features.hpp"

#if defined(__x86_64__)
#include <cpuid.h>
#elif defined(__aarch64__)
#include <sys/auxv.h>
#endif

namespace zemtc::impl {

ProcessorFeatures detectProcessorFeatures() noexcept {
    ProcessorFeatures features;
#if defined(__x86_64__)
    unsigned eax = 0;
    unsigned ebx = 0;
    unsigned ecx = 0;
    unsigned edx = 0;
    features.crc32c = __get_cpuid(1, &eax, &ebx, &ecx, &edx) != 0 && (ecx & bit_SSE4_2) != 0;
    features.byteShuffle = (ecx & bit_SSSE3) != 0;
    const bool sse41 = (ecx & bit_SSE4_1) != 0;  // the SHA routines shuffle their operands with it
    features.sha1 = sse41 && __get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx) != 0 && (ebx & bit_SHA) != 0;
    features.sha256 = features.sha1;
#elif defined(__aarch64__)
    const unsigned long capabilities = getauxval(AT_HWCAP);
    features.crc32 = (capabilities & HWCAP_CRC32) != 0;
    features.crc32c = features.crc32;
    features.sha1 = (capabilities & HWCAP_SHA1) != 0;
    features.sha256 = (capabilities & HWCAP_SHA2) != 0;
    features.byteShuffle = true;
#endif
    return features;
}

}  // namespace zemtc::impl
