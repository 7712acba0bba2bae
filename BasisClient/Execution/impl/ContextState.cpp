#include "BasisClient/Execution/ContextState.hpp"

namespace ExecutionClient {

constinit ContextState const ContextState::Unknown{"Unknown"};
constinit ContextState const ContextState::Initialized{"Initialized"};
constinit ContextState const ContextState::Starting{"Starting"};
constinit ContextState const ContextState::Running{"Running"};
constinit ContextState const ContextState::Suspended{"Suspended"};
constinit ContextState const ContextState::Terminating{"Terminating"};
constinit ContextState const ContextState::Terminated{"Terminated"};
constinit ContextState const ContextState::NetworkRead{"Network Read"};
constinit ContextState const ContextState::NetworkWrite{"Network Write"};
constinit ContextState const ContextState::NetworkConnect{"Network Connect"};

}  // namespace ExecutionClient
