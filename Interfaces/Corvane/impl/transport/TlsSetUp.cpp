// The step of `open` that puts TLS on the connected transport.
#include "Crypto/Shared/Provider/Provider.hpp"
#include "Crypto/Shared/SSL/Filter.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"
#include "Interfaces/Corvane/impl/transport/TlsOptions.hpp"
#include "interfaces-common/TracePrinters.hpp"

namespace Corvane {
namespace {

using Crypto::SSL::Filter;

struct SummaryOf {
    const Crypto::SSL::Engine& engine;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, SummaryOf summary) {
    const Crypto::Provider::Type type = summary.engine.getConfiguration().getProviderType();
    const char* const version = Crypto::Provider::Provider::getInstance(type)->getLibraryVersion();
    const Crypto::SSL::EncryptionInfo& info = summary.engine.getEncryptionInfo();
    return stream << "[TLS SUMMARY] PROVIDER: " << Crypto::Provider::Type_tostring(type)
                  << ", LIBRARY VERSION: " << (version != nullptr ? version : "")
                  << ", TLS VERSION: " << Crypto::SSL::protocolversion_toDisplayString(info.protocolVersion)
                  << ", ALGORITHM: " << info.cipherSuite
                  << ", MUTUAL AUTH: " << (info.mutualAuthentication ? "YES" : "NO");
}

}  // namespace

/// The last step before the first byte: a URI that asks for encryption leaves it with a filter, or not at all.
zemtc::auto_ptr<Communication::Raw::Filter> SocketCommunication::createFilter(Communication::Raw::Stream& transport,
                                                                              const support::StopWatch& watch) {
    const std::optional<TlsOptions> options = TlsOptions::read(m_uri);
    if (!options) {
        return {};
    }
    const bool isClient = options->contextType == Crypto::SSL::ContextType::EXTERNAL;
    const char* const step = isClient ? "SSL INIT & HANDSHAKE " : "SSL INIT & HANDSHAKE (2) ";
    TRACE_LINE(m_tracerSource, DISTRIBUTION_WARNING, "STARTING " << step << InterfacesCommon::currenttime);

    zemtc::allocator& allocator = m_runtimeItem.getAllocator();
    zemtc::auto_ptr<Filter> filter = Filter::create(&transport, Filter::Type::Initiator, options->contextType,
                                                    options->createConfiguration(m_host.c_str(), allocator), allocator);
    // Only now, since reading the stores or making a key takes time. A filter that fails sends no closing bytes.
    filter->setTimeout(timeLeft(watch, Phase::Opening));
    filter->connect();
    filter->setTimeout(support::NO_TIMEOUT);

    TRACE_LINE(m_tracerSource, DISTRIBUTION_WARNING, "DONE " << step << InterfacesCommon::currenttime);
    if (isClient) {
        TRACE_LINE(m_tracerSource, DISTRIBUTION_INFO, SummaryOf{*filter->getEngine()});
    }
    return filter;
}

}  // namespace Corvane
