// The built-in crypto code beside OpenSSL, as on a processor without SHA instructions. OpenSSL keeps its vector code.
// With OPENSSL_ia32cap=0:0 in the environment it runs without that too.
// Links: talvo_crypto OpenSSL::Crypto

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "benchmarks/crypto_comparisons.hpp"
#include "zemt/impl/processor_features.hpp"

/// Takes the place of the library's own at link time.
zemtc::impl::ProcessorFeatures zemtc::impl::detectProcessorFeatures() noexcept {
    return {};
}

namespace {

/// OpenSSL reads these variables when it is loaded, so the program starts itself anew with them.
[[gnu::constructor]] void hideInstructionsFromOpenSsl(int /*argumentCount*/, char** arguments) {
    if (std::getenv("OPENSSL_ia32cap") == nullptr) {
        ::setenv("OPENSSL_ia32cap", ":~0x20000000", 1);  // all but SHA
        ::setenv("OPENSSL_armcap", "1", 1);              // NEON alone
        ::execv("/proc/self/exe", arguments);
        std::perror("starting anew");
        std::exit(1);
    }
}

}  // namespace

void bench::run() {
    compareWithOpenSsl("no SHA instructions", 0.9);
}
