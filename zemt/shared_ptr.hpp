// Shared and weak ownership through a separate control block.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

#include "zemt/memory.hpp"
#include "zemt/throw.hpp"

namespace zemtc {

/// The counting policy: an atomic count that starts at 1.
class RefCountFastImp {
public:
    std::int64_t get() const noexcept { return count_.load(); }
    void increment() noexcept { count_.fetch_add(1); }
    /// True when the count has reached 0.
    bool decrement() noexcept { return count_.fetch_sub(1) == 1; }

    /// False, and no change, when the count has already reached 0.
    bool increment_if_alive() noexcept {
        std::int64_t count = count_.load();
        while (count > 0) {
            if (count_.compare_exchange_weak(count, count + 1)) {
                return true;
            }
        }
        return false;
    }

private:
    std::atomic<std::int64_t> count_{1};
};

/// The control block. What every copy touches lies in its second half, on a cache line apart from the rest.
template <class T, class Deleter, class Count>
struct RefCountBase {
    static constexpr std::size_t size = sharedptr_mem_ref::control_block_size;

    RefCountBase(T* managed, allocator& memory) noexcept : owner(&memory), object(managed) {
        static_assert(offsetof(RefCountBase, object) == size / 2 && sizeof(RefCountBase) <= size);
    }

    /// Gives up one use; the last one takes the object, and the block unless weak pointers remain.
    void own_decrement() noexcept {
        if (use_count.decrement()) {
            destroy_object();
            block_decrement();
        }
    }

    void block_decrement() noexcept {
        if (block_count.decrement()) {
            owner->deallocate(this);
        }
    }

    void destroy_object() noexcept {
        Deleter::destroy(object, *owner);
        object = nullptr;
    }

    allocator* owner;   ///< holds this block and the object
    Count block_count;  ///< 1 for all shared pointers together, and 1 for each weak pointer
    std::byte padding[size / 2 - sizeof(void*) - sizeof(Count)];
    T* object;        ///< null once destroyed
    Count use_count;  ///< the number of shared pointers
};

/// What shared and weak pointers have in common: the address of a control block, or null.
template <class T, class Deleter, class Count>
class PtrBase {
public:
    using element_type = T;

    /// The number of shared pointers to the object.
    std::int64_t use_count() const noexcept { return block_ != nullptr ? block()->use_count.get() : 0; }

protected:
    using block_type = RefCountBase<T, Deleter, Count>;

    constexpr PtrBase() noexcept = default;
    explicit PtrBase(void* block) noexcept : block_(block) {}

    PtrBase(T* object, allocator& owner) {
        if (object == nullptr) {
            return;
        }
        block_ = new_block(object, owner);
        if (block_ == nullptr) {
            Deleter::destroy(object, owner);
            throw_zemt_bad_allocation("zemt/shared_ptr", 577);
        }
    }

    /// Null when there is no memory.
    static block_type* new_block(T* object, allocator& owner) noexcept {
        void* storage = owner.allocateNoThrow(block_type::size);
        return storage != nullptr ? ::new (storage) block_type(object, owner) : nullptr;
    }

    block_type* block() const noexcept { return static_cast<block_type*>(block_); }
    block_type* take_block() noexcept { return static_cast<block_type*>(std::exchange(block_, nullptr)); }

    /// The block with one more use, or null when the object's last use is already gone.
    block_type* use_if_alive() const noexcept {
        return block_ != nullptr && block()->use_count.increment_if_alive() ? block() : nullptr;
    }

    void* block_ = nullptr;  ///< untyped because the placement forms of `new` read it
};

template <class T, class Deleter = default_deleter, class Count = RefCountFastImp>
class weak_ptr;

/// One of the owners of an object. The last owner destroys it and frees it through the allocator it came from.
/// Different pointers to one object may be used on different threads; one pointer is not guarded.
///
/// The pointer is a single word and doesn't convert between pointee types: `make_shared<Base, Derived>` makes a
/// pointer to a base class.
template <class T, class Deleter = default_deleter, class Count = RefCountFastImp>
class shared_ptr : public PtrBase<T, Deleter, Count> {
    using base = PtrBase<T, Deleter, Count>;
    using typename base::block_type;

public:
    constexpr shared_ptr() noexcept = default;
    constexpr shared_ptr(std::nullptr_t) noexcept {}

    /// Takes over `object`, whose storage came from `owner`. If this fails with `bad_alloc`, the object is destroyed.
    shared_ptr(T* object, allocator& owner) : base(object, owner) {}

    shared_ptr(const shared_ptr& other) noexcept : base(other.block_) {
        if (this->block_ != nullptr) {
            this->block()->use_count.increment();
        }
    }
    shared_ptr(shared_ptr&& other) noexcept : base(other.take_block()) {}

