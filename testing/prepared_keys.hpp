#pragma once

#ifndef _WIN32
#include <string>
#include <vector>

#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"
#include "testing/replaced.hpp"
#endif

namespace testing {

#ifdef _WIN32
class PreparedKeys {};  // On Windows, the keys are made as usual.
#else
/// Hands out the same RSA keys for every test: making them would take longer than all else, above all under an
/// emulator. Those of one test differ.
class PreparedKeys {
public:
    PreparedKeys() { s_next = 0; }

private:
    using OpenSSL = Crypto::Provider::OpenSSL;
    using Generate = decltype(OpenSSL::EVP_PKEY_keygen);

    static int generate(EVP_PKEY_CTX* context, EVP_PKEY** key) {
        const OpenSSL& api = OpenSSL::getInstance();
        if (s_next == s_keys.size()) {
            EVP_PKEY* made = nullptr;
            s_generate(context, &made);
            const auto output = api.createWriteBIO();
            api.writePrivateKey(output.get(), made);
            api.EVP_PKEY_free(made);
            Crypto::DynamicBuffer text;
            output.readPending(text);
            s_keys.emplace_back(text.view());
        }
        const std::string& text = s_keys[s_next++];
        *key = api.readPrivateKey(api.createReadBIO(text.data(), text.size()).get(), nullptr).release();
        return *key != nullptr ? 1 : 0;
    }

    static inline std::vector<std::string> s_keys;
    static inline std::size_t s_next = 0;
    static inline Generate s_generate = nullptr;

    const Replaced<Generate> m_replaced{OpenSSL::getInstance().EVP_PKEY_keygen, [] {
                                            s_generate = s_generate != nullptr ? s_generate
                                                                               : OpenSSL::getInstance().EVP_PKEY_keygen;
                                            return generate;
                                        }()};
};
#endif

}  // namespace testing
