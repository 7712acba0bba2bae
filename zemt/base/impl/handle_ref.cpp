#include <cstdint>
#include <utility>

#include "zemt/allocator.hpp"
#include "zemt/mem_ref.hpp"

namespace {

using zemtc::allocator;
using zemtc::auto_ptr_mem_ref;
using zemtc::handle_mem_ref;
using zemtc::sharedptr_mem_ref;
using zemtc::smartptr_header;
using zemtc::smartptr_mem_ref;

enum class OnFailure { raise, answerNull };

void* obtain(allocator& owner, std::size_t bytes, const void* caller, OnFailure onFailure) {
    return onFailure == OnFailure::raise ? owner.allocate(bytes, caller) : owner.allocateNoThrow(bytes, caller);
}

void* obtain(allocator& owner, std::size_t bytes, OnFailure onFailure) {
    return onFailure == OnFailure::raise ? owner.allocate(bytes) : owner.allocateNoThrow(bytes);
}

template <class Ref>
void releasePrevious(Ref ref) {
    if (*ref.slot != nullptr) {
        ref.release(ref.slot);
        *ref.slot = nullptr;
    }
}

// For each kind of owner: `place` gives it fresh storage, `undo` takes that back after a constructor threw.

void* place(handle_mem_ref ref, allocator& owner, std::size_t bytes, const void* caller, OnFailure onFailure) {
    releasePrevious(ref);
    return *ref.slot = obtain(owner, bytes, caller, onFailure);
}

void undo(handle_mem_ref ref, allocator& owner, void* storage) noexcept {
    *ref.slot = nullptr;
    owner.deallocate(storage);
}

void* place(auto_ptr_mem_ref ref, allocator& owner, std::size_t bytes, const void* caller, OnFailure onFailure) {
    if (ref.pointer->object != nullptr) {
        ref.release(ref.pointer);
        ref.pointer->object = nullptr;
    }
    void* storage = obtain(owner, bytes, caller, onFailure);
    if (storage != nullptr) {
        *ref.pointer = {storage, &owner};
    }
    return storage;
}

void undo(auto_ptr_mem_ref ref, allocator& owner, void* storage) noexcept {
    ref.pointer->object = nullptr;
    owner.deallocate(storage);
}

void* place(smartptr_mem_ref ref, allocator& owner, std::size_t bytes, OnFailure onFailure) {
    releasePrevious(ref);
    if (bytes > SIZE_MAX - sizeof(smartptr_header)) {
        if (onFailure == OnFailure::raise) {
            owner.throwBadAlloc(bytes, 1, __FILE__, __LINE__, nullptr);
        }
        return nullptr;
    }
    void* block = obtain(owner, sizeof(smartptr_header) + bytes, onFailure);
    if (block == nullptr) {
        return nullptr;
    }
    return *ref.slot = new (block) smartptr_header{{1}, &owner} + 1;
}

void undo(smartptr_mem_ref ref, allocator& owner, void* storage) noexcept {
    *ref.slot = nullptr;
    owner.deallocate(static_cast<smartptr_header*>(storage) - 1);
}

/// The previous pointee goes only after the allocation, in the builder, which may then reuse its control block.
void* place(const sharedptr_mem_ref& ref, allocator& owner, std::size_t bytes, OnFailure onFailure) {
    void* storage = nullptr;
    try {
        storage = obtain(owner, bytes, onFailure);
    } catch (...) {
        ref.build(&ref, nullptr, owner);
        throw;
    }
    if (ref.build(&ref, storage, owner)) {
        return storage;
    }
    owner.deallocate(storage);
    if (onFailure == OnFailure::raise) {
        owner.throwBadAlloc(sharedptr_mem_ref::control_block_size, 1, "zemt/base/impl/handle_ref", 324, nullptr);
    }
    return nullptr;
}

void undo(const sharedptr_mem_ref& ref, allocator& owner, void* storage) noexcept {
    owner.deallocate(std::exchange(*ref.slot, nullptr));
    owner.deallocate(storage);
}

}  // namespace

