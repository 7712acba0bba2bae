// Placement forms of `new` that take an object's storage from an allocator and tie it to its owner in one step:
//
//     new (owner.mem_ref(), allocator) T(arguments);
//
// The owner receives the address of the storage, so its pointee type must be T or lie at the start of T. When the
// constructor throws, the storage is freed and the owner is empty. Most code uses the creation helper of the owner
// (`make_auto`, `make_handle`, ...) instead.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>

namespace zemtc {

class allocator;

/// Names a handle.
struct handle_mem_ref {
    void (*release)(void** slot);  ///< Releases the pointee and clears the slot.
    void** slot;
};

/// The two words of an `auto_ptr`.
struct auto_ptr_words {
    void* object = nullptr;
    allocator* owner = nullptr;
};

/// Names an `auto_ptr`.
struct auto_ptr_mem_ref {
    void (*release)(auto_ptr_words* pointer);  ///< Destroys the pointee and clears the pointer.
    auto_ptr_words* pointer;
};

/// What lies directly in front of the complete object of a `smart_ptr`, in the same block.
struct smartptr_header {
    std::atomic<std::uint64_t> references;
    allocator* owner;
};
static_assert(sizeof(smartptr_header) == 16);

/// Names a `smart_ptr`.
struct smartptr_mem_ref {
    void (*release)(void** slot);  ///< Releases the pointee and clears the slot.
    void** slot;
};

/// Names a `shared_ptr`.
struct sharedptr_mem_ref {
    static constexpr std::size_t control_block_size = 128;

    /// Releases the previous pointee and binds `object` to a control block from `owner`. When it answers false, the
    /// slot is null: there was no memory for the block, or `object` is null.
    bool (*build)(const sharedptr_mem_ref* tag, void* object, allocator& owner);
    void** slot;  ///< Holds the address of the control block.
    mutable void* reserved = nullptr;
};

}  // namespace zemtc

// A previous pointee is released in every case, so the owner is empty after a failure.
// `bytes` replaces the size of the type; `caller` is a code address for diagnostics.

void* operator new(std::size_t size, zemtc::handle_mem_ref ref, zemtc::allocator& owner);
void operator delete(void* storage, zemtc::handle_mem_ref ref, zemtc::allocator& owner) noexcept;
void* operator new(std::size_t size, zemtc::handle_mem_ref ref, zemtc::allocator& owner, std::size_t bytes);
void operator delete(void* storage, zemtc::handle_mem_ref ref, zemtc::allocator& owner, std::size_t bytes) noexcept;
void* operator new(std::size_t size, zemtc::handle_mem_ref ref, const void* caller, zemtc::allocator& owner);
void operator delete(void* storage, zemtc::handle_mem_ref ref, const void* caller, zemtc::allocator& owner) noexcept;
void* operator new(std::size_t size, zemtc::handle_mem_ref ref, const void* caller, zemtc::allocator& owner,
                   std::size_t bytes);
void operator delete(void* storage, zemtc::handle_mem_ref ref, const void* caller, zemtc::allocator& owner,
                     std::size_t bytes) noexcept;
void* operator new(std::size_t size, zemtc::handle_mem_ref ref, zemtc::allocator& owner,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::handle_mem_ref ref, zemtc::allocator& owner, const std::nothrow_t&) noexcept;
void* operator new(std::size_t size, zemtc::handle_mem_ref ref, zemtc::allocator& owner, std::size_t bytes,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::handle_mem_ref ref, zemtc::allocator& owner, std::size_t bytes,
                     const std::nothrow_t&) noexcept;
void* operator new(std::size_t size, zemtc::handle_mem_ref ref, const void* caller, zemtc::allocator& owner,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::handle_mem_ref ref, const void* caller, zemtc::allocator& owner,
                     const std::nothrow_t&) noexcept;
