#pragma once

namespace ExecutionClient {

/// What an execution context is doing. States are told apart by their address, never by their name.
class ContextState {
public:
    constexpr explicit ContextState(const char* name) noexcept : m_name(name) {}
    ContextState(const ContextState&) = delete;
    ContextState& operator=(const ContextState&) = delete;

    constexpr const char* getName() const noexcept { return m_name; }
    constexpr bool operator==(const ContextState& other) const noexcept { return this == &other; }

    static const ContextState Unknown;
    static const ContextState Initialized;
    static const ContextState Starting;
    static const ContextState Running;
    static const ContextState Suspended;
    static const ContextState Terminating;
    static const ContextState Terminated;
    static const ContextState NetworkRead;
    static const ContextState NetworkWrite;
    static const ContextState NetworkConnect;

private:
    const char* m_name;
};

}  // namespace ExecutionClient