void* operator new(std::size_t size, handle_mem_ref ref, allocator& owner) {
    return place(ref, owner, size, nullptr, OnFailure::raise);
}
void operator delete(void* storage, handle_mem_ref ref, allocator& owner) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, handle_mem_ref ref, allocator& owner, std::size_t bytes) {
    return place(ref, owner, bytes, nullptr, OnFailure::raise);
}
void operator delete(void* storage, handle_mem_ref ref, allocator& owner, std::size_t) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, handle_mem_ref ref, const void* caller, allocator& owner) {
    return place(ref, owner, size, caller, OnFailure::raise);
}
void operator delete(void* storage, handle_mem_ref ref, const void*, allocator& owner) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, handle_mem_ref ref, const void* caller, allocator& owner, std::size_t bytes) {
    return place(ref, owner, bytes, caller, OnFailure::raise);
}
void operator delete(void* storage, handle_mem_ref ref, const void*, allocator& owner, std::size_t) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, handle_mem_ref ref, allocator& owner, const std::nothrow_t&) noexcept {
    return place(ref, owner, size, nullptr, OnFailure::answerNull);
}
void operator delete(void* storage, handle_mem_ref ref, allocator& owner, const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, handle_mem_ref ref, allocator& owner, std::size_t bytes,
                   const std::nothrow_t&) noexcept {
    return place(ref, owner, bytes, nullptr, OnFailure::answerNull);
}
void operator delete(void* storage, handle_mem_ref ref, allocator& owner, std::size_t, const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, handle_mem_ref ref, const void* caller, allocator& owner,
                   const std::nothrow_t&) noexcept {
    return place(ref, owner, size, caller, OnFailure::answerNull);
}
void operator delete(void* storage, handle_mem_ref ref, const void*, allocator& owner, const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, handle_mem_ref ref, const void* caller, allocator& owner, std::size_t bytes,
                   const std::nothrow_t&) noexcept {
    return place(ref, owner, bytes, caller, OnFailure::answerNull);
}
void operator delete(void* storage, handle_mem_ref ref, const void*, allocator& owner, std::size_t,
                     const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, auto_ptr_mem_ref ref, allocator& owner) {
    return place(ref, owner, size, nullptr, OnFailure::raise);
}
void operator delete(void* storage, auto_ptr_mem_ref ref, allocator& owner) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, auto_ptr_mem_ref ref, allocator& owner, std::size_t bytes) {
    return place(ref, owner, bytes, nullptr, OnFailure::raise);
}
void operator delete(void* storage, auto_ptr_mem_ref ref, allocator& owner, std::size_t) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, auto_ptr_mem_ref ref, const void* caller, allocator& owner) {
    return place(ref, owner, size, caller, OnFailure::raise);
}
void operator delete(void* storage, auto_ptr_mem_ref ref, const void*, allocator& owner) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, auto_ptr_mem_ref ref, const void* caller, allocator& owner, std::size_t bytes) {
    return place(ref, owner, bytes, caller, OnFailure::raise);
}
void operator delete(void* storage, auto_ptr_mem_ref ref, const void*, allocator& owner, std::size_t) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, auto_ptr_mem_ref ref, allocator& owner, const std::nothrow_t&) noexcept {
    return place(ref, owner, size, nullptr, OnFailure::answerNull);
}
void operator delete(void* storage, auto_ptr_mem_ref ref, allocator& owner, const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, auto_ptr_mem_ref ref, allocator& owner, std::size_t bytes,
                   const std::nothrow_t&) noexcept {
    return place(ref, owner, bytes, nullptr, OnFailure::answerNull);
}
void operator delete(void* storage, auto_ptr_mem_ref ref, allocator& owner, std::size_t,
                     const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, auto_ptr_mem_ref ref, const void* caller, allocator& owner,
                   const std::nothrow_t&) noexcept {
    return place(ref, owner, size, caller, OnFailure::answerNull);
}
void operator delete(void* storage, auto_ptr_mem_ref ref, const void*, allocator& owner,
                     const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, auto_ptr_mem_ref ref, const void* caller, allocator& owner, std::size_t bytes,
                   const std::nothrow_t&) noexcept {
    return place(ref, owner, bytes, caller, OnFailure::answerNull);
}
void operator delete(void* storage, auto_ptr_mem_ref ref, const void*, allocator& owner, std::size_t,
                     const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, smartptr_mem_ref ref, allocator& owner) {
    return place(ref, owner, size, OnFailure::raise);
}
void operator delete(void* storage, smartptr_mem_ref ref, allocator& owner) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, smartptr_mem_ref ref, allocator& owner, std::size_t bytes) {
    return place(ref, owner, bytes, OnFailure::raise);
}
void operator delete(void* storage, smartptr_mem_ref ref, allocator& owner, std::size_t) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, smartptr_mem_ref ref, allocator& owner, const std::nothrow_t&) noexcept {
    return place(ref, owner, size, OnFailure::answerNull);
}
void operator delete(void* storage, smartptr_mem_ref ref, allocator& owner, const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t, smartptr_mem_ref ref, allocator& owner, std::size_t bytes,
                   const std::nothrow_t&) noexcept {
    return place(ref, owner, bytes, OnFailure::answerNull);
}
void operator delete(void* storage, smartptr_mem_ref ref, allocator& owner, std::size_t,
                     const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, sharedptr_mem_ref ref, allocator& owner) {
    return place(ref, owner, size, OnFailure::raise);
}
void operator delete(void* storage, sharedptr_mem_ref ref, allocator& owner) noexcept {
    undo(ref, owner, storage);
}

void* operator new(std::size_t size, sharedptr_mem_ref ref, allocator& owner, const std::nothrow_t&) noexcept {
    return place(ref, owner, size, OnFailure::answerNull);
}
void operator delete(void* storage, sharedptr_mem_ref ref, allocator& owner, const std::nothrow_t&) noexcept {
    undo(ref, owner, storage);
}
