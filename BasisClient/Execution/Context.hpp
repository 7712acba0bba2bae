#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

#include "BasisClient/Container/SafePointerHolder.hpp"
#include "BasisClient/Execution/ContextState.hpp"

namespace ExecutionClient {

class Context;

/// Something that is attached to a context.
class ContextObject {
public:
    virtual ~ContextObject() = default;
};

namespace impl {

/// The calling thread's context: null before it needs one, `invalidContext()` while that is being made or destroyed.
extern constinit thread_local Context* TLSInstance;

inline Context* invalidContext() noexcept {
    return reinterpret_cast<Context*>(~std::uintptr_t{0});
}

/// The first member of a context, so the last to go: lifts the invalid marker that the destructor set.
struct ContextTLSresetter {
    ~ContextTLSresetter() {
        if (active) {
            TLSInstance = successor;
        }
    }

    bool active = false;
    Context* successor = nullptr;  ///< a system context that the destructor had to wait on, else null
};

/// Room for one small object inside a context.
class ContextSlot {
public:
    ContextSlot() noexcept = default;
    ContextSlot(const ContextSlot&) = delete;
    ContextSlot& operator=(const ContextSlot&) = delete;
    ~ContextSlot() { clear(); }

    ContextObject* get() const noexcept { return m_object; }

    template <class T, class... Arguments>
    T& emplace(Arguments&&... arguments) {
        static_assert(sizeof(T) <= sizeof m_storage);
        static_assert(alignof(T) <= alignof(void*));
        clear();
        T* const object = std::construct_at(reinterpret_cast<T*>(m_storage), std::forward<Arguments>(arguments)...);
        m_object = object;
        return *object;
    }

    void clear() noexcept {
        if (ContextObject* const object = std::exchange(m_object, nullptr)) {
            std::destroy_at(object);
        }
    }

private:
    ContextObject* m_object = nullptr;
    alignas(void*) std::byte m_storage[88];
};

}  // namespace impl

/// What the library knows about a thread: its state and name, and the place where it sleeps until another wakes it.
/// It is also the owner of `Mutex` and `ReadWriteLock` holds.
///
/// A `Thread` is its own context. Any other thread is lent one from a pool when it first needs it, until it ends.
class Context {
public:
    enum ContextType : std::int32_t { Type_System = 0, Type_Thread = 1 };

    static constexpr std::size_t ATTACHMENT_COUNT = 5;
    using PointerHolder = ContainerClient::SafePointerHolder<ContextObject>;

    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;
    virtual ~Context();

    /// The calling thread's context, made on demand.
    static Context& self() {
        Context* const current = selfIfAny();
        return current != nullptr ? *current->m_primary : *createSelf();
    }

    /// The calling thread's context, or null when it has none yet.
    static Context* selfIfAny() noexcept {
        Context* const current = impl::TLSInstance;
        if (current == impl::invalidContext()) [[unlikely]] {
            crashOnInvalidContext();
        }
        return current;
    }

    /// Gives the calling thread, which has no context, one from the pool.
    static Context* createSelf();

    [[noreturn]] static void crashOnInvalidContext() noexcept;

    /// Returns the calling thread's system context to the pool and clears the pointer. Ignores other contexts.
    static void recycleSystemContext(Context*& context);

    bool isCurrentExecutionContext() const noexcept {
        const Context* const current = impl::TLSInstance;
        return current == this ||
               (current != nullptr && current != impl::invalidContext() && current->m_primary == this);
    }

    ContextType getContextType() const noexcept { return m_type; }
    virtual std::uint64_t getContextID() const = 0;

    /// Any thread may read the state.
    const ContextState& getState() const noexcept { return *m_state.load(std::memory_order_acquire); }
    void setState(const ContextState& state) noexcept { m_state.store(&state, std::memory_order_release); }

    /// May be null.
    const char* getExecutionContextName() const noexcept { return m_name; }

    /// Keeps the pointer: the text must outlive its use.
    virtual void setExecutionContextName(const char* name) { m_name = name; }

    /// Makes this context, which must be `Starting`, that of the calling thread, in place of its system context.
    void initializeExecutionContext();
    bool prepareExecutionContext() noexcept { return true; }
    void contextTerminates() noexcept {}

    virtual void destroySystemContext() {}
    virtual void resetSystemContext(const char* name, ContextType type);

    /// Sleeps until somebody resumes this context; a resumption that came earlier counts. The sleeper then sees all
    /// that its waker wrote. The time-out is in microseconds (0: no limit), and true means timed out.
    virtual void suspendForSynchronization(bool) = 0;
    virtual bool timedSuspendForSynchronization(std::uint64_t timeout, bool) = 0;
    virtual void resumeForSynchronization(Context& waker) = 0;
    virtual void resumeForSynchronizationShared(Context& waker) = 0;

    // Hooks around waits, which threads don't need.
    virtual void enterWait(void*) {}
    virtual void returnFromWait() {}
    virtual void rescheduleForSynchronization() {}

    /// Attachments. With the context, the objects in the slots are destroyed and the holders' users are waited for.
    impl::ContextSlot& objectSlot(std::size_t index) { return m_objectSlots.at(index); }
    PointerHolder& pointerHolder(std::size_t index) { return m_pointerHolders.at(index); }

protected:
    explicit Context(ContextType type, const char* name = nullptr) noexcept : m_type(type), m_name(name) {}

    /// Moves on to `next` if the state is `expected`.
    bool changeState(const ContextState& expected, const ContextState& next) noexcept {
        const ContextState* found = &expected;
        return m_state.compare_exchange_strong(found, &next);
    }

private:
    impl::ContextTLSresetter m_tlsResetter;
    ContextType m_type;
    Context* m_primary = this;  ///< the context that waits and owns locks in this one's name
    Context* m_group = this;    ///< the same in contexts that belong together
    std::atomic<const ContextState*> m_state{&ContextState::Initialized};
    std::array<impl::ContextSlot, ATTACHMENT_COUNT> m_objectSlots;
    std::array<PointerHolder, ATTACHMENT_COUNT> m_pointerHolders;
    const char* m_name;
};

/// Puts the calling thread's context into a state for the length of a block. An inactive scope does nothing.
class [[nodiscard]] ContextStateScope {
public:
    ContextStateScope(Context& context, const ContextState& state, bool active = true);
    ContextStateScope(const ContextStateScope&) = delete;
    ContextStateScope& operator=(const ContextStateScope&) = delete;
    ~ContextStateScope() {
        if (m_active) {
            m_context->setState(*m_savedState);
        }
    }

private:
    Context* m_context;
    const ContextState* m_savedState;
    bool m_active;
};

}  // namespace ExecutionClient
