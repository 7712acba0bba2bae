#include "Crypto/Shared/Common/Trace.hpp"

using DiagnoseClient::TraceTopic;

constinit TraceTopic TRACE_CRYPTO("Crypto", "Detailed information about cryptographic processes");
constinit TraceTopic TRACE_CRYPTO_PLIMSEC("CryptoPlimsec", "Detailed information about Plimsec");
constinit TraceTopic TRACE_CRYPTO_SSL_PACKET("CryptoSSLPacket", "Detailed information about SSL packets");
constinit TraceTopic TRACE_FCX("Ferrocrypt", "Detailed information about the Ferrocrypt library");

namespace {

/// Never unregisters the topics: threads that outlive `main` still trace on them.
struct TopicInitializer {
    TopicInitializer() {
        TRACE_CRYPTO.init();
        TRACE_CRYPTO_PLIMSEC.init();
        TRACE_CRYPTO_SSL_PACKET.init();
        TRACE_FCX.init();
    }
} const topicInitializer;

}  // namespace
