// Owning objects that live on an allocator: `destroy` and `auto_ptr`. Brings the handles and placement forms along.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "zemt/allocator.hpp"
#include "zemt/handle.hpp"
#include "zemt/mem_ref.hpp"
#include "zemt/refcounted.hpp"

namespace zemtc {
namespace impl {

/// The start of the complete object that `object` is a part of. Ask before the destructor runs.
template <class T>
void* complete_object(T* object) noexcept {
    if constexpr (std::is_polymorphic_v<T>) {
        return const_cast<void*>(dynamic_cast<const void*>(object));
    } else {
        return const_cast<void*>(static_cast<const void*>(object));
    }
}

struct SpinLockScope {
    /// The back-off of the library's spin locks.
    static void yield_task() noexcept;
};

}  // namespace impl

/// Destroys an object, gives its storage back to `owner` and clears the pointer. Null does nothing.
template <class T>
void destroy(T*& pointer, allocator& owner) noexcept {
    if (T* object = std::exchange(pointer, nullptr)) {
        void* storage = impl::complete_object(object);
        object->~T();
        owner.deallocate(storage);
    }
}

/// How owning pointers dispose of their object.
struct default_deleter {
    template <class T>
    static void destroy(T* object, allocator& owner) noexcept {
        zemtc::destroy(object, owner);
    }
};

/// The only owner of an object or of a buffer of bytes, which it frees through the allocator it remembers. Moves,
/// but does not copy.
template <class T, class Deleter = default_deleter>
class auto_ptr {
public:
    using element_type = T;

    constexpr auto_ptr() noexcept = default;
    constexpr auto_ptr(std::nullptr_t) noexcept {}

    /// Takes over `object`, whose storage came from `owner`.
    auto_ptr(T* object, zemtc::allocator& owner) noexcept : words_{erased(object), &owner} {}

    auto_ptr(auto_ptr&& other) noexcept : words_(std::exchange(other.words_, {})) {}

    template <impl::usable_as<T> U>
    auto_ptr(auto_ptr<U, Deleter>&& other) noexcept {
        static_assert(std::is_same_v<const U, const T> || std::has_virtual_destructor_v<T>);
        words_.owner = other.allocator();
        words_.object = erased(other.release());
    }

    auto_ptr& operator=(auto_ptr&& other) noexcept {
        auto_ptr(std::move(other)).swap(*this);
        return *this;
    }

    ~auto_ptr() { reset(); }

    T* get() const noexcept { return static_cast<T*>(words_.object); }
    T* operator->() const noexcept { return get(); }
    T& operator*() const noexcept { return *get(); }
    T& operator[](std::size_t index) const noexcept { return get()[index]; }
    explicit operator bool() const noexcept { return words_.object != nullptr; }
    friend bool operator==(const auto_ptr& pointer, std::nullptr_t) noexcept { return !pointer; }

    /// The allocator of the object; may be null while there is no object.
    zemtc::allocator* allocator() const noexcept { return words_.owner; }

    /// Destroys the object, if there is one.
    void reset() noexcept { reset_c_(&words_); }

    /// Takes over `object` and destroys the previous one.
    void reset(T* object, zemtc::allocator& owner) noexcept {
        if (object != get()) {
            auto_ptr(object, owner).swap(*this);
        }
    }

    /// Passes the object on to the caller.
    [[nodiscard]] T* release() noexcept { return static_cast<T*>(std::exchange(words_.object, nullptr)); }

    void swap(auto_ptr& other) noexcept { std::swap(words_, other.words_); }

    /// The tag with which `new` creates an object into this pointer.
    auto_ptr_mem_ref mem_ref() noexcept { return {&reset_c_, &words_}; }

    static void reset_c_(auto_ptr_words* words) noexcept {
        if (void* object = std::exchange(words->object, nullptr)) {
            Deleter::destroy(static_cast<T*>(object), *words->owner);
        }
    }

private:
    static void* erased(T* object) noexcept { return const_cast<std::remove_const_t<T>*>(object); }

    auto_ptr_words words_;
};

/// Creates a T on `owner`. The allocator is not passed to the constructor by itself.
template <class T, class... Arguments>
auto_ptr<T> make_auto(allocator& owner, Arguments&&... arguments) {
    static_assert(alignof(T) <= alignof(std::max_align_t));
    auto_ptr<T> pointer;
    new (pointer.mem_ref(), owner) T(std::forward<Arguments>(arguments)...);
    return pointer;
}

/// A buffer of `size` bytes that are not cleared.
template <class Byte = char>
auto_ptr<Byte> make_buffer(allocator& owner, std::size_t size) {
    static_assert(sizeof(Byte) == 1 && std::is_trivial_v<Byte>);
    return {static_cast<Byte*>(owner.allocate(size)), owner};
}

/// Room for one T, inside the holder itself, that is filled later or never.
template <class T>
class auto_object : non_copyable {
public:
    auto_object() noexcept = default;
    ~auto_object() { reset(); }

    /// Destroys the previous object and builds a new one.
    template <class... Arguments>
    T& emplace(Arguments&&... arguments) {
        reset();
        object_ = new (storage_) T(std::forward<Arguments>(arguments)...);
        return *object_;
    }

    void reset() noexcept {
        if (T* object = std::exchange(object_, nullptr)) {
            object->~T();
        }
    }

    T* get() const noexcept { return object_; }
    T* operator->() const noexcept { return object_; }
    T& operator*() const noexcept { return *object_; }
    explicit operator bool() const noexcept { return object_ != nullptr; }

private:
    T* object_ = nullptr;
    alignas(T) unsigned char storage_[sizeof(T)]{};
};

/// Throws `bad_alloc`; fit to be the run time's new handler.
[[noreturn]] void new_handler();

/// Ends the process because an exception of an unexpected type was thrown.
[[noreturn]] void unexpected_handler() noexcept;

}  // namespace zemtc
