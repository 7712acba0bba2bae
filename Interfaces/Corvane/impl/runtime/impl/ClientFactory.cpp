#include "Interfaces/Corvane/impl/runtime/impl/ClientFactory.hpp"

#include <utility>

#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/IdlePing.hpp"
#include "Interfaces/Corvane/impl/connection/RoutingInfo.hpp"
#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"

namespace Corvane {

Network::AddrInfoList* ClientFactory::createAddrInfoList(zemtc::allocator& allocator, const char* host,
                                                         const char* service, const addrinfo* hints) {
    return Network::AddrInfoList::lookUp(allocator, host, service, hints).release();
}

IdleThread* ClientFactory::createIdleThread(zemtc::allocator& allocator) {
    return zemtc::make_auto<IdleThread>(allocator, allocator).release();
}

IdlePing* ClientFactory::createIdlePing(const zemtc::shared_ptr<PhysicalConnection>& connection,
                                        std::uint64_t intervalSeconds, bool pingDuringRequest,
                                        zemtc::allocator& allocator) {
    return zemtc::make_auto<IdlePing>(allocator, connection, intervalSeconds, pingDuringRequest).release();
}

NonBlockingSocket* ClientFactory::createNonBlockingSocket(Runtime& runtime, zemtc::allocator& allocator,
                                                          int addressFamily, const TracerSource* tracerSource) {
    return zemtc::make_auto<NonBlockingSocket>(allocator, RuntimeItem(runtime), addressFamily, tracerSource).release();
}

ClientCommunication* ClientFactory::createSocketCommunication(const ConnectionURI& uri, Runtime& runtime,
                                                              zemtc::allocator& allocator,
                                                              const TracerSource* tracerSource,
                                                              const char* proxyPassword,
                                                              zemtc::smart_ptr<Location> location) {
    return zemtc::make_auto<SocketCommunication>(allocator, uri, runtime, allocator, tracerSource, proxyPassword,
                                                 std::move(location))
        .release();
}

RoutingInfo* ClientFactory::createRoutingInfo(Connection& connection, zemtc::allocator& allocator) {
    return zemtc::make_auto<RoutingInfo>(allocator, connection, allocator).release();
}

support::StopWatch* ClientFactory::createStopWatch(zemtc::allocator& allocator) {
    return zemtc::make_auto<support::StopWatch>(allocator).release();
}

Connection* ClientFactory::createConnection(Environment& environment, zemtc::allocator& allocator) {
    return zemtc::make_auto<Connection>(allocator, environment, allocator).release();
}

}  // namespace Corvane
