#pragma once

#include <cstdint>

#include "zemt/shared_ptr.hpp"
#include "zemt/smart_ptr.hpp"

struct addrinfo;
class IdleThread;
class NonBlockingSocket;

namespace Network {
class AddrInfoList;
}

namespace support {
struct StopWatch;
}

namespace Corvane {

class ClientCommunication;
class Connection;
class ConnectionURI;
class Environment;
class IdlePing;
class Location;
class PhysicalConnection;
class RoutingInfo;
class Runtime;
class TracerSource;

/// Makes the objects for which a host, or a test, may want to put in its own.
///
/// Each object lives in the given allocator and belongs to the caller, who ends it with `zemtc::destroy`. A failure is
/// an exception, and leaves nothing allocated.
class Factory {
public:
    virtual ~Factory() = default;

    /// Looks a host up. Raises ERR_NETWORK_HOSTNAME_LOOKUP_ERROR or ERR_NETWORK_HOSTNAME_LOOKUP_SYSTEM_ERROR.
    virtual Network::AddrInfoList* createAddrInfoList(zemtc::allocator& allocator, const char* host,
                                                      const char* service, const addrinfo* hints) = 0;

    virtual IdleThread* createIdleThread(zemtc::allocator& allocator) = 0;

    virtual IdlePing* createIdlePing(const zemtc::shared_ptr<PhysicalConnection>& connection,
                                     std::uint64_t intervalSeconds, bool pingDuringRequest,
                                     zemtc::allocator& allocator) = 0;

    /// The tracer source may be null.
    virtual NonBlockingSocket* createNonBlockingSocket(Runtime& runtime, zemtc::allocator& allocator, int addressFamily,
                                                       const TracerSource* tracerSource) = 0;

    /// Not yet open. Tracer source and proxy password may be null, and must outlive the communication.
    virtual ClientCommunication* createSocketCommunication(const ConnectionURI& uri, Runtime& runtime,
                                                           zemtc::allocator& allocator,
                                                           const TracerSource* tracerSource, const char* proxyPassword,
                                                           zemtc::smart_ptr<Location> location) = 0;

    /// A factory that wants nothing collected may return null.
    virtual RoutingInfo* createRoutingInfo(Connection& connection, zemtc::allocator& allocator) = 0;

    /// Starts now, without a limit.
    virtual support::StopWatch* createStopWatch(zemtc::allocator& allocator) = 0;

    virtual Connection* createConnection(Environment& environment, zemtc::allocator& allocator) = 0;
};

}  // namespace Corvane
