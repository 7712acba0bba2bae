#pragma once

namespace ExecutionClient {

/// What an execution context is doing. States are told apart by their address, never by their name.
class ContextState {
public:
    constexpr explicit ContextState(char const* name) noexcept : m_name(name) {}
    ContextState(ContextState const&) = delete;
    ContextState& operator=(ContextState const&) = delete;

    constexpr char const* getName() const noexcept { return m_name; }
    constexpr bool operator==(ContextState const& other) const noexcept { return this == &other; }

    static ContextState const Unknown;
    static ContextState const Initialized;
    static ContextState const Starting;
    static ContextState const Running;
    static ContextState const Suspended;
    static ContextState const Terminating;
    static ContextState const Terminated;
    static ContextState const NetworkRead;
    static ContextState const NetworkWrite;
    static ContextState const NetworkConnect;

private:
    char const* m_name;
};

}  // namespace ExecutionClient
