// A server that replies anything. The input is its replies, each behind one byte of length.

#include <algorithm>
#include <cstdlib>

#include "Authentication/Client/Manager/Manager.hpp"
#include "zemt/stdexcept.hpp"

using namespace Authentication;
using namespace Authentication::Client;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    Manager::Initiator logon(zemtc::allocator::global_allocator());
    logon.setLogonName("USER");
    logon.initialize(true, nullptr);
    logon.setPlainVerifier("password");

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
    }
    return 0;
}
