#pragma once

#include <atomic>
#include <cstdint>

namespace SynchronizationClient {
class Barrier;
}

namespace ContainerClient {
namespace impl {

/// All of `SafePointerHolder` that does not depend on the type of the object.
class SafePointerHolderBase {
public:
    constexpr SafePointerHolderBase() noexcept = default;
    SafePointerHolderBase(const SafePointerHolderBase&) = delete;
    SafePointerHolderBase& operator=(const SafePointerHolderBase&) = delete;
    ~SafePointerHolderBase();

    /// The object with one more user counted, or null with none.
    void* takeReference();
    void dropReference();

    void* reset();
    void store(void* object) noexcept { m_pObject.store(object); }

private:
    void waitForUsers();

    std::atomic<void*> m_pObject = nullptr;
    /// The number of users, with bit 31 set while a reset waits for them.
    std::atomic<std::int64_t> m_RefCount = 0;
    /// Where a reset and the last user meet: null, the barrier of the reset, or 1 when the user came first.
    std::atomic<SynchronizationClient::Barrier*> m_barrier = nullptr;
};

}  // namespace impl

/// A pointer that any thread may use without a lock while another replaces it: whoever takes the object out waits
/// until its last user is done. Does not own the object. Destruction waits like `reset`.
///
/// The owner serialises `reset` and `exchange`, and calls neither while it holds a `Reference`.
template <class T>
class SafePointerHolder {
public:
    /// Keeps the object in place for its life time. May be empty.
    class Reference {
    public:
        explicit Reference(SafePointerHolder& holder)
            : m_holder(holder), m_object(static_cast<T*>(holder.m_base.takeReference())) {}

        Reference(const Reference&) = delete;
        Reference& operator=(const Reference&) = delete;

        ~Reference() {
            if (m_object != nullptr) {
                m_holder.m_base.dropReference();
            }
        }

        T* get() const noexcept { return m_object; }
        T* operator->() const noexcept { return m_object; }
        T& operator*() const noexcept { return *m_object; }
        explicit operator bool() const noexcept { return m_object != nullptr; }

    private:
        SafePointerHolder& m_holder;
        T* m_object;
    };

    constexpr SafePointerHolder() noexcept = default;

    /// Empty when there is no object or it is being taken out.
    Reference get() { return Reference(*this); }

    /// Takes the object out, waits for its users and returns it; null when there was none.
    T* reset() { return static_cast<T*>(m_base.reset()); }

    /// As `reset`, and then holds `object`.
    T* exchange(T* object) {
        T* const previous = reset();
        m_base.store(object);
        return previous;
    }

private:
    impl::SafePointerHolderBase m_base;
};

}  // namespace ContainerClient
