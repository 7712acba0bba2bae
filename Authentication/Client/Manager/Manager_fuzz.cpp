// A server that replies anything. The input is its replies, each after one byte of length. Whatever they are, it
// doesn't pass for one that knows the password, and the password shows in no request, error text or trace line.

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "Authentication/Client/Manager/Manager.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Provider/Internal/InternalProvider.hpp"
#include "testing/recorded_topics.hpp"
#include "zemt/stdexcept.hpp"

using namespace Authentication;
using namespace Authentication::Client;

namespace {

constexpr const char* PASSWORD = "Geheim42";

/// Does one round whatever the server asks for: the rounds would take nearly all of the fuzzer's time.
struct OneRoundProvider : Crypto::Provider::InternalProvider {
    using InternalProvider::InternalProvider;

    void hashKeyUsingPBKDF2WithHmacSHA256(const Crypto::Buffer& secret, const Crypto::Buffer& salt,
                                          std::size_t keyLength, std::size_t /*iterations*/,
                                          Crypto::Buffer& out) override {
        InternalProvider::hashKeyUsingPBKDF2WithHmacSHA256(secret, salt, keyLength, 1, out);
    }
};

void requireNoPassword(std::string_view shown) {
    if (shown.find(PASSWORD) != std::string_view::npos) {
        std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    testing::RecordedTopics trace{&TRACE_AUTHENTICATION, &TRACE_AUTHENTICATION_CODEC, &TRACE_CRYPTO};
    OneRoundProvider provider(allocator);

    Manager::Initiator logon(allocator);
    logon.setLogonName("USER");
    logon.initialize(true, nullptr);
    logon.setPlainVerifier(PASSWORD);
    for (const auto& method : logon.getMethods()) {
        method->setProvider(&provider);  // which can't do LDAP: that is left to Methods_fuzz
    }

    const void* output = nullptr;
    std::size_t outputLength = 0;
    EvalStatus status = EvalStatus::Initial;
    logon.evaluate(nullptr, 0, output, outputLength, status);
    for (std::size_t at = 0; at < size;) {
        const Crypto::DynamicBuffer reply(data + at + 1, std::min<std::size_t>(data[at], size - at - 1));
        at += 1 + reply.size_used();
        try {
            logon.evaluate(reply.get(), reply.size_used(), output, outputLength, status);
        } catch (const zemtc::runtime_error& saltTooLong) {
            saltTooLong.ignore_on_purpose();
        }
        if (logon.isAuthenticated() && logon.getActualAuthMethodType() == MethodType::PBKDF2) {
            std::abort();  // no input can know the server's proof
        }
        requireNoPassword({static_cast<const char*>(output), outputLength});
    }

    zemtc::string error(allocator);
    logon.getError(error);
    requireNoPassword(error.view());
    requireNoPassword(trace.take());
    return 0;
}
