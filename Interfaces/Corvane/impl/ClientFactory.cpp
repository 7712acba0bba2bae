#include "Interfaces/Corvane/impl/ClientFactory.hpp"

#include <utility>

#include "Interfaces/Corvane/impl/SocketCommunication.hpp"
#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/support/StopWatch.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

[[noreturn]] void refuse(const char* product) {
    zemtc::tThrow(zemtc::runtime_error(__FILE__, __LINE__, "This client cannot create $product$")
                  << zemtc::msgarg_text("product", product));
}

}  // namespace

Network::AddrInfoList* ClientFactory::createAddrInfoList(zemtc::allocator& allocator, const char* host,
                                                         const char* service, const addrinfo* hints) {
    return Network::AddrInfoList::lookUp(allocator, host, service, hints).release();
}

IdleThread* ClientFactory::createIdleThread(zemtc::allocator& /*allocator*/) {
    refuse("an idle thread");
}

IdlePing* ClientFactory::createIdlePing(const zemtc::shared_ptr<PhysicalConnection>& /*connection*/,
                                        std::uint64_t /*intervalSeconds*/, bool /*pingDuringRequest*/,
                                        zemtc::allocator& /*allocator*/) {
    refuse("an idle ping");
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

RoutingInfo* ClientFactory::createRoutingInfo(Connection& /*connection*/, zemtc::allocator& /*allocator*/) {
    refuse("routing information");
}

support::StopWatch* ClientFactory::createStopWatch(zemtc::allocator& allocator) {
    return zemtc::make_auto<support::StopWatch>(allocator).release();
}

Connection* ClientFactory::createConnection(Environment& /*environment*/, zemtc::allocator& /*allocator*/) {
    refuse("a logical connection");
}

}  // namespace Corvane