void* operator new(std::size_t size, zemtc::handle_mem_ref ref, const void* caller, zemtc::allocator& owner,
                   std::size_t bytes, const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::handle_mem_ref ref, const void* caller, zemtc::allocator& owner,
                     std::size_t bytes, const std::nothrow_t&) noexcept;

void* operator new(std::size_t size, zemtc::auto_ptr_mem_ref ref, zemtc::allocator& owner);
void operator delete(void* storage, zemtc::auto_ptr_mem_ref ref, zemtc::allocator& owner) noexcept;
void* operator new(std::size_t size, zemtc::auto_ptr_mem_ref ref, zemtc::allocator& owner, std::size_t bytes);
void operator delete(void* storage, zemtc::auto_ptr_mem_ref ref, zemtc::allocator& owner, std::size_t bytes) noexcept;
void* operator new(std::size_t size, zemtc::auto_ptr_mem_ref ref, const void* caller, zemtc::allocator& owner);
void operator delete(void* storage, zemtc::auto_ptr_mem_ref ref, const void* caller, zemtc::allocator& owner) noexcept;
void* operator new(std::size_t size, zemtc::auto_ptr_mem_ref ref, const void* caller, zemtc::allocator& owner,
                   std::size_t bytes);
void operator delete(void* storage, zemtc::auto_ptr_mem_ref ref, const void* caller, zemtc::allocator& owner,
                     std::size_t bytes) noexcept;
void* operator new(std::size_t size, zemtc::auto_ptr_mem_ref ref, zemtc::allocator& owner,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::auto_ptr_mem_ref ref, zemtc::allocator& owner,
                     const std::nothrow_t&) noexcept;
void* operator new(std::size_t size, zemtc::auto_ptr_mem_ref ref, zemtc::allocator& owner, std::size_t bytes,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::auto_ptr_mem_ref ref, zemtc::allocator& owner, std::size_t bytes,
                     const std::nothrow_t&) noexcept;
void* operator new(std::size_t size, zemtc::auto_ptr_mem_ref ref, const void* caller, zemtc::allocator& owner,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::auto_ptr_mem_ref ref, const void* caller, zemtc::allocator& owner,
                     const std::nothrow_t&) noexcept;
void* operator new(std::size_t size, zemtc::auto_ptr_mem_ref ref, const void* caller, zemtc::allocator& owner,
                   std::size_t bytes, const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::auto_ptr_mem_ref ref, const void* caller, zemtc::allocator& owner,
                     std::size_t bytes, const std::nothrow_t&) noexcept;

void* operator new(std::size_t size, zemtc::smartptr_mem_ref ref, zemtc::allocator& owner);
void operator delete(void* storage, zemtc::smartptr_mem_ref ref, zemtc::allocator& owner) noexcept;
void* operator new(std::size_t size, zemtc::smartptr_mem_ref ref, zemtc::allocator& owner, std::size_t bytes);
void operator delete(void* storage, zemtc::smartptr_mem_ref ref, zemtc::allocator& owner, std::size_t bytes) noexcept;
void* operator new(std::size_t size, zemtc::smartptr_mem_ref ref, zemtc::allocator& owner,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::smartptr_mem_ref ref, zemtc::allocator& owner,
                     const std::nothrow_t&) noexcept;
void* operator new(std::size_t size, zemtc::smartptr_mem_ref ref, zemtc::allocator& owner, std::size_t bytes,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::smartptr_mem_ref ref, zemtc::allocator& owner, std::size_t bytes,
                     const std::nothrow_t&) noexcept;

void* operator new(std::size_t size, zemtc::sharedptr_mem_ref ref, zemtc::allocator& owner);
void operator delete(void* storage, zemtc::sharedptr_mem_ref ref, zemtc::allocator& owner) noexcept;
void* operator new(std::size_t size, zemtc::sharedptr_mem_ref ref, zemtc::allocator& owner,
                   const std::nothrow_t&) noexcept;
void operator delete(void* storage, zemtc::sharedptr_mem_ref ref, zemtc::allocator& owner,
                     const std::nothrow_t&) noexcept;
