#include "BasisClient/Execution/ContextState.hpp"

namespace ExecutionClient {

constinit const ContextState ContextState::Unknown{"Unknown"};
constinit const ContextState ContextState::Initialized{"Initialized"};
constinit const ContextState ContextState::Starting{"Starting"};
constinit const ContextState ContextState::Running{"Running"};
constinit const ContextState ContextState::Suspended{"Suspended"};
constinit const ContextState ContextState::Terminating{"Terminating"};
constinit const ContextState ContextState::Terminated{"Terminated"};
constinit const ContextState ContextState::NetworkRead{"Network Read"};
constinit const ContextState ContextState::NetworkWrite{"Network Write"};
constinit const ContextState ContextState::NetworkConnect{"Network Connect"};

}  // namespace ExecutionClient
