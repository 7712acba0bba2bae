// One-word owners of objects that are given up with `release` (see zemt/refcounted.hpp).
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "zemt/mem_ref.hpp"

namespace zemtc {
namespace impl {

/// An owner of a U may become an owner of a T.
template <class U, class T>
concept usable_as = std::is_convertible_v<U*, T*>;

/// What all handles share: the pointer, its release and the way to read it.
template <class T>
class handle_base {
public:
    using element_type = T;

    handle_base(const handle_base&) = delete;
    handle_base& operator=(const handle_base&) = delete;

    T* get() const noexcept { return static_cast<T*>(object_); }
    T* operator->() const noexcept { return get(); }
    T& operator*() const noexcept { return *get(); }
    explicit operator bool() const noexcept { return object_ != nullptr; }

    /// Releases the object, if there is one, and leaves the handle empty.
    void reset() noexcept { release_slot(&object_); }

    /// Empties the handle and passes its reference on to the caller.
    [[nodiscard]] T* detach() noexcept { return static_cast<T*>(std::exchange(object_, nullptr)); }

    void swap(handle_base& other) noexcept { std::swap(object_, other.object_); }

    /// The tag with which `new` creates an object into this handle.
    handle_mem_ref mem_ref() noexcept { return {&release_slot, &object_}; }

    friend bool operator==(const handle_base& left, const handle_base& right) noexcept {
        return left.object_ == right.object_;
    }
    friend bool operator==(const handle_base& handle, std::nullptr_t) noexcept { return !handle; }

protected:
    constexpr handle_base() noexcept = default;
    explicit handle_base(T* object) noexcept : object_(const_cast<std::remove_const_t<T>*>(object)) {}
    handle_base(handle_base&& other) noexcept : handle_base(other.detach()) {}
    handle_base& operator=(handle_base&& other) noexcept {
        handle_base(std::move(other)).swap(*this);
        return *this;
    }
    ~handle_base() { reset(); }

private:
    static void release_slot(void** slot) noexcept {
        if (void* object = std::exchange(*slot, nullptr)) {
            static_cast<std::remove_const_t<T>*>(object)->release();
        }
    }

    void* object_ = nullptr;
};

}  // namespace impl

/// Owns a `releasable` object. Moves, but does not copy.
template <class T>
class releasable_handle : public impl::handle_base<T> {
public:
    constexpr releasable_handle() noexcept = default;

    /// Takes over the caller's hold on `object`.
    explicit releasable_handle(T* object) noexcept : impl::handle_base<T>(object) {}

    template <impl::usable_as<T> U>
    releasable_handle(releasable_handle<U>&& other) noexcept : impl::handle_base<T>(other.detach()) {}
};

/// Owns one reference of a `refcounted` object. Moves, but does not copy.
template <class T>
class refcounted_handle : public impl::handle_base<T> {
public:
    constexpr refcounted_handle() noexcept = default;

    /// Takes over one reference that the caller holds.
    explicit refcounted_handle(T* object) noexcept : impl::handle_base<T>(object) {}

    template <impl::usable_as<T> U>
    refcounted_handle(refcounted_handle<U>&& other) noexcept : impl::handle_base<T>(other.detach()) {}

    /// A handle with a new reference to `object`, which may be null.
    static refcounted_handle share(T* object) {
        if (object != nullptr) {
            const_cast<std::remove_const_t<T>*>(object)->addReference();
        }
        return refcounted_handle(object);
    }
};

/// Shares a `refcounted` object: every copy holds a reference of its own. Copies may live on different threads.
template <class T>
class smartptr_handle : public impl::handle_base<T> {
public:
    constexpr smartptr_handle() noexcept = default;
    constexpr smartptr_handle(std::nullptr_t) noexcept {}
    smartptr_handle(const smartptr_handle& other) noexcept : smartptr_handle(share(other.get())) {}
    smartptr_handle(smartptr_handle&&) noexcept = default;
    ~smartptr_handle() = default;

    template <impl::usable_as<T> U>
    smartptr_handle(smartptr_handle<U> other) noexcept : impl::handle_base<T>(other.detach()) {}

    template <impl::usable_as<T> U>
    smartptr_handle(refcounted_handle<U>&& other) noexcept : impl::handle_base<T>(other.detach()) {}

    smartptr_handle& operator=(smartptr_handle other) noexcept {
        this->swap(other);
        return *this;
    }

    /// A handle with a new reference to `object`, which may be null.
    static smartptr_handle share(T* object) noexcept { return refcounted_handle<T>::share(object); }

    /// A handle that takes over one reference that the caller holds.
    static smartptr_handle adopt(T* object) noexcept { return refcounted_handle<T>(object); }
};

/// Creates a T on `owner`, held by a handle of the given kind. The allocator is not passed to the constructor by
/// itself: `make_handle<Session>(a, a, name)`, `make_handle<Mapping, releasable_handle>(a, a)`.
template <class T, template <class> class Handle = smartptr_handle, class... Arguments>
Handle<T> make_handle(allocator& owner, Arguments&&... arguments) {
    static_assert(alignof(T) <= alignof(std::max_align_t));
    Handle<T> handle;
    new (handle.mem_ref(), owner) T(std::forward<Arguments>(arguments)...);
    return handle;
}

}  // namespace zemtc
