// Base classes of objects that are given up with `release` instead of being deleted.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace zemtc {

class allocator;

/// Base of classes that can be neither copied nor assigned.
class non_copyable {
public:
    non_copyable(const non_copyable&) = delete;
    non_copyable& operator=(const non_copyable&) = delete;

protected:
    constexpr non_copyable() noexcept = default;
    ~non_copyable() = default;
};

/// Common root of everything that a handle can point to.
class handle_debug_anchor : public non_copyable {
protected:
    constexpr handle_debug_anchor() noexcept = default;
    ~handle_debug_anchor() = default;
};

/// An object that knows how to dispose of itself.
class releasable : public handle_debug_anchor {
public:
    /// Gives up the caller's hold; the object may be gone afterwards.
    virtual void release() = 0;
    virtual ~releasable() = default;
};

/// A releasable object with any number of holders.
class refcounted : public releasable {
public:
    virtual void addReference() = 0;
    virtual void addReferences(std::size_t count);
};

/// A counted object whose storage came from an allocator. It starts with one reference and keeps its allocator
/// alive. References may be added and released on any thread.
class allocated_refcounted : public refcounted {
public:
    explicit allocated_refcounted(allocator& owner);

    void release() override {
        if (references_.load(std::memory_order_acquire) == 1 || references_.fetch_sub(1) == 1) {
            destroyImp();
        }
    }

    /// An object that is destroyed in place, without `release`, still gives back its allocator reference.
    ~allocated_refcounted() override;

    void addReference() override { references_.fetch_add(1); }
    void addReferences(std::size_t count) override { references_.fetch_add(count); }

    allocator& get_allocator() const noexcept { return *allocator_; }
    std::uint64_t getRefCount() const noexcept { return references_.load(); }

protected:
    /// Destroys the object and frees its storage, whatever the count.
    void destroyImp();

private:
    allocator* allocator_;
    std::atomic<std::uint64_t> references_{1};  ///< 0 only while `destroyImp` runs.
};

/// An object with a single holder whose storage came from an allocator. It keeps its allocator alive.
class allocated_releasable : public releasable {
public:
    explicit allocated_releasable(allocator& owner);

    /// Destroys the object and frees its storage.
    void release() override;
    ~allocated_releasable() override;

    allocator& get_allocator() const noexcept;

private:
    std::uintptr_t allocator_;  ///< The allocator's address; the lowest bit is set while `release` runs.
};

/// Adds atomically and answers the new value.
template <class T>
T atomicIncrement(volatile T& value, T amount = 1) noexcept {
    return std::atomic_ref<T>(const_cast<T&>(value)).fetch_add(amount) + amount;
}

}  // namespace zemtc
