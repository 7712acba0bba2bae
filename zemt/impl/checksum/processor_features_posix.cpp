#include "zemt/impl/checksum/processor_features.hpp"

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
#elif defined(__aarch64__)
    features.crc32 = (getauxval(AT_HWCAP) & HWCAP_CRC32) != 0;
    features.crc32c = features.crc32;
#endif
    return features;
}

}  // namespace zemtc::impl