    /// Raises `bad_weak_ptr` when the object is gone.
    explicit shared_ptr(const weak_ptr<T, Deleter, Count>& weak) : shared_ptr(weak.lock()) {
        if (!*this) {
            throw_zemt_bad_weak_ptr("zemt/shared_ptr", __LINE__);
        }
    }

    shared_ptr& operator=(shared_ptr other) noexcept {
        swap(other);
        return *this;
    }

    ~shared_ptr() { reset(); }

    T* get() const noexcept { return this->block_ != nullptr ? this->block()->object : nullptr; }
    T* operator->() const noexcept { return this->block()->object; }
    T& operator*() const noexcept { return *this->block()->object; }
    explicit operator bool() const noexcept { return this->block_ != nullptr; }
    friend bool operator==(const shared_ptr& a, const shared_ptr& b) noexcept { return a.block_ == b.block_; }

    /// A copy while the use count is above 0, else an empty pointer.
    shared_ptr copy_if_alive() const noexcept { return shared_ptr(adopt_use{}, this->use_if_alive()); }

    void reset() noexcept {
        if (block_type* released = this->take_block()) {
            released->own_decrement();
        }
    }

    void swap(shared_ptr& other) noexcept { std::swap(this->block_, other.block_); }

    /// The tag with which `new` creates an object into this pointer.
    sharedptr_mem_ref mem_ref() noexcept { return {&reconstruct_c_, &this->block_}; }

    /// Releases what the tagged pointer holds and binds it to `object`. The old control block is used again if nobody
    /// else refers to it and it is from `owner`. False, with an empty pointer, when there is no memory for a block.
    static bool reconstruct_c_(const sharedptr_mem_ref* tag, void* object, allocator& owner) noexcept {
        auto* old = static_cast<block_type*>(std::exchange(*tag->slot, nullptr));
        if (object == nullptr) {  // there was no memory for the object either
            shared_ptr(adopt_use{}, old).reset();
            return false;
        }
        if (old != nullptr && old->use_count.decrement()) {
            old->destroy_object();
            if (old->block_count.decrement()) {
                if (old->owner == &owner) {
                    *tag->slot = ::new (old) block_type(static_cast<T*>(object), owner);
                } else {
                    old->owner->deallocate(old);
                }
            }
        }
        if (*tag->slot == nullptr) {
            *tag->slot = base::new_block(static_cast<T*>(object), owner);
        }
        tag->reserved = nullptr;
        return *tag->slot != nullptr;
    }

    /// See `make_shared`.
    template <class Made, class... Arguments>
    static shared_ptr create(allocator& owner, Arguments&&... arguments) {
        static_assert(std::is_same_v<const Made, const T> || std::has_virtual_destructor_v<T>);
        static_assert(alignof(Made) <= alignof(std::max_align_t));
        shared_ptr pointer;
        Made* object = new (pointer.mem_ref(), owner) Made(std::forward<Arguments>(arguments)...);
        pointer.block()->object = object;  // the base class need not lie at the start of the storage
        return pointer;
    }

private:
    friend class weak_ptr<T, Deleter, Count>;

    struct adopt_use {};
    shared_ptr(adopt_use /*tag*/, block_type* used) noexcept : base(used) {}
};

/// Refers to the object of shared pointers without keeping it alive.
template <class T, class Deleter, class Count>
class weak_ptr : public PtrBase<T, Deleter, Count> {
    using base = PtrBase<T, Deleter, Count>;
    using strong = shared_ptr<T, Deleter, Count>;

public:
    constexpr weak_ptr() noexcept = default;
    weak_ptr(const strong& pointer) noexcept : base(pointer.block_) { hold_block_(); }
    weak_ptr(const weak_ptr& other) noexcept : base(other.block_) { hold_block_(); }
    weak_ptr(weak_ptr&& other) noexcept : base(other.take_block()) {}

    weak_ptr& operator=(weak_ptr other) noexcept {
        swap(other);
        return *this;
    }

    ~weak_ptr() { reset(); }

    bool expired() const noexcept { return this->use_count() == 0; }
    /// An owner of the object, or an empty pointer when it is gone.
    strong lock() const noexcept { return strong(typename strong::adopt_use{}, this->use_if_alive()); }

    void reset() noexcept {
        if (auto* released = this->take_block()) {
            released->block_decrement();
        }
    }

    void swap(weak_ptr& other) noexcept { std::swap(this->block_, other.block_); }

private:
    void hold_block_() noexcept {
        if (this->block_ != nullptr) {
            this->block()->block_count.increment();
        }
    }
};

/// Creates a `Made` on `owner`, held as a T. The allocator is not passed to the constructor by itself.
template <class T, class Made = T, class... Arguments>
shared_ptr<T> make_shared(allocator& owner, Arguments&&... arguments) {
    return shared_ptr<T>::template create<Made>(owner, std::forward<Arguments>(arguments)...);
}

}  // namespace zemtc
