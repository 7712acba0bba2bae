// Any bytes as all that a peer sends. They never make a handshake.
#include "Crypto/Shared/SSL/Filter.hpp"

#include <cstdlib>

#include "testing/plain_stream.hpp"
#include "zemt/exception.hpp"

namespace {

struct ScriptedPeer : testing::PlainStream {
    std::int64_t put(const void* /*data*/, std::size_t length) override { return static_cast<std::int64_t>(length); }
    std::int64_t take(void* buffer, std::size_t size) override {
        const std::size_t count = script.copy(static_cast<char*>(buffer), size);
        script.remove_prefix(count);
        return static_cast<std::int64_t>(count);
    }

    std::string_view script;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Crypto;
    using SSL::Filter;
    const ConfigurationHndl configuration = Configuration::create(getAllocator());
    configuration->setNewExternalConfiguration(nullptr, "", "", nullptr);
    configuration->setClientOpenSSLDefaultStoreUsed(false);
    configuration->setHostname("db.test");

    for (const Filter::Type type : {Filter::Type::Initiator, Filter::Type::Acceptor}) {
        ScriptedPeer peer;
        peer.script = ReferenceBuffer(data, size).view();
        try {
            const auto filter = Filter::create(&peer, type, SSL::ContextType::EXTERNAL, configuration, getAllocator());
            type == Filter::Type::Initiator ? filter->connect() : filter->accept(data, size / 2);
            std::abort();
        } catch (const zemtc::exception& error) {
            error.mark_processed();
        }
    }
    return 0;
}
