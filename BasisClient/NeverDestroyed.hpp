#pragma once

#include <utility>

namespace BasisClient {

/// Holds a process-wide object whose destructor never runs, because other threads may still use it during exit.
/// With a `constexpr` constructor it is usable from any static initialiser:
///
///     constinit NeverDestroyed<SynchronizationClient::SystemMutex> s_mutex;
template <class T>
class NeverDestroyed {
public:
    template <class... Arguments>
    constexpr explicit NeverDestroyed(Arguments&&... arguments) : m_object(std::forward<Arguments>(arguments)...) {}
    NeverDestroyed(NeverDestroyed const&) = delete;
    NeverDestroyed& operator=(NeverDestroyed const&) = delete;
    ~NeverDestroyed() {}

    constexpr T& operator*() noexcept { return m_object; }
    constexpr T* operator->() noexcept { return &m_object; }

private:
    union {
        T m_object;
    };
};

}  // namespace BasisClient
