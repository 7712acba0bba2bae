#pragma once

#include "Interfaces/Corvane/impl/runtime/Factory.hpp"

namespace Corvane {

/// Makes the client's own objects. It has no state.
class ClientFactory : public Factory {
public:
    Network::AddrInfoList* createAddrInfoList(zemtc::allocator& allocator, const char* host, const char* service,
                                              const addrinfo* hints) override;
    IdleThread* createIdleThread(zemtc::allocator& allocator) override;
    IdlePing* createIdlePing(const zemtc::shared_ptr<PhysicalConnection>& connection, std::uint64_t intervalSeconds,
                             bool pingDuringRequest, zemtc::allocator& allocator) override;
    NonBlockingSocket* createNonBlockingSocket(Runtime& runtime, zemtc::allocator& allocator, int addressFamily,
                                               const TracerSource* tracerSource) override;
    ClientCommunication* createSocketCommunication(const ConnectionURI& uri, Runtime& runtime,
                                                   zemtc::allocator& allocator, const TracerSource* tracerSource,
                                                   const char* proxyPassword,
                                                   zemtc::smart_ptr<Location> location) override;
    RoutingInfo* createRoutingInfo(Connection& connection, zemtc::allocator& allocator) override;
    support::StopWatch* createStopWatch(zemtc::allocator& allocator) override;
    Connection* createConnection(Environment& environment, zemtc::allocator& allocator) override;
};

}  // namespace Corvane
