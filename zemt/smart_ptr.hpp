// Shared ownership at the price of one allocation: the count lies in front of the object.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "zemt/memory.hpp"

namespace zemtc {

/// One of the owners of an object made by `make_smart`. The last owner destroys the object and returns its block to
/// the allocator it came from. Different pointers to one object may be used on different threads.
template <class T>
class smart_ptr {
public:
    using element_type = T;

    constexpr smart_ptr() noexcept = default;
    constexpr smart_ptr(std::nullptr_t) noexcept {}
    smart_ptr(const smart_ptr& other) noexcept : object_(other.object_) { add_reference_(); }
    smart_ptr(smart_ptr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}

    /// From a pointer to a derived class. A pointer to the base must be able to find and destroy the whole object.
    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    smart_ptr(smart_ptr<U> other) noexcept {
        static_assert(std::is_same_v<const U, const T> || std::has_virtual_destructor_v<T> ||
                      (std::is_standard_layout_v<U> && std::is_trivially_destructible_v<U>));
        T* object = other.get();
        object_ = const_cast<std::remove_const_t<T>*>(object);
        other.object_ = nullptr;
    }

    smart_ptr& operator=(smart_ptr other) noexcept {
        swap(other);
        return *this;
    }

    ~smart_ptr() { reset(); }

    T* get() const noexcept { return static_cast<T*>(object_); }
    T* operator->() const noexcept { return get(); }
    T& operator*() const noexcept { return *get(); }
    explicit operator bool() const noexcept { return object_ != nullptr; }
    friend bool operator==(const smart_ptr& a, const smart_ptr& b) noexcept { return a.object_ == b.object_; }

    /// The number of owners; 0 for an empty pointer.
    std::size_t use_count() const noexcept { return object_ != nullptr ? header_of_(get()).references.load() : 0; }

    void reset() noexcept { reset_c_(&object_); }
    void swap(smart_ptr& other) noexcept { std::swap(object_, other.object_); }

    /// The tag with which `new` creates an object into this pointer.
    smartptr_mem_ref mem_ref() noexcept { return {&reset_c_, &object_}; }

    static void reset_c_(void** slot) noexcept {
        if (T* object = static_cast<T*>(std::exchange(*slot, nullptr))) {
            smartptr_header& header = header_of_(object);
            if (header.references.fetch_sub(1) == 1) {
                object->~T();
                header.owner->deallocate(&header);
            }
        }
    }

private:
    template <class U>
    friend class smart_ptr;

    static smartptr_header& header_of_(T* object) noexcept {
        return static_cast<smartptr_header*>(impl::complete_object(object))[-1];
    }

    void add_reference_() const noexcept {
        if (object_ != nullptr) {
            header_of_(get()).references.fetch_add(1);
        }
    }

    void* object_ = nullptr;  ///< a T*, untyped because the placement forms of `new` write it
};

/// Creates a T on `owner`. The allocator is not passed to the constructor by itself.
template <class T, class... Arguments>
smart_ptr<T> make_smart(allocator& owner, Arguments&&... arguments) {
    static_assert(alignof(T) <= sizeof(smartptr_header));
    smart_ptr<T> pointer;
    new (pointer.mem_ref(), owner) T(std::forward<Arguments>(arguments)...);
    return pointer;
}

}  // namespace zemtc
