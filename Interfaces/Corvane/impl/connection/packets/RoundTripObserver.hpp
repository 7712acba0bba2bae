#pragma once

#include "protocol/Numbers.hpp"

namespace Corvane {

/// Watches the round trips of a connection, for end-to-end traces.
class RoundTripObserver {
public:
    virtual ~RoundTripObserver() = default;

    /// A request is about to be handed to the transport.
    virtual void handleDepart(Communication::Protocol::MessageTypeEnum messageType) = 0;
    /// Its reply has been received.
    virtual void handleReturn() = 0;
};

}  // namespace Corvane
