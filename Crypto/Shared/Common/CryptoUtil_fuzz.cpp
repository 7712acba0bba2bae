// Any bytes as PEM text, as a certificate's time, as DER, as a host name and as a client's list of protocols.
#include "Crypto/Shared/Common/CryptoUtil.hpp"

#include <cstdlib>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/SSL/ApplicationProtocols.hpp"
#include "Crypto/Shared/SSL/Engine.hpp"
#include "zemt/exception.hpp"

namespace {

template <class Action>
void mayRefuse(Action action) {
    try {
        action();
    } catch (const zemtc::exception& error) {
        error.mark_processed();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Crypto;
    const ReferenceBuffer bytes(data, size);
    const std::string_view text = bytes.view();
    DynamicBuffer out;
    DynamicBuffer other;
    CryptoUtil::PEMBlocks blocks(getAllocator());
    mayRefuse([&] { CryptoUtil::normalizePEM(text, out); });
    mayRefuse([&] { CryptoUtil::formatPEMString(text, out); });
    mayRefuse([&] { CryptoUtil::parseOwnCertificatePEM(text, blocks); });
    mayRefuse([&] { CryptoUtil::normalizeCertificateFormat(text, out); });
    mayRefuse([&] { CryptoUtil::convertGeneralizedTime(text); });
    mayRefuse([&] { CryptoUtil::convertDSASignatureFromASN1(bytes, out, other); });

    if (SSL::Engine::hostnameMatchesDNSName("db.good.test", text) && size < sizeof "*.good.test" - 1) {
        std::abort();
    }
    SSL::ApplicationProtocols protocols(getAllocator());
    const zemtc::string name("h2", getAllocator());
    protocols = std::span(&name, 1);
    protocols.selectProtocolFrom(data, size);
    return 0;
}
