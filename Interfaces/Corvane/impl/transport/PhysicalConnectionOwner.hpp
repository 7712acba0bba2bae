#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/runtime/ClientType.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "include/Corvane.h"

namespace Communication::Protocol {
class ReplySegment;
}

namespace Corvane {

class ClientInfo;
class ConnectProperties;
class RoundTripObserver;
class PhysicalConnectionSet;
struct Diagnostics;

/// What server sessions and their set need of the logical connection. Called under that connection's lock.
class PhysicalConnectionOwner {
public:
    /// Returns the properties from which the URL of every session is built.
    virtual const ConnectProperties& propertiesForSession() const = 0;
    /// Both may be null. A session's communication points to them for as long as it is open.
    virtual const char* proxyPasswordForSession() const = 0;
    virtual RoundTripObserver* passportHandlerForSession() = 0;
    virtual const ClientInfo& clientInfoForSession() const = 0;
    virtual ClientType clientTypeForSession() const = 0;

    /// Returns whether a server that can't be reached is to be tried last from now on.
    virtual bool marksUnreachableServers() const = 0;
    /// Returns whether the server wants to be told the anchor and the primary session when a further one is opened.
    virtual bool wantsSecondarySessionContext() const = 0;
    virtual const PhysicalConnectionSet& sessions() const = 0;
    /// Returns the client connection id of the primary session, choosing one when needed; 0 when there is none.
    virtual std::int32_t getPrimaryConnection() = 0;

    /// Points `data.requestPacket` at an empty request of `size` bytes, or of the standard size for 0. The packet must
    /// live as long as `data`, because the connect reply arrives in its buffer.
    virtual Corvane_Retcode provideLogonPacket(Runtime::AuthenticateData& data, Diagnostics& diagnostics,
                                               std::uint32_t size) = 0;
    /// Adds the entries of an error segment to `diagnostics`.
    virtual void readErrorSegment(const Communication::Protocol::ReplySegment& segment, Diagnostics& diagnostics) = 0;

    /// Returns the connection's current tracer, or null.
    virtual Tracer* tracerForSessions() const = 0;
    /// The user name or the client info has changed, by which the trace is filtered.
    virtual void onTraceIdentityChanged() = 0;
    /// The client info gets a newer value of this session variable. May throw `zemtc::bad_alloc`.
    virtual void forgetReportedVariable(const char* name) = 0;
    /// Returns whether a passport has been set through the passport interface.
    virtual bool hasPassport() const = 0;

protected:
    ~PhysicalConnectionOwner() = default;
};

}  // namespace Corvane
