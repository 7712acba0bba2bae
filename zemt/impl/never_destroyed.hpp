#pragma once

#include <utility>

namespace zemtc::impl {

/// Holds a process-wide object whose destructor never runs, so that static destructors and threads that outlive
/// `main` can still use it. Works with `constinit` when the constructor of T does.
template <class T>
union never_destroyed {
    template <class... Arguments>
    constexpr explicit never_destroyed(Arguments&&... arguments) : value(std::forward<Arguments>(arguments)...) {}
    constexpr ~never_destroyed() {}  // NOLINT(modernize-use-equals-default): a defaulted one would be deleted

    T value;
};

}  // namespace zemtc::impl
